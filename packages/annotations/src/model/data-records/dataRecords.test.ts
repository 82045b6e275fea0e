import { parseHexColour } from "@quorvel/core/geometry/colour";
import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { describe, expect, test } from "vitest";
import { DYNAMIC_STAMP_KEY, LEGEND_TABLE_KEY, REDACT_KEYS } from "../dataKeys";
import type { MarkupData, PlainValue } from "../markupRecord";
import { createAnnotation } from "../operations/createAndUpdate";
import { readDynamicStamp } from "./filledStamp";
import { legendTableLayout, legendTablePlacement } from "./legendLayout";
import { type LegendTable, legendSymbolOf, legendTableOf, storedLegendTable } from "./legendTable";
import { redactionStyleOf } from "./redaction";

const RECT: Rect = { x1: 10, y1: 20, x2: 110, y2: 40 };
const UPRIGHT = quadFromRect(RECT);
const TURNED = UPRIGHT.map((point) => rotatePoint(point, 0.5, rectCentre(RECT))) as unknown as Quad;
const BLUE = parseHexColour("#0000ff")!;

describe("redaction marks", () => {
  const redact = (quads: readonly Quad[], data: MarkupData = {}) =>
    createAnnotation("redact", { page: 0, quads, data, fillColour: BLUE }, { idGenerator: () => "a", clock: () => 0 });

  test("have a default for every setting that is missing or odd", () => {
    const odd = { [REDACT_KEYS.textColour]: "red", [REDACT_KEYS.fontSize]: -1, [REDACT_KEYS.repeat]: "true" };
    const style = redactionStyleOf(redact([UPRIGHT], odd));
    expect(style).toMatchObject({ kind: "area", fill: BLUE, fontSize: 12, align: "left", repeat: false });
    expect(style.textColour).toEqual(parseHexColour("#ff0000"));
    expect(redactionStyleOf(redact([UPRIGHT, TURNED])).kind).toBe("text");
  });
});

describe("dynamic stamps", () => {
  const stored = { template: "<b>\n{date}", status: "For\nreview", lines: ["Approved", "1 May"], frame: "double" };
  const read = (change: MarkupData) => readDynamicStamp({ [DYNAMIC_STAMP_KEY]: { ...stored, ...change } });

  test("are cleaned when they are read", () => {
    const values = { name: "A\u0000B", Date: "x", page: 3, constructor: "c" };
    expect(read({ values, frame: "round" })).toEqual({
      template: "b\n{date}",
      status: "For review",
      lines: ["Approved", "1 May"],
      frame: "single",
      values: { name: "A B", constructor: "c" },
    });
    expect(read({ lines: Array(10).fill("a".repeat(130)) })?.lines).toEqual(Array(8).fill("a".repeat(120)));
  });

  test.each<[string, MarkupData]>([
    ["a line that is no text", { lines: ["a", 5] }],
    ["no lines", { lines: [] }],
    ["no status", { status: null }],
  ])("with %s are none", (_, change) => expect(read(change)).toBeNull());
});

describe("legend tables", () => {
  const table: LegendTable = {
    head: ["Name", "Count"],
    align: ["l", "r"],
    rows: [
      {
        symbol: { kind: "line", colour: "#00ff00", width: 2, dashes: [3, 2], start: "None", end: "OpenArrow" },
        cells: ["Pipe", "4"],
      },
      {
        symbol: {
          kind: "area",
          colour: "#00ff00",
          width: 1,
          dashes: [],
          fill: "#00ff00",
          hatch: "cross",
          opacity: 0.5,
        },
        cells: ["Slab", ""],
      },
      { symbol: { kind: "count", colour: "#00ff00", shape: "check" }, cells: ["Door", "2"] },
      { symbol: { kind: "none" }, cells: [] },
    ],
    note: "",
  };

  test("come back as they were stored, and are read only once", () => {
    const data = { [LEGEND_TABLE_KEY]: JSON.parse(JSON.stringify(storedLegendTable(table))) as PlainValue };
    const read = legendTableOf(data);
    expect(read).toEqual(table);
    expect(legendTableOf({ ...data, other: 1 })).toBe(read);
    expect(legendTableOf({})).toBeNull();
  });

  test("are kept within their limits", () => {
    const stored = {
      head: Array(9).fill("<T>"),
      rows: [...Array(300).fill({ t: ["a".repeat(99), 5] }), null],
      align: "r",
    };
    const read = legendTableOf({ [LEGEND_TABLE_KEY]: stored })!;
    expect([read.head, read.rows.length, read.note]).toEqual([Array(6).fill("T"), 200, ""]);
    expect(read.rows[0]).toEqual({ symbol: { kind: "none" }, cells: ["a".repeat(60), ""] });
  });

  test.each<[stored: unknown, symbol: unknown]>([
    [
      { k: "line", c: "#AABBCC", w: 100, d: [0, 99, "2", 1], s: " openarrow", e: 5 },
      { kind: "line", colour: "#aabbcc", width: 40, dashes: [50, 1], start: "OpenArrow", end: "None" },
    ],
    [
      { k: "area", c: "#aabbcc", w: "2", f: "blue", o: 3 },
      { kind: "area", colour: "#aabbcc", width: 1, dashes: [], fill: null, opacity: 1 },
    ],
    [
      { k: "count", c: "#aabbcc", s: "star" },
      { kind: "count", colour: "#aabbcc", shape: "circle" },
    ],
    [{ k: "count", c: "red" }, { kind: "none" }],
  ])("reads the symbol %j", (stored, symbol) => expect(legendSymbolOf(stored)).toEqual(symbol));

  test("widen their last column for the note", () => {
    const plain = legendTableLayout(table);
    const noted = legendTableLayout({ ...table, note: "n".repeat(60) });
    expect(plain).toMatchObject({ height: 16 + 4 * 15, noteHeight: 0, width: plain.xs[3] });
    expect(plain.xs.slice(0, 2)).toEqual([0, 38]);
    expect(noted).toMatchObject({ height: plain.height + 15, xs: [...plain.xs.slice(0, 3), noted.width] });
    expect(noted.width).toBeGreaterThan(plain.width);
  });

  test.each([
    [0, { x1: 15, y1: 5, x2: 45, y2: 35 }],
    [90, { x1: 15, y1: 25, x2: 45, y2: 55 }],
    [-180, { x1: 75, y1: 25, x2: 105, y2: 55 }],
    [270, { x1: 75, y1: 5, x2: 105, y2: 35 }],
  ])("stand in the corner shown top left at a rotation of %i", (rotation, box) => {
    expect(legendTablePlacement(RECT, rotation, 30, 30, 5)).toEqual({ box, rotation: (rotation + 360) % 360 });
  });
});
