/*
 * Tests formulas from text to cell: what they compute, which refusals they meet, how columns
 * chain, how units are converted and how long hostile sizes take. Most tests build rows and
 * columns with the helpers row and formulaColumn and share one list of columns and constants.
 * Values are often asked for in two ways, from evaluateFormula and from columnCellText, so that
 * both have to agree.
 */
import { describe, expect, test } from "vitest";
import { columnNumberText } from "../columnText";
import type { ColumnValues, CustomColumn } from "../columnTypes";
import { columnCellText } from "./cellText";
import { checkFormula } from "./check";
import { evaluateFormula } from "./evaluate";
import type { FormulaRow } from "./formulaSources";
import { unitApart } from "./formulaSources";

/**
 * Without a measured number the row has no measurement at all, which {Measured} reads as 0. The
 * page is 3 and there are two replies, numbers that the expected sums below rely on.
 */
function row(columns: ColumnValues = {}, measured?: number, id = "a"): FormulaRow {
  return {
    id,
    page: 3,
    replies: [{}, {}],
    columns,
    ...(measured !== undefined && { measurement: { value: measured, unit: "m" } }),
  };
}

/**
 * The id equals the name, so tests can pass a name where an own id is wanted.
 */
function formulaColumn(name: string, formula: string): CustomColumn {
  return { id: name, name, type: "formula", formula };
}

const columns: CustomColumn[] = [
  { id: "rate", name: "Rate", type: "number" },
  { id: "done", name: "Done", type: "checkmark" },
  { id: "size", name: "Size", type: "choice", options: ["2 m", "1,200"] },
  { id: "notes", name: "Notes", type: "text" },
  formulaColumn("Cost", "{Measured} * {Rate}"),
];
const constants = [{ name: "Waste", value: 1.1 }];
/**
 * Puts a 1 inside so many pairs of brackets: nested(2) is "((1))".
 */
const nested = (count: number) => `${"(".repeat(count)}1${")".repeat(count)}`;

// Some results show a rule. In 10 - 2 - 3 * 2 % 4 the product groups from the left, (3 * 2) % 4 =
// 2, which leaves 6. ROUND takes halves upwards, so -2.5 becomes -2, and a negative number of
// places leaves 1234 as it is. A division by zero gives null when it is reached, but does no harm
// in the branch that IF passes over. The row with five names adds 2.5, 1, 1200, 3 and 2.
test.each([
  ["-2^2", -4],
  ["2^3^2", 512],
  ["2^-1", 0.5],
  ["--3 - -1", 4],
  ["1. + .5", 1.5],
  ["10 - 2 - 3 * 2 % 4", 6],
  ["1 + 1 = 2", 1],
  ["(1 <> 1) + (2 >= 2) * 10", 10],
  ["ROUND(2.5)", 3],
  ["round(-2.5)", -2],
  ["ROUND(3.14159, 2)", 3.14],
  ["ROUND(0.12345678912, 11)", 0.1234567891],
  ["ROUND(1234, -2)", 1234],
  ["SUM(1, MIN(5, 2, 3), MAX(4), ABS(-1))", 8],
  ["IF(1, 2, 1/0)", 2],
  ["IF(0, 1/0, IF(2 > 1, 7, 1/0)) + 1", 8],
  ["IF(1/0, 1, 2)", null],
  ["5 % 0", null],
  ["10^400 > 1", null],
  ["pi * waste", Math.PI * 1.1],
  ["{ rate } + {DONE} + {size} + {Page} + {Replies}", 1206.5 + 1 + 3 + 2 - 4],
  ["{Cost} / 2", 5],
  ["{Unknown}", null],
  ["{Notes}", null],
  ["unknown", null],
])("computes %s", (formula, value) => {
  const values = { rate: 2.5, done: true, size: "1,200", notes: "5" };
  // Computed from scratch here, on a bare formula that is in no list; below, the same formula is a
  // column of the list.
  expect(evaluateFormula({ formula }, row(values, 4), columns, constants)).toBe(value);
  const column = formulaColumn("Result", formula);
  const shown = columnCellText(row(values, 4), column, [...columns, column], { constants });
  expect(shown).toBe(columnNumberText(value ?? Number.NaN));
});

// Limits are tried on both sides where they are close: 20 brackets pass and 21 don't. The sum with
// 300 additions has 601 characters, which the length allows, but also 601 tokens, one more than
// the tokenizer takes.
test.each([
  ["1 < 2 < 3", '"<" is out of place.'],
  ["1 2", '"2" is out of place.'],
  ["* 2", '"*" is out of place.'],
  ["1 {Rate}", '"{Rate}" is out of place.'],
  ["2 *", "The formula ends too soon."],
  ["1.2.3", '"1.2.3" is not a number.'],
  ["{Rate", "A { has no closing }."],
  ["{ }", "Name a column inside { }."],
  ["1 + 💧", '"💧" cannot be used in a formula.'],
  ["(1", "A ( has no closing )."],
  ["Max(1", "MAX has no closing )."],
  ["Pi()", "Pi is not a function (use ROUND, ABS, MIN, MAX, IF, SUM)."],
  ["abs(1, 2)", "ABS takes 1 value."],
  ["IF(1, 2)", "IF takes 3 values."],
  ["round()", "ROUND takes 1 to 2 values."],
  [nested(20), undefined],
  [nested(21), "Too many brackets."],
  [`1${"+1".repeat(300)}`, "The formula is too long."],
  [" ".repeat(1001), "Formulas are at most 1000 characters."],
  ["{Notes} + {Rate}", 'No number column is named "notes".'],
  ["{Rate} * {waste}", "Waste is a constant: write it without { }."],
  ["Rate * PI", "Rate is not a constant (add it under Constants)."],
  ["{Cost} * Waste", undefined],
])("checks %s", (formula, problem) => expect(checkFormula(formula, columns, constants)?.reason).toBe(problem));

describe("formula columns that use each other", () => {
  // C names A only in the branch that isn't taken, so it has a value although A has none.
  const circle = [formulaColumn("A", "{B} + 1"), formulaColumn("B", "{A} + 1"), formulaColumn("C", "IF(1, 5, {A})")];

  test("are refused in a circle, and show nothing when they were stored in one", () => {
    const problem = "A formula cannot use its own column, even through another formula.";
    expect(checkFormula("{B} + 1", circle, [], "A")?.reason).toBe(problem);
    // D uses the circle of A and B without being part of it, and only a path back to the own
    // column is refused.
    expect(checkFormula("{B} + 1", circle, [], "D")).toBeNull();
    expect(circle.map((column) => columnCellText(row(), column, circle))).toEqual(["", "", "5"]);
    expect(evaluateFormula({ formula: "{A}" }, row(), circle)).toBeNull();
  });

  test("make chains of nine at most", () => {
    // F0 is 1 and each later column adds 1, so F8 shows 9 as the ninth of its chain, and F9, the
    // tenth, shows nothing.
    const chain = Array.from({ length: 10 }, (_, place) =>
      formulaColumn(`F${place}`, place ? `{F${place - 1}} + 1` : "1"),
    );
    const shown = (list: CustomColumn[]) => list.map((column) => columnCellText(row(), column, chain)).join();
    expect(shown(chain)).toBe("1,2,3,4,5,6,7,8,9,");
    // Asked for from the other end, the cells must be the same: a result can't depend on which
    // column was computed first.
    expect(shown(chain.toReversed())).toBe(",9,8,7,6,5,4,3,2,1");
    const refusals = [7, 8].map((place) => checkFormula(`{F${place}}`, chain, []));
    expect(refusals).toEqual([null, { ok: false, reason: "Too many chained columns." }]);
    expect([8, 9].map((place) => evaluateFormula(chain[place], row(), chain))).toEqual([9, null]);
  });
});

test("a number stays as it was typed, a formula has two places", () => {
  // The cost is 3 * 0.0045 = 0.0135, shown as 0.01.
  const cells = columns.map((column) => columnCellText(row({ rate: 0.0045 }, 3), column, columns));
  expect([cells[0], cells.at(-1)]).toEqual(["0.0045", "0.01"]);
});

test("a cell follows its row, the constants and the columns", () => {
  // Each call makes new objects, but the row's id and the column's id stay the same. A result that
  // was kept by id alone would show up as the number of an earlier call.
  const cell = (measured: number, rate: string, waste = 1) => {
    const cost = formulaColumn("Cost", `{Measured} * ${rate} * Waste`);
    return columnCellText(row({ rate: 3 }, measured), cost, [columns[0], cost], {
      constants: [{ name: "Waste", value: waste }],
    });
  };
  expect([cell(2, "{Rate}"), cell(4, "{Rate}"), cell(4, "{Rate}", 2), cell(4, "5", 2)]).toEqual([
    "6",
    "12",
    "24",
    "40",
  ]);
  const [number, cost] = [columns[0], columns[4]];
  // Only the formula differs from the shared Cost column, which would give 2 * 3 = 6.
  expect(columnCellText(row({ rate: 3 }, 2), { ...cost, formula: "{Rate}" }, [number, cost])).toBe("3");
});

test("a cost is the same whichever units the list tells", () => {
  const inUnits = (measuredIn?: readonly string[]) => ({ ...formulaColumn("Cost", "{Measured} * 3"), measuredIn });
  const listed = (value: number, unit: string, scaleUnit?: "m" | "ft") => ({
    ...row(),
    measurement: { value, unit, ...(scaleUnit && { scaleUnit }) },
  });
  // Both rooms have the same area and both pipes the same length, told in other units, so the rows
  // of each pair must cost the same. The four pieces have no unit to convert to and count as 4 * 3
  // = 12. Half checks that a column's units also hold when another formula uses it.
  const costs = (measuredIn?: readonly string[]) => {
    const [cost, half] = [inUnits(measuredIn), formulaColumn("Half", "{Cost} / 2")];
    const room = [listed(10, "sq m"), listed(10 / 0.3048 ** 2, "sq ft", "m")];
    const pipe = [listed(100, "ft"), listed(30.48, "m", "ft"), listed(4, "ea")];
    return [...room, ...pipe].map((told) => [
      columnCellText(told, cost, [cost, half]),
      columnCellText(told, half, [cost, half]),
      String(evaluateFormula(cost, told, [])),
    ]);
  };
  const count = ["12", "6", "12"];
  expect(costs(["m", "sq m", "cu m"])).toEqual([
    ...Array(2).fill(["30", "15", "30"]),
    ...Array(2).fill(["91.44", "45.72", "91.44"]),
    count,
  ]);
  // The 10 sq m are 0.001 ha, so the cost is 0.003: evaluateFormula gives it in full, while the
  // cells round it.
  expect(costs(["ft", "ha"])).toEqual([
    ...Array(2).fill(["0.0", "0.0", "0.003"]),
    ...Array(2).fill(["300", "150", "300"]),
    count,
  ]);
  // Formulas of before kept no units: those of the scale hold.
  expect(costs()).toEqual([...Array(2).fill(["30", "15", "30"]), ...Array(2).fill(["300", "150", "300"]), count]);
});

test("a formula that counts in another unit than a row is told in is found", () => {
  const told = (unit: string, scaleUnit?: "m" | "ft") => ({ measurement: { value: 7.85, unit, scaleUnit } });
  const apart = (formula: string, measuredIn: readonly string[] | undefined, ...rows: ReturnType<typeof told>[]) =>
    unitApart({ ...formulaColumn("Cost", formula), measuredIn }, rows);
  const feet = ["ft", "sq ft", "cu ft"];
  expect(apart("{Measured} * {Rate}", feet, told("ea"), told("ft"), told("sq m"))).toBe("sq ft");
  // All three rows are converted, and the answer is the unit that comes first in the column's
  // list, not the one of the first row.
  expect(apart("{Measured} * {Rate}", feet, told("sq m"), told("cu m"), told("m"))).toBe("ft");
  expect(apart("{Measured} * {Rate}", feet, told("ea"), told("ft"))).toBeNull();
  expect(apart("{Measured} * {Rate}", undefined, told("m"), told("ft", "m"))).toBe("m");
  // Without {Measured} in the formula the units of the rows don't matter.
  expect(apart("{Rate} * 2", feet, told("m"))).toBeNull();
});

test("a number that couldn't be measured has no value", () => {
  // In JavaScript NaN > 1 is false, so a plain comparison would let the IF answer 2.
  expect(evaluateFormula({ formula: "IF({Measured} > 1, 1, 2)" }, row({}, Number.NaN), [])).toBeNull();
});

describe("formulas from files can't freeze the list", () => {
  const names = Array.from({ length: 50 }, (_, place) => `c${place}`);
  const sumOf = (used: readonly string[]) => ["1", ...used.map((name) => `{${name}}`)].join("+");

  // Retried, since a busy machine can hold up any run.
  test.each([
    ["all refer to each other", () => sumOf(names)],
    ["all refer to those before them", (place: number) => sumOf(names.slice(0, place))],
  ])("when 50 columns %s", { retry: 3 }, (_, formulaOf) => {
    // In the second case each column sums all those before it, so without kept results the shared
    // ones would be computed again and again.
    const list = names.map((name, place) => formulaColumn(name, formulaOf(place)));
    const rows = Array.from({ length: 1000 }, (_, place) => row({}, place, `row ${place}`));
    const start = performance.now();
    // This makes 50,000 cells, and they share the one second with the checks below.
    for (const shown of rows) for (const column of list) columnCellText(shown, column, list);
    for (const { formula = "", id } of list) checkFormula(formula, list, [], id);
    expect(performance.now() - start).toBeLessThan(1000);
  });

  test("when a cell takes more than 100,000 steps", () => {
    // Each part has 300 numbers and 299 additions, 599 steps, so the 200 parts take 119,800
    // together.
    const parts = Array.from({ length: 200 }, (_, place) => formulaColumn(`p${place}`, `1${"+1".repeat(299)}`));
    const sum = formulaColumn("sum", parts.map(({ name }) => `{${name}}`).join("+"));
    const list = [sum, ...parts];
    expect(columnCellText(row(), sum, list)).toBe("");
    expect(columnCellText(row(), parts[199], list)).toBe("300");
    // Asked once more, since the part computed in between must not change the outcome.
    expect(columnCellText(row(), sum, list)).toBe("");
  });
});
