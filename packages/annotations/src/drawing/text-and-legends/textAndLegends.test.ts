/*
 * Checks the drawings of free text, notes, text markups and legends by their drawing items: how
 * many there are, in which order, and where their paths end. Markups are made with
 * createAnnotation, so its defaults take part in the results. Path points are compared after
 * rounding to two decimals, through one helper that the tests share.
 */
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { expect, test } from "vitest";
import type { LegendSymbol } from "../../model/data-records/legendTable";
import { createAnnotation, type NewMarkup } from "../../model/operations/createAndUpdate";
import type { DrawingItem, PathItem, TextItem } from "../drawing-lists/drawingList";
import { freeTextDrawing } from "./freeTextDrawing";
import { legendSymbolDrawing } from "./legendSymbol";
import { legendTableDrawing } from "./legendTable";
import { textMarkupDrawing } from "./textMarkups";
import { textNoteDrawing } from "./textNote";

const at = (x: number, y: number): Point => ({ x, y });
/**
 * Alpha 0 counts as no colour: a note falls back to yellow, and a text markup draws nothing.
 */
const CLEAR = { r: 0, g: 0, b: 0, a: 0 };
const font = { family: "Helvetica", size: 12, colour: { r: 0, g: 0, b: 0, a: 1 } };
const LIST = '<body><p>a <span style="font-size:20pt">big</span> b</p></body>';

const freeText = (fields: Partial<NewMarkup<"freetext">> = {}) =>
  createAnnotation("freetext", {
    page: 0,
    kind: "plain",
    box: { x1: 0, y1: 0, x2: 60, y2: 50 },
    rotation: 0,
    callout: null,
    font,
    align: "left",
    verticalAlign: "top",
    autoSize: "none",
    ...fields,
  });

const kinds = (items: readonly DrawingItem[]) => items.map((item) => item.kind);
/**
 * Gives the end point of each step and leaves out closing steps, which have none. Rounding takes
 * away the noise of turning and scaling.
 */
const ends = (item: DrawingItem) =>
  (item as PathItem).path.flatMap((step) => (step.op === "Z" ? [] : [[step.x, step.y].map((v) => +v.toFixed(2))]));

test("draws a callout under its box, and text only where there is some", () => {
  const callout = { points: [at(-50, 0), at(-20, 25), at(0, 25)], ending: "OpenArrow" } as const;
  expect(kinds(freeTextDrawing(freeText({ callout, contents: "Hi" })))).toEqual(["path", "path", "path", "text"]);
  expect(freeTextDrawing(freeText({ callout }))).toHaveLength(3);
  // Without stroke, text or callout nothing is left, while a cloudy border is drawn at width 0 all
  // the same.
  expect(freeTextDrawing(freeText({ strokeWidth: 0 }))).toEqual([]);
  expect(freeTextDrawing(freeText({ strokeWidth: 0, border: { style: "cloudy" } }))).toHaveLength(1);
});

test("lays the text out in the box", () => {
  const text = (fields: Partial<NewMarkup<"freetext">>) => freeTextDrawing(freeText(fields)).at(-1) as TextItem;
  expect(text({ contents: "one two three\nfour", align: "justify" })).toMatchObject({
    text: "one two\nthree\nfour",
    box: { x1: 2, y1: 2, x2: 58, y2: 48 },
    paragraphEnds: [false, true, true],
  });
  // The padding exceeds the room, so right and top are held at left and bottom instead of crossing
  // them.
  expect(text({ contents: "x", autoSize: "auto", box: { x1: 0, y1: 0, x2: 5, y2: 1 } }).box).toEqual({
    x1: 22.05,
    y1: 2,
    x2: 22.05,
    y2: 2,
  });
  const rich = text({ contents: "a big b", richContents: LIST });
  expect(rich).toMatchObject({
    lineSizes: [20],
    lineSpans: [[{ text: "a " }, { style: { size: 20 } }, { text: " b" }]],
  });
  // Bold text keeps the font size, so there are runs but no sizes.
  const bold = text({ contents: "a", richContents: "<body><p><b>a</b></p></body>" });
  expect([bold.lineSpans?.length, "lineSizes" in bold]).toEqual([1, false]);
});

test("keeps a note's size on the screen, and draws counted notes as discs", () => {
  const note = {
    page: 0,
    position: at(10, 100),
    icon: "Comment",
    open: false,
    state: null,
    stateModel: null,
    count: null,
    colour: CLEAR,
  };
  // 24 pixels at 0.5 units each make an icon of 12. The first corner lies a tenth of that, 1.2, in
  // from the left and from the top, at (11.2, 98.8).
  const [bubble, lines] = textNoteDrawing(createAnnotation("text", note), 0.5);
  expect(bubble).toMatchObject({ fill: { r: 255, g: 220, b: 0 }, stroke: { width: 0 } });
  expect(ends(bubble).slice(0, 3)).toEqual([
    [11.2, 98.8],
    [20.8, 98.8],
    [20.8, 91.6],
  ]);
  expect(lines).toMatchObject({ fill: null });
  const [turned] = textNoteDrawing(createAnnotation("text", note), 0.5, 90);
  expect(ends(turned)[0]).toEqual([11.2, 101.2]); // still to the right of its position and below it
  // The first point lies at the right of the disc and so shows the radius: 0.3 of 24 is 7.2, a
  // size of 10 gives 5, and 900 is cut to 200 and gives 100.
  const disc = (count: { group: string; size?: number }) =>
    ends(textNoteDrawing(createAnnotation("text", { ...note, count }), 1)[0])[0][0];
  expect([disc({ group: "a" }), disc({ group: "a", size: 10 }), disc({ group: "a", size: 900 })]).toEqual([
    17.2, 15, 110,
  ]);
});

const QUAD: Quad = [at(0, 0), at(140, 0), at(140, 14), at(0, 14)];
/**
 * The same area begun at the top left; its cross product is negative, so it is reversed into the
 * list above.
 */
const CLOCKWISE: Quad = [at(0, 14), at(140, 14), at(140, 0), at(0, 0)];

// At a height of 14 the stroke is 1 wide: the underline lies that far above the bottom edge, the
// strikeout halfway up.
test.each([
  ["highlight", "multiply", QUAD],
  ["underline", "normal", [at(0, 1), at(140, 1)]],
  ["strikeout", "normal", [at(0, 7), at(140, 7)]],
] as const)("draws a %s over either order of corners", (type, blend, points) => {
  const [item, turned] = textMarkupDrawing(createAnnotation(type, { page: 0, quads: [QUAD, CLOCKWISE] }));
  expect(item.blend).toBe(blend);
  expect(ends(item)).toEqual(points.map(({ x, y }) => [x, y]));
  expect(turned).toEqual(item);
});

test("waves a squiggly line at least once, and not without end", () => {
  const wave = (...quads: Quad[]) => textMarkupDrawing(createAnnotation("squiggly", { page: 0, quads })).map(ends);
  // Half a wave would be 2 long, more than the edge of 1, so the least count of 2 applies: heights
  // 1, 2 and 1 at 0, 0.5 and 1.
  expect(wave([at(0, 0), at(1, 0), at(1, 12), at(0, 12)])).toEqual([
    [
      [0, 1],
      [0.5, 2],
      [1, 1],
    ],
  ]);
  expect(wave([at(0, 0), at(0, 0), at(0, 12), at(0, 12)])).toEqual([]);
  // The edge is far longer than a wave, so the limit on path steps sets the count.
  expect(wave([at(0, 0), at(1e12, 0), at(1e12, 1), at(0, 1)])[0].length).toBeLessThan(40_000);
  expect(textMarkupDrawing(createAnnotation("squiggly", { page: 0, quads: [QUAD], colour: CLEAR }))).toEqual([]);
});

const line = { kind: "line", colour: "#ff0000", width: 10, dashes: [8, 2], start: "None", end: "ClosedArrow" } as const;
const area = { kind: "area", colour: "#ff0000", width: 1, dashes: [], fill: "#00ff00", opacity: 0.5 } as const;

test("draws the symbols of legend rows", () => {
  const draw = (symbol: LegendSymbol) => {
    const items: DrawingItem[] = [];
    legendSymbolDrawing(items, symbol, (x, y) => at(x, -y), 0, 0, 38, 15, 0.8);
    return items as PathItem[];
  };
  const [stroke, arrow] = draw(line);
  expect(stroke.stroke).toMatchObject({ width: 2.5, dashes: [2, 1], colour: { r: 255, g: 0, b: 0, a: 1 } });
  expect(ends(stroke)).toEqual([
    [8, -7.5],
    [30, -7.5],
  ]);
  expect([arrow.fill, arrow.stroke?.dashes, ends(arrow)[1]]).toEqual([stroke.stroke?.colour, null, [30, -7.5]]);
  expect(draw(area).map(({ opacity, fill }) => [opacity, fill !== null])).toEqual([
    [0.4, true],
    [0.8, false],
  ]);
  expect(draw({ ...area, hatch: "cross" })[0]).toMatchObject({ fill: null, hatch: { colour: { g: 255 } } });
  expect(ends(draw({ kind: "count", colour: "#000000", shape: "triangle" })[0])[0]).toEqual([19, -3]);
  // The cast lets in a name that the type forbids, to reach the fallback to a disc.
  expect(ends(draw({ kind: "count", colour: "#000000", shape: "hexagon" as "circle" })[0])).toHaveLength(5);
  expect(ends(draw({ kind: "none" })[0])).toEqual([
    [12, -7.5],
    [26, -7.5],
  ]);
});

test("draws a legend table from the box's top left corner, turned with it", () => {
  const rows = [
    { symbol: line, cells: ["Wall", "12"] },
    { symbol: { ...area, hatch: "diagonal" }, cells: ["Slab", ""] },
  ] as const;
  const table = { head: ["Name", "Total"], align: ["l", "r"], rows, note: "Not to scale" };
  const items = legendTableDrawing({ x1: 0, y1: 0, x2: 100, y2: 50 }, 90, table, 0.5);
  const texts = items.filter((item) => item.kind === "text");
  expect(texts.map(({ text, align, font }) => [text, align, font.bold ?? false])).toEqual([
    ["Name", "left", true],
    ["Wall", "left", false],
    ["Slab", "left", false],
    ["Total", "right", true],
    ["12", "right", false],
    ["Not to scale", "left", false],
  ]);
  // The corner (0, 50) comes to (25, -25); the table runs upwards from there, its rows to the right.
  const grid = ends(items[2]);
  // The head is 16 high, which at this turn runs along x: 25 + 16 = 41.
  expect(grid.slice(0, 2).map(([x]) => x)).toEqual([41, 41]);
  // Each line has two points, so even indexes are starts; rows of 15 lead from 41 to 56 and 71.
  expect(grid.slice(0, 6).filter((_, index) => index % 2 === 0)).toEqual([
    [41, -25],
    [56, -25],
    [71, -25],
  ]);
  // The first column line, 38 along the table, lies at -25 + 38 = 13.
  expect(grid.slice(6, 8)).toEqual([
    [25, 13],
    [71, 13],
  ]);
  const [hatched] = items.flatMap((item) => (item.kind === "path" && item.hatch ? item.hatch : []));
  expect(hatched.angle).toBeCloseTo(135);
  expect(texts[0].rotation).toBe(90);
  expect(texts[0].box.x1 + texts[0].box.x2).toBeCloseTo(2 * (25 + 8), 9);
});
