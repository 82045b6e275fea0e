/*
 * Feeds hand-made sources through legendRows and checks what legendTable, legendText and
 * legendHash make of the rows, then checks how settings survive being written and read. The cases
 * share only the constant style, settings and markups and vary them by spreading copies, so they
 * don't depend on their order. Rows come first in nearly every case, because table, text and hash
 * are all derived from them together with the same settings.
 */
import { legendTableOf, storedLegendTable } from "@quorvel/annotations/model/data-records/legendTable";
import { describe, expect, test } from "vitest";
import { legendHash, legendTable, legendText } from "./legendContents";
import { type LegendSource, legendRows, legendRowsAll } from "./legendRows";
import {
  DEFAULT_LEGEND_SETTINGS,
  type LegendSettings,
  readLegendSettings,
  writeLegendSettings,
} from "./legendSettings";

const style = { width: 2, opacity: 0.5, fill: null, dashed: false, startArrow: false, endArrow: false };
/**
 * The columns are out of their drawn order on purpose: the table below still comes out as Name,
 * Count, Length, Area, Total.
 */
const settings: LegendSettings = { ...DEFAULT_LEGEND_SETTINGS, columns: ["total", "length", "count", "area"] };

/**
 * Without a measured triple the source has no measurement property at all. What is passed in more
 * is spread last, so it can replace the kind, the page, the style or the whole measurement.
 */
function markup(
  subject: string,
  measured?: readonly [string, number, string],
  more: Partial<LegendSource> = {},
): LegendSource {
  const [kind, value, unit] = measured ?? [];
  const measurement = kind ? { measurement: { kind, value, unit } as LegendSource["measurement"] } : {};
  return { kind: "rectangle", subject, page: 1, color: "#D03030", style, ...measurement, ...more };
}

/**
 * Spelling, spacing, units and colours differ here so that each merge rule has something to act
 * on: "Door" and "door " are one name, while the count of doors must stay apart from their
 * lengths.
 */
const markups = [
  markup("Door", ["length", 2, "m"], { kind: "length" }),
  markup("door ", ["polylength", 10, "ft"], { kind: "polylength" }),
  markup("Door", ["count", 3, "ea"], { kind: "count", props: { countShape: "valve" } }),
  markup("Floor  area", ["area", 12.345, "sq m"], {
    style: { ...style, fill: "#00FF00" },
    props: { fillOpacity: 0.2, hatch: "cross" },
  }),
  markup("", undefined, { kind: "arrow", color: "red", style: { ...style, endArrow: true, dashed: true } }),
];

describe("legend rows", () => {
  test("merge names and units that mean the same", () => {
    const rows = legendRows(markups, settings);
    // Names are compared without regard to case or surplus spaces, and the row keeps the spelling
    // "Door". A markup with an empty subject goes by its kind, here Arrow. Two rows of one name
    // carry a reason that tells why they weren't merged.
    expect(rows.map(({ key, count, joined, reason }) => [key, count, joined, reason])).toEqual([
      ["Arrow|Markup|", 1, undefined, undefined],
      ["Door|Count|ea", 3, undefined, "different kind"],
      ["Door|Length|m", 2, 2, "different kind"],
      ["Floor area|Area|sq m", 1, undefined, undefined],
    ]);
    // 10 ft are 3.048 m, so 2 m and 10 ft give 5.048 in the unit of the row, metres.
    expect(rows[2].value).toBeCloseTo(5.048);
    expect(rows.map(({ glyph }) => glyph).join("")).toBe("-w/#");
    // Hex colours come out in lower case, and "red", which is no hex colour, falls back to black.
    // The unlisted shape "valve" is drawn as a diamond.
    expect(rows.map(({ symbol }) => symbol)).toEqual([
      { kind: "line", colour: "#000000", width: 2, dashes: [6, 3], start: "None", end: "OpenArrow" },
      { kind: "count", colour: "#d03030", shape: "diamond" },
      { kind: "line", colour: "#d03030", width: 2, dashes: [], start: "None", end: "None" },
      { kind: "area", colour: "#d03030", width: 2, dashes: [], fill: "#00ff00", hatch: "cross", opacity: 0.2 },
    ]);
  });

  test("tell what the counted things stand for", () => {
    const drops = (total: number, unit: "m" | "cm") =>
      markup("Drop", undefined, { measurement: { kind: "count", value: 5, unit: "ea", length: { total, unit } } });
    // The first line of the text is the head, so it is skipped. The lengths add up across units,
    // 12.5 m + 250 cm = 15.0 m, and the two markups of five pieces each count as 10, not as 2.
    const [, row] = legendText(legendRows([drops(12.5, "m"), drops(250, "cm")], settings), settings).text.split("\n");
    expect(row?.split(/ {2,}/)).toEqual(["o Drop", "10", "15.0 m", "10 ea"]);
  });

  test("keep names apart that differ only at their ends", () => {
    // The names share a long beginning; if rows were matched by a shortened name, these would
    // merge into one of 4 m.
    const cables = ["lighting", "sockets"].map((use) => markup(`Cable NYM-J 3x2.5 mm2 ${use}`, ["length", 2, "m"]));
    expect(legendRows(cables, settings).map(({ name, value }) => [name, value])).toEqual([
      ["Cable NYM-J 3x2.5 mm2 lighting", 2],
      ["Cable NYM-J 3x2.5 mm2 sockets", 2],
    ]);
  });

  test("count a run over several sheets once, with its whole length", () => {
    const part = (id: string, order: number) =>
      markup("Pipe", ["length", 5, "m"], { kind: "length", run: { id, order }, page: order });
    // In the whole file the two parts of run-1 count once, with run-2 and the loose pipe: 3 pipes,
    // 5 + 5 + 5 + 1 = 16 m. On page 1 the second part of run-1 drops out, which leaves 5 + 5 + 1 =
    // 11 m but still 3 pipes.
    const rows = [part("run-1", 1), part("run-1", 2), part("run-2", 1), markup("Pipe", ["length", 1, "m"])];
    expect(legendRows(rows, { ...settings, scope: "file" })).toMatchObject([{ count: 3, value: 16 }]);
    expect(legendRows(rows, settings)).toMatchObject([{ count: 3, value: 11 }]);
  });

  test("add no lengths on paper to those on the site", () => {
    const measured = (value: number, more?: { noScale: true }) =>
      markup("Route", undefined, { measurement: { kind: "length", value, unit: "m", ...more } });
    // A length without a scale is still counted, but adds to the total only where no scaled length
    // shares its row: 4 in the mixed case, 0.07 + 0.07 = 0.14 when both lack a scale.
    const [onPaper, onSite] = [measured(0.07, { noScale: true }), measured(4)];
    expect(legendRows([onPaper, onSite], settings)).toMatchObject([{ count: 2, value: 4 }]);
    expect(legendRows([onPaper, onPaper], settings)).toMatchObject([{ count: 2, value: 0.14 }]);
  });

  test("leave out what is no content of the page", () => {
    const others = [
      markup("Markup legend", undefined, { kind: "stamp" }),
      markup("Space label", undefined, { kind: "freeText" }),
      markup("Matchline", undefined, { kind: "line" }),
      markup("Hidden", undefined, { layerHidden: true }),
      markup("Corner", ["angle", 90, "deg"]),
      markup("Other page", undefined, { page: 2 }),
    ];
    expect(legendRows(others, settings)).toEqual([]);
    // The wider scope brings back only the markup of page 2; the others are left out for what they
    // are, not for where they are.
    expect(legendRows(others, { ...settings, scope: "file" }).map(({ name }) => name)).toEqual(["Other page"]);
  });

  test("can be switched off and sorted by their totals", () => {
    // The largest total comes first, 12.345 before 5.048, and the arrow without a measurement is
    // last. The row switched off is missing from legendRows, while legendRowsAll still gives it,
    // so that it can be switched on again.
    const chosen: LegendSettings = { ...settings, sort: "total", off: ["Door|Count|ea"] };
    expect(legendRows(markups, chosen).map(({ name }) => name)).toEqual(["Floor area", "Door", "Arrow"]);
    expect(legendRowsAll(markups, chosen)).toHaveLength(4);
    const doors = ["Door", "door "].map((name) => markup(name, ["count", 1, "ea"]));
    const names = (rows: typeof doors) => legendRows(rows, chosen).map(({ name }) => name);
    // The second list holds only "door ", and yet the key written with "Door" switches it off: the
    // choice must outlast the markup whose spelling named the row.
    expect([names(doors), names(doors.slice(1))]).toEqual([[], []]);
    const long = [markup("Cable NYM-J 3x2.5 mm2 lighting")];
    // A key that holds only the beginning of a long name still switches its row off.
    expect(legendRows(long, { ...settings, off: ["Cable NYM-J 3x2.5 mm2 |Markup|"] })).toEqual([]);
  });

  test("keep a total beside a markup that can't be measured, and apart from other units", () => {
    // NaN must not spoil the sum, so the metre row keeps its 4. The length with an empty unit
    // can't be converted and gets a row of its own.
    const walls = [
      markup("Wall", ["length", Number.NaN, "m"]),
      markup("Wall", ["length", 4, "m"]),
      markup("Wall", ["length", 1, ""]),
    ];
    expect(legendRows(walls, settings).map(({ value, reason }) => [value, reason])).toEqual([
      [1, "different unit"],
      [4, "different unit"],
    ]);
  });
});

describe("a legend", () => {
  test("is drawn as a table and written as text", () => {
    const rows = legendRows(markups, settings);
    const table = legendTable(rows, settings);
    expect(table.head).toEqual(["Name", "Count", "Length", "Area", "Total"]);
    expect(table.rows.map(({ cells }) => cells)).toEqual([
      ["Arrow", "1", "", "", "1"],
      ["Door", "3", "", "", "3 ea"],
      ["Door", "2", "5.05 m", "", "5.05 m"],
      ["Floor area", "1", "", "12.35 sq m", "12.35 sq m"],
    ]);
    // What is stored in a markup's data must read back as an equal table, since the drawn legend
    // is restored from it.
    expect(legendTableOf({ "quorvel.legendTable": storedLegendTable(table) })).toEqual(table);
    const { text, runs, lines, more } = legendText(rows, settings);
    expect(text.split("\n")).toEqual([
      "  Name        Count  Length  Area        Total",
      "- Arrow       1                          1",
      "w Door        3                          3 ea",
      "/ Door        2      5.05 m              5.05 m",
      "# Floor area  1              12.35 sq m  12.35 sq m",
    ]);
    // The five lines include the head. The glyph is a bold run of its own in the colour of its
    // markups.
    expect([lines, more, runs[3]]).toEqual([5, 0, { text: "w", bold: true, colour: "#d03030" }]);
  });

  test("shows forty rows, and says so when it has none", () => {
    // 41 names give the head, 40 rows and a closing "+ 1 more", 42 lines in all. M39 is the last
    // one shown; under plain string comparison M9 would come after it.
    const many = Array.from({ length: 41 }, (_, place) => markup(`M${place}`));
    const rows = legendRows(many, settings);
    expect(legendText(rows, settings)).toMatchObject({ lines: 42, more: 1 });
    expect(legendText(rows, settings).text).toMatch(/M39 .*\n\+ 1 more$/);
    expect([legendTable(rows, settings).rows.length, legendTable([], settings).note]).toEqual([40, "Nothing to list"]);
  });

  test("has another hash whenever it shows something else", () => {
    // refreshLegend leaves a stamp alone while the hash is equal, so a change of colour, rows or
    // order that kept the hash would never be drawn. An equal list in a new array must keep it, or
    // legends would be rewritten for nothing.
    const hashOf = (rows: readonly LegendSource[], chosen = settings) => legendHash(legendRows(rows, chosen), chosen);
    const recoloured = markups.map((row) => ({ ...row, color: "#000001" }));
    const hashes = [
      hashOf(markups),
      hashOf(recoloured),
      hashOf(markups.slice(1)),
      hashOf(markups, { ...settings, sort: "total" }),
    ];
    expect(new Set(hashes).size).toBe(4);
    expect(hashOf([...markups])).toBe(hashes[0]);
    expect(hashes[0]).toMatch(/^[0-9a-z]{1,7}$/);
  });
});

test("settings are stored as text, and cleaned when they are read", () => {
  // The comparison is of text, so the order of the properties matters too.
  const text = '{"scope":"set","page":3,"columns":["total","count"],"sort":"total","off":["a"],"hash":"x1"}';
  const read = readLegendSettings(text)!;
  expect(writeLegendSettings(read, "x1")).toBe(text);
  // Each key has at most 98 + 8 + 3 + 9 = 118 characters, short enough to be kept, so only the
  // limit of 500 entries is at work here.
  const off = Array.from({ length: 700 }, (_, place) => `${"Subject".repeat(14)} number ${place}|Length|m`);
  expect(readLegendSettings(writeLegendSettings({ ...read, off }, "x1"))).toMatchObject({ off: off.slice(0, 500) });
  // Damage costs only the part it is in: a bad scope or page falls back to the default, unknown
  // and repeated columns go, and so do entries of off that are no strings or have 121 characters.
  // "constructor" would pass a careless lookup, as every plain object inherits it.
  const damaged = {
    scope: "x",
    page: 1.5,
    columns: ["total", "constructor", "total"],
    off: ["a", 5, "x".repeat(121)],
    hash: "y".repeat(30),
  };
  expect(readLegendSettings(damaged)).toEqual({
    ...DEFAULT_LEGEND_SETTINGS,
    columns: ["total"],
    off: ["a"],
    hash: "y".repeat(20),
  });
  expect(readLegendSettings({})).toEqual(DEFAULT_LEGEND_SETTINGS);
  // Null means that nothing usable was stored, unlike an empty object, which gives the defaults.
  // The padded text is valid JSON and is refused for its length alone.
  expect(["{", "[]", `{}${" ".repeat(100_000)}`, null].map(readLegendSettings)).toEqual([null, null, null, null]);
});
