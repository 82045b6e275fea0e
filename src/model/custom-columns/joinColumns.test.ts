/*
 * Checks how the columns and constants of two stores are merged, and how such a change is undone.
 * The small stores hold VAT as their constant, so its value alone can make two formulas of one
 * name different sums. Merges go through joinColumnStores, while undo is tried by handing
 * changedColumns a change with its two sides swapped.
 */
import { expect, test } from "vitest";
import type { ColumnStore, CustomColumn } from "./columnTypes";
import { changedColumns, joinColumnStores } from "./joinColumns";

function store(vat: number, columns: readonly CustomColumn[]): ColumnStore {
  return { columns, constants: [{ name: "VAT", value: vat }], filters: [] };
}

const rate = (id: string): CustomColumn => ({ id, name: "Rate", type: "number" });
const formula = (id: string, name: string, text: string): CustomColumn => ({
  id,
  name,
  type: "formula",
  formula: text,
});

test("formulas of others still make the sums that they made there", () => {
  const own = store(1.19, [
    { id: "a1", name: "Price", type: "text" },
    rate("a2"),
    formula("a3", "Cleaning", "{Measured} * {Rate} * VAT"),
    formula("a4", "Double", "2 * {Rate}"),
  ]);
  // With tax stands first, so joining it pulls in Cleaning and then Price before it is placed
  // itself, which gives the order expected below.
  const others = store(1.07, [
    formula("b5", "With tax", "ROUND({Cleaning} + {Price}, 2)"),
    { id: "b1", name: "Price", type: "number" },
    rate("b2"),
    formula("b3", "Cleaning", "{measured}*{rate}*vat"),
    formula("b4", "Double", "2*{rate}"),
  ]);
  const joined = joinColumnStores(own, others);
  expect(joined.store.columns.slice(4).map(({ name, formula: text }) => [name, text])).toEqual([
    ["Cleaning (2)", "{measured}*{Rate}*VAT_2"],
    ["Price (2)", undefined],
    ["With tax", "ROUND({Cleaning (2)} + {Price (2)}, 2)"],
  ]);
  expect(joined.store.constants).toEqual([...own.constants, { name: "VAT_2", value: 1.07 }]);
  expect([...joined.ownIds]).toEqual([
    ["b2", "a2"],
    ["b4", "a4"],
  ]);
  // Another sheet of the same people brings nothing new.
  const again = others.columns.map((column) => ({ ...column, id: column.id.replace("b", "c") }));
  // Cleaning finds VAT_2 by its value 1.07, then matches Cleaning (2) with the suffix stripped.
  // Only formulas are compared that way, so slice(2) leaves out Price along with With tax.
  expect(joinColumnStores(joined.store, { ...others, columns: again.slice(2) }).store).toEqual(joined.store);
});

test("a column that both have is the drawing's own, with its constants", () => {
  const columns = [rate("a"), { ...rate("b"), name: "Price" }, formula("c", "Gross", "{Measured} * VAT")];
  const own = store(1.19, columns);
  // Ids are looked up before names: b stays Price although it arrives as Rate, and Gross keeps
  // computing with 1.19.
  const joined = joinColumnStores(own, store(1.07, [rate("b"), columns[2]!]));
  expect([joined.store, joined.ownIds.size]).toEqual([own, 0]);
});

test("a constant that came along stays while a formula uses it", () => {
  const [from, to] = [{ ...store(1, []), constants: [] }, store(1.19, [])];
  const now = { ...to, columns: [formula("a", "Gross", "{Measured} * vat")] };
  // The name is sought in formulas regardless of case, so vat holds VAT here; without that column
  // the same undo removes it.
  expect(changedColumns(now, { from: to, to: from }, () => true).constants).toEqual(to.constants);
  expect(changedColumns(to, { from: to, to: from }, () => true).constants).toEqual([]);
});
