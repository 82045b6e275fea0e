/*
 * Checks how measured rows become totals and CSV lines: runs joined over several sheets, parts
 * hidden in grouped notes, guarded cell text and quantities read from imported notes. The shared
 * `items`, `refs` and `runs` feed the tests of runs, while the export test works through a fake
 * adapter and a mocked `keepCsv`. Pages in the rows count from zero and come out counted from one,
 * so page 1 is sheet 2 in the expected lines. The adapter and the app store are shared between
 * tests, so a test that depends on them sets them up first.
 */
import type { RunRef } from "@app/model/measuring/rules/runRef";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { QuantityRow } from "@quorvel/annotations/measuring/takeoff/quantityRows";
import { expect, test, vi } from "vitest";
import { itemsCsv, runTotals, totalsCsv, totalsWithRuns } from "../matchlines/runQuantities";
import { importedTotals, readImportedQuantities } from "../takeoff-import/report/importedQuantities";
import { drawingQuantities, exportQuantitiesCsv, withImported } from "./quantities";

/**
 * `vi.mock` is moved above the imports, so the mock that its factory hands out has to be hoisted
 * too. It resolves to true, which the export takes as a saved file.
 */
const keepCsv = vi.hoisted(() => vi.fn(async () => true));
vi.mock("@app/drawings/exporting/downloads", () => ({ keepCsv }));

/**
 * `unit` and `label` stay in metres whatever is passed, and `unitText` alone varies. The run goes
 * by `unitText`: a value of 10 with "ft" adds 3.048 to a total in metres.
 */
function length(id: string, page: number, value: number, subject = "Pipe", unitText = "m"): QuantityRow {
  const quantity = { kind: "distance", dimension: "length", value, unit: "m", unitText, label: `${value} m` } as const;
  return { id, page, subject, kind: "distance", quantity: { ...quantity, scale: null }, scaleText: "1:50", places: 2 };
}

/**
 * "c" has no run, and "e" is in the run by its ref but is measured in points, so both are expected
 * as totals of their own.
 */
const items = [
  length("a", 1, 12.5),
  length("b", 2, 7.25),
  length("c", 2, 3),
  length("d", 3, 10, "Pipe", "ft"),
  length("e", 3, 9, "Pipe", "pt"),
];
const refs: { readonly [id: string]: RunRef } = {
  a: { id: "run", order: 1 },
  b: { id: "run", order: 2 },
  d: { id: "run", order: 3 },
  e: { id: "run", order: 4 },
};
const runs = runTotals(items, (id) => refs[id]);

test("a run over several sheets counts once, and nothing else is lost", () => {
  // The run is 12.5 + 7.25 + 3.048 (10 ft) = 22.798 m, counted as one item. `arrayContaining`
  // leaves the order of the totals open.
  const totals = totalsWithRuns(items, runs);
  // Feet are added to metres; what was measured on paper can't be.
  expect(totals.map(({ total, items: count, unitText }) => [total, count, unitText])).toEqual(
    expect.arrayContaining([
      [3, 1, "m"],
      [9, 1, "pt"],
      [expect.closeTo(22.798), 1, "m"],
    ]),
  );
  // The callback gets the sheet number counted from one, so the part on page 1 is named "A-2".
  const lines = totalsCsv(totals, (sheet) => `A-${sheet}`).split("\r\n");
  const at = lines.findIndex((line) => line.includes("(run total)"));
  expect(lines.slice(at, at + 4)).toEqual([
    "Pipe,length,Length (run total),1:50,1,22.8,m,,2 3 4",
    "Pipe,length,Part 1 of 3 on sheet A-2,1:50,,12.5,m,,2",
    "Pipe,length,Part 2 of 3 on sheet A-3,1:50,,7.25,m,,3",
    "Pipe,length,Part 3 of 3 on sheet A-4,1:50,,3.05,m,,4",
  ]);
});

test("a part that was grouped with a note stays in its run", () => {
  // Only "a" is a markup of its own here. "b" is found through the measured members of the note,
  // and "d" has no markup at all, so the run is 12.5 + 7.25 = 19.75.
  const takeoff = { quantities: () => ({ items, counts: [] }) };
  setCurrentAdapter(fakeAdapter({ currentTakeoff: () => takeoff as never }));
  const group = { id: "note", measuredMembers: [{ id: "b", run: refs.b }] };
  appStore.set({ markups: [{ id: "a", run: refs.a }, group] as never });
  expect(drawingQuantities().runs.map(({ total }) => total)).toEqual([19.75]);
});

test("a file of the quantities waits for markups that are still being read", async () => {
  // `currentTakeoff` reads this variable at each call, so the rows appear once
  // `settleBackgroundWork` has replaced it. An export that added up before waiting would find
  // nothing and never reach `keepCsv`.
  let quantities = { items: [] as QuantityRow[], counts: [] };
  const settleBackgroundWork = async () => {
    quantities = { items, counts: [] };
  };
  const currentTakeoff = () => ({ quantities: () => quantities }) as never;
  setCurrentAdapter(fakeAdapter({ currentTakeoff, settleBackgroundWork }));
  // Clears the markups that the test before has put into the shared store.
  appStore.reset();
  await exportQuantitiesCsv(true);
  // The last argument is the drawing in front, which is null because none has been put there.
  expect(keepCsv).toHaveBeenCalledWith(expect.stringContaining("12.5"), expect.any(String), null);
});

test("the list of items has the parts under their run", () => {
  // Keeps the first five cells of each line. The last expected line is empty because the text ends
  // with a line break.
  const ids = itemsCsv(items, runs)
    .split("\r\n")
    .map((line) => line.split(",", 5).join());
  // The run takes the id and sheet of its first part, "a", and its parts follow as "a/part1" and
  // so on. "b" and "d" have no lines under their own ids, or they would be counted twice.
  expect(ids).toEqual([
    "Id,Page,Subject,Measurement,Value",
    "a,2,Pipe,Length,22.8",
    "a/part1,2,Pipe,Run part,12.5",
    "a/part2,3,Pipe,Run part,7.25",
    "a/part3,4,Pipe,Run part,3.048",
    "c,3,Pipe,Length,3.0",
    "e,4,Pipe,Length,9.0",
    "",
  ]);
});

test("a subject that looks like a formula is guarded once", () => {
  // The line break in front of the expected text pins the start of a line, and the single
  // apostrophe shows that the guard isn't added a second time.
  const formulas = [length("e", 0, 1, "=SUM(1)")];
  expect(itemsCsv(formulas, [])).toContain("\ne,1,'=SUM(1),");
  expect(totalsCsv(totalsWithRuns(formulas, []), String)).toContain("\n'=SUM(1),");
});

test("quantities of take-off programs are read from their notes", () => {
  // A valid record, which `note` varies by one field at a time to see which notes are refused.
  const record = { v: 1, src: "ost", type: "area", qty: 12.5, unit: "m2", group: "", placed: false, was: "12.5 sqm" };
  const note = (id: string, change: object = {}) => ({
    ...{ id, subject: '=Floor "A"', page: 1 },
    contents: `Imported area.\n[takeoff-import] ${JSON.stringify({ ...record, ...change })}`,
  });
  // "c" has its quantity as text. "d" names a source that every plain object inherits as a
  // property, so a lookup that doesn't look at own keys would let it through.
  const rows = [note("a"), note("b", { placed: true }), note("c", { qty: "1" }), note("d", { src: "toString" })];
  const imported = readImportedQuantities([
    ...rows,
    { ...note("e"), notMine: true },
    { ...note("f"), contents: "[takeoff-import] {" },
  ]);
  // "e" is refused for `notMine` and "f" for JSON that breaks off, which must not throw and cost
  // the other notes their place.
  expect(imported.map(({ id }) => id)).toEqual(["a", "b"]);
  expect(importedTotals(imported)).toEqual([{ type: "area", unit: "m2", total: 25, rows: 2 }]);
  // The two quantities add up to 25 in `importedTotals` but stay two lines of 12.5 here. They
  // differ in the last cell: the sheet is given for the placed one alone.
  expect(withImported(totalsCsv([], String), imported, false).split("\r\n").slice(1, 3)).toEqual([
    `"'=Floor ""A""",Area,Imported (On-Screen Takeoff),imported,1,12.5,m2,,`,
    `"'=Floor ""A""",Area,Imported (On-Screen Takeoff),imported,1,12.5,m2,,1`,
  ]);
});
