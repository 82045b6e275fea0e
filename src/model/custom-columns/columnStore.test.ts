/*
 * Checks the custom columns from typed input through cleaning, cell values and dates to storage.
 * Most tests are tables whose rows pair an input with either the value made or the message of the
 * refusal. Pure functions are called directly; the storage test alone replaces a global, which is
 * restored after each test. Several rows pin edge cases, such as keys named like members of
 * Object.prototype, so a changed expectation here usually means changed behaviour for stored data.
 */
import { afterEach, expect, test, vi } from "vitest";
import { validateColumn, validateConstant } from "./columnChecks";
import { cleanColumnStore } from "./columnCleaning";
import { datePatternOf, parseLocalDate } from "./columnDates";
import { loadColumnStore, readColumnStoreText, saveColumnStore, writeColumnStoreText } from "./columnStore";
import { columnNumberText, formatIsoDate } from "./columnText";
import type { ColumnStore, ColumnValues, CustomColumn } from "./columnTypes";
import { cleanColumnValues, coerceColumnValue } from "./columnValues";
import { columnCellText } from "./formula/cellText";

/**
 * The one existing column: it gives the name that " rate " collides with and the {Rate} that
 * formulas refer to.
 */
const columns: CustomColumn[] = [{ id: "rate", name: "Rate", type: "number" }];
/**
 * Exactly as many columns as the limit allows, with names that also serve as constant names.
 */
const fifty = Array.from({ length: 50 }, (_, place) => ({ id: `c${place}`, name: `C${place}`, type: "text" as const }));

// `as const` keeps the kinds as literals, so that they fit the parameter's type. The name of 81
// characters is one over the limit.
test.each([
  ["  ", "text", "", "Give the column a name."],
  ["x".repeat(81), "text", "", "Names are at most 80 characters."],
  [" rate ", "text", "", "A column already has that name."],
  [" Cost ", "text", "", { id: "new", name: "Cost", type: "text" }],
  ["Size", "choice", " a, b,a,, c", { id: "new", name: "Size", type: "choice", options: ["a", "b", "c"] }],
  ["Size", "choice", " , ", "List the choices, separated by commas."],
  ["Cost", "formula", " ", "Write the formula, for example {Measured} * {Rate}."],
  ["Cost", "formula", " {Rate} * 2 ", { id: "new", name: "Cost", type: "formula", formula: "{Rate} * 2" }],
  ["Cost", "formula", "{cost} * 2", "A formula cannot use its own column, even through another formula."],
] as const)("makes a column %s of the kind %s from %s", (name, type, detail, made) => {
  const result = validateColumn(columns, name, type, detail, "new");
  // One expectation serves both outcomes: a row holds the column or the reason, whichever the
  // result should carry.
  expect(result.ok ? result.column : result.reason).toEqual(made);
});

// The lists are already full, so the next entry is refused although its name is free and valid.
test("takes at most 50 columns and constants", () => {
  const refused = { ok: false, reason: "At most 50 custom columns." };
  expect(validateColumn(fifty, "One more", "text", "", "new")).toEqual(refused);
  const constants = fifty.map(({ name }) => ({ name, value: 1 }));
  expect(validateConstant(constants, "more", "1")).toEqual({ ok: false, reason: "At most 50 constants." });
});

// Function and constant names are matched whatever their case, as "Sum" and "pi" show, and so is
// the existing "Waste" against "WASTE".
test.each([
  ["1x", "1", "A constant's name is letters, digits and _, starting with a letter."],
  ["x".repeat(41), "1", "A constant's name is letters, digits and _, starting with a letter."],
  ["Sum", "1", "Sum is already a function or constant."],
  ["pi", "1", "pi is already a function or constant."],
  ["WASTE", "1", "A constant already has that name."],
  ["x_1", "", "Give the constant a number."],
  ["x_1", "4,75", "Decimals take a point."],
  ["x_1", "1,250.5", { name: "x_1", value: 1250.5 }],
])("makes the constant %s of %s", (name, value, made) => {
  // The name is valid in the rows about numbers, since the value is read after the name has
  // passed.
  const result = validateConstant([{ name: "Waste", value: 1 }], name, value);
  expect(result.ok ? result.constant : result.reason).toEqual(made);
});

// Six hand-written columns come before the fifty, and three of them break a rule: a repeated name,
// an id with a blank and an unknown kind.
test("cleans what was stored", () => {
  const stored = {
    columns: [
      { id: "a", name: " Rate ", type: "number", formula: "1", extra: 1 },
      { id: "b", name: "rate", type: "text" },
      { id: "no blanks", name: "X", type: "text" },
      { id: "constructor", name: "Y", type: "constructor" },
      { id: "c", name: "Kind", type: "choice", options: ["x", 5, " x", ""] },
      { id: "d", name: "Cost", type: "formula", formula: "1", measuredIn: ["m", 5, "ft", "sq m", "pounds"] },
      ...fifty,
    ],
    constants: [
      { name: "a", value: 1 },
      { name: "A", value: 2 },
      { name: "PI", value: 3 },
      { name: "b", value: "4" },
    ],
    filters: [
      {
        id: "f",
        name: " Mine ",
        builtin: JSON.parse('{"__proto__": "x", "author": "Ann", "page": ""}'),
        custom: { a: { text: "", from: "1", to: 5 }, b: { text: "" }, constructor: { text: "x" } },
      },
      { id: "", name: "No id" },
    ],
  };
  // The list is cut to 50 before broken entries are dropped: six hand-written columns leave room
  // for 44 of the fifty, so 47 remain. Among the units "ft" takes the place of "m", both being
  // lengths. Of the constants, "A" repeats "a", "PI" is a formula word and "4" is a text.
  expect(cleanColumnStore(stored)).toEqual({
    columns: [
      { id: "a", name: "Rate", type: "number" },
      { id: "c", name: "Kind", type: "choice", options: ["x"] },
      { id: "d", name: "Cost", type: "formula", formula: "1", measuredIn: ["ft", "sq m"] },
      ...fifty.slice(0, 44),
    ],
    constants: [{ name: "a", value: 1 }],
    filters: [
      {
        id: "f",
        name: "Mine",
        query: "",
        builtin: { author: "Ann" },
        custom: { a: { from: "1" }, constructor: { text: "x" } },
      },
    ],
  });
  // A plain list is how older versions stored the columns.
  expect(cleanColumnStore(columns)).toEqual({ columns, constants: [], filters: [] });
  // A value that is neither a list nor an object gives an empty store, not an error.
  expect(cleanColumnStore("x")).toEqual({ columns: [], constants: [], filters: [] });
});

test("keeps the usable values of a markup, whatever their columns are called", () => {
  // The first value is an object, which no cell can hold; the other 149 are usable numbers.
  const entries = Array.from({ length: 150 }, (_, place) => [`c${place}`, place === 0 ? {} : place]);
  // The unusable first value takes no place, so c1 to c100 are kept.
  expect(Object.keys(cleanColumnValues(Object.fromEntries(entries))!)).toEqual(entries.slice(1, 101).map(([id]) => id));
  // Parsed from text because `__proto__` in an object literal would set the prototype instead of
  // making a key. The second key has 41 characters, one over the limit for ids.
  const values = cleanColumnValues(JSON.parse(`{"__proto__": 5, "${"x".repeat(41)}": 1, "t": "${"y".repeat(300)}"}`));
  expect(Object.entries(values!)).toEqual([
    ["__proto__", 5],
    ["t", "y".repeat(200)],
  ]);
  // Looking up a column id must not find an inherited member, so the record has no `constructor`
  // of its own accord.
  expect(values?.constructor).toBeUndefined();
  // Null stands for no usable values, whether the input is a list or an object with nothing to
  // keep.
  expect([cleanColumnValues([1]), cleanColumnValues({ a: null })]).toEqual([null, null]);
});

// Values are taken strictly: the text "true" doesn't tick a checkmark, choices match by case, and
// a formula column stores nothing because its cells are computed.
test.each([
  ["checkmark", "true", false],
  ["checkmark", true, true],
  ["number", " 1,250.5 ", 1250.5],
  ["number", "$42.50", 42.5],
  ["number", "x", null],
  ["number", "2,5", null], // never 25
  ["date", "2026-02-31", null],
  ["choice", " a ", "a"],
  ["choice", "A", null],
  ["formula", "1", null],
  ["text", "  ", null],
] as const)("stores in a %s cell for %s", (type, input, value) => {
  expect(coerceColumnValue({ id: "c", name: "C", type, options: ["a"] }, input)).toBe(value);
});

// Some of these locales default to another calendar or other digits, as th-TH and fa-IR do. The
// shared day format fixes the Gregorian calendar and Latin digits, without which the years would
// not read back.
test("reads the days that it shows, in every locale", () => {
  const locales = ["en-GB", "en-US", "de", "hu", "ko", "cs", "bg", "ar-SA", "fa-IR", "th-TH", "ja", "sv"];
  const read = locales.map((locale) => parseLocalDate(formatIsoDate("2026-03-05", locale), locale));
  // A set of one value proves that the locales agree; a single null or swapped day and month would
  // add a second member.
  expect(new Set(read)).toEqual(new Set(["2026-03-05"]));
  expect(formatIsoDate("2026-03-05", "en-GB")).toBe("05/03/2026");
  // An invalid locale tag makes Intl throw, so the day stays in its ISO form.
  expect(formatIsoDate("2026-03-05", "not a locale")).toBe("2026-03-05");
  // The pattern for the invalid tag falls back to day, month, year with slashes.
  expect(["en-US", "sv", "not a locale"].map(datePatternOf)).toEqual(["mm/dd/yyyy", "yyyy-mm-dd", "dd/mm/yyyy"]);
});

// The day comes first in en-GB, so 5/3 is 5 March. Separators needn't be the locale's own, but a
// doubled one fails, and the year needs four digits while day and month take at most two.
test.each([
  ["5/3/2026", "2026-03-05"],
  ["5.3.2026.", "2026-03-05"],
  [" 2026-03-05 ", "2026-03-05"],
  ["31/02/2026", null],
  ["5/3/26", null],
  ["005/3/2026", null],
  ["5//3/2026", null],
  ["", null],
])("reads the typed day %s", (typed, day) => expect(parseLocalDate(typed, "en-GB")).toBe(day));

test("shows cells", () => {
  // Leaving out the value gives a markup without an entry for the column, which is not the same as
  // an empty text.
  const cell = (type: CustomColumn["type"], value?: string | number | boolean, csv = false) => {
    const values: ColumnValues = value === undefined ? {} : { c: value };
    const column = { id: "c", name: "C", type };
    return columnCellText({ id: "m", page: 1, replies: [], columns: values }, column, [column], {
      csv,
      locale: "en-GB",
    });
  };
  // A checkmark without a value reads "No", whereas a text without one stays empty.
  expect([cell("checkmark"), cell("checkmark", true), cell("text"), cell("text", "a")]).toEqual(["No", "Yes", "", "a"]);
  // CSV keeps the ISO form instead of the locale's; a number in a date column shows nothing.
  expect([cell("date", "2026-03-05"), cell("date", "2026-03-05", true), cell("date", 5, true)]).toEqual([
    "05/03/2026",
    "2026-03-05",
    "",
  ]);
  // Whole numbers skip the formatter, so 2 stays "2", but 2.001 rounds to "2.0". A tiny negative
  // must lose its sign: -0.001 gives "0.0".
  expect([2, 2.5, 2.25, 2.001, -0.001, Number.NaN].map(columnNumberText)).toEqual([
    "2",
    "2.5",
    "2.25",
    "2.0",
    "0.0",
    "",
  ]);
});

// Takes the stubbed localStorage away again, so that no other test finds it.
afterEach(() => vi.unstubAllGlobals());

// Covers both routes: the text that travels with a drawing, and the setting kept under a key in
// localStorage.
test("stores columns for the browser and for the drawing", () => {
  const stored = new Map<string, string>();
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  };
  const store: ColumnStore = { columns, constants: [{ name: "a", value: 1 }], filters: [] };
  const text =
    '{"columns":[{"id":"rate","name":"Rate","type":"number"}],"constants":[{"name":"a","value":1}],"filters":[]}';
  expect(writeColumnStoreText(store)).toBe(text);
  expect(readColumnStoreText(text)).toEqual(store);
  // Null in four ways: two texts that don't parse, an object that cleans to an empty store, and
  // valid JSON whose trailing blanks push it over 400,000 characters.
  expect(["", "{", "{}", `${text}${" ".repeat(400_000)}`].map(readColumnStoreText)).toEqual([null, null, null, null]);
  // Without storage nothing fails.
  saveColumnStore(store);
  // The save above had nowhere to go, so loading gives an empty store.
  expect(loadColumnStore().columns).toEqual([]);
  // Stubbed long after the import, so this also shows that storage is looked up at the time of the
  // call.
  vi.stubGlobal("localStorage", storage);
  saveColumnStore(store);
  // The same text as for the drawing, under the one key; changing either would strand what
  // browsers already hold.
  expect([...stored]).toEqual([["quorvel.customColumns", text]]);
  expect(loadColumnStore()).toEqual(store);
});
