/*
 * Tests how free text boxes are sized, grown and wrapped, how a callout follows its box, and how
 * justified lines are spaced. Most cases start from one plain record of 100 by 50 and override a
 * few fields. The expected sizes are worked out by hand from a 12 point font, whose lines are 14.4
 * high, and from the padding rules. Because y grows upwards, a box that grows downwards gets a
 * smaller y1.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { expect, test } from "vitest";
import { boxCorners } from "../../geometry/paths/clouds";
import type { FreeTextMarkup } from "../../model/markupRecord";
import { createAnnotation, type NewMarkup } from "../../model/operations/createAndUpdate";
import { fitCalloutToBox } from "./callout";
import { autoFitFreeText, fitFreeTextWidth, freeTextBoxFor, growFreeTextHeight } from "./fitting";
import { freeTextLines, lineHeightsOf } from "./freeTextLines";
import { justifySpacing, paragraphEndFlags } from "./justify";
import { freeTextSize } from "./size";
import { roomToEdge } from "./textBox";

const SOLID = { style: "solid" } as const;
const font = { family: "Helvetica", size: 12, colour: { r: 0, g: 0, b: 0, a: 1 } };
/**
 * A measure with easy numbers: each character is as wide as the font size, so "one" takes 36 at
 * size 12.
 */
const exactly = (text: string, { size }: { size: number }) => text.length * size;

function freeText(fields: Partial<NewMarkup<"freetext">> = {}): FreeTextMarkup {
  return createAnnotation("freetext", {
    page: 0,
    kind: "plain",
    box: { x1: 100, y1: 100, x2: 200, y2: 150 },
    rotation: 0,
    callout: null,
    font,
    align: "left",
    verticalAlign: "top",
    autoSize: "none",
    ...fields,
  });
}

/**
 * Rounding to six decimals hides floating point noise. The values come in the order of the
 * rectangle's keys, so the expected arrays read x1, y1, x2, y2.
 */
const rounded = (rect: Rect | undefined) => rect && Object.values(rect).map((value) => Math.round(value * 1e6) / 1e6);
const size = ({ x1, y1, x2, y2 }: Rect) => [x2 - x1, y2 - y1].map((value) => Math.round(value * 1e6) / 1e6);

test("sizes a box for its text", () => {
  const sizeOf = (...args: Parameters<typeof freeTextSize>) => Object.values(freeTextSize(...args));
  // The text is about 11.3 wide, rounded up to 12, and the sides add 40 + 4.1 for a stroke of 1.
  expect(sizeOf("Hi", font, 1, SOLID)[0]).toBeCloseTo(56.1, 9);
  // One line of 14.4 plus 0.4 of the font size and 3.6 strokes: 14.4 + 4.8 + 3.6.
  expect(sizeOf("Hi", font, 1, SOLID)[1]).toBeCloseTo(22.8, 9);
  // An empty text gets four font sizes of width, and a stroke that is no number counts as 0, which
  // leaves the least side room of 40.07.
  expect(sizeOf("", font, Number.NaN, SOLID)[0]).toBeCloseTo(48 + 40.07, 9);
  // The cloudy border adds 7 on each side to the 56.1 of the solid one.
  expect(sizeOf("Hi", font, 1, { style: "cloudy", cloudIntensity: 2 })[0]).toBeCloseTo(70.1, 9);
  expect(sizeOf("Hi\r\nHi", font, 1, SOLID)[1]).toBeCloseTo(37.2, 9);
});

test("takes the sizes of rich text into account", () => {
  const markup = freeText({
    contents: "small\nbig",
    richContents: '<body><p>small</p><p><span style="font-size:30pt">big</span></p></body>',
  });
  expect(lineHeightsOf(markup, freeTextLines(markup))).toEqual([12, 30]);
  // Runs belong to the record's own contents, so another text gets no line heights from them.
  expect(lineHeightsOf(markup, ["other"], "other")).toBeNull();
  const [width, height] = size(freeTextBoxFor({ ...markup, autoSize: "auto" }, markup.contents));
  // Only "big" at size 30 decides the width; the factors are the Helvetica widths of its three
  // letters.
  expect(width).toBe(Math.ceil(30 * (0.556 + 0.222 + 0.556)) + 44.1);
  expect(height).toBeCloseTo(42 * 1.2 + 8.4, 9);
  // The fixed box keeps its width of 100 and needs 42 * 1.2 for the lines, 4 of padding and 0.2 *
  // 12.
  expect(size(growFreeTextHeight(markup, markup.contents))).toEqual([100, 56.8]);
});

test("grows a box that follows its text, and never shrinks it", () => {
  const markup = freeText({ contents: "Hi", autoSize: "auto", box: { x1: 0, y1: 0, x2: 40, y2: 60 } });
  // Only the width is short, 56.1 against 40; the height stays 60 although the text needs just
  // 22.8.
  expect(rounded(autoFitFreeText(markup)?.box)).toEqual([0, 0, 56.1, 60]);
  expect(autoFitFreeText({ ...markup, box: { x1: 0, y1: 0, x2: 80, y2: 60 } })).toBeNull();
  expect(autoFitFreeText({ ...markup, rotation: Number.NaN })).toBeNull();
  // The box would have to grow beyond MAX_FREE_TEXT, so it is left as it is.
  expect(autoFitFreeText({ ...markup, contents: "Hi".repeat(5000) })).toBeNull();

  const turned = { ...markup, rotation: 90 };
  const grown = autoFitFreeText(turned)!.box;
  const corner = ({ x, y }: Point) => [x, y].map((value) => value.toFixed(6));
  // Growing moves the centre that the box turns about, so the box must shift for the corner where
  // the text begins to stay put on the page.
  expect(corner(boxCorners(grown, 90)[3])).toEqual(corner(boxCorners(turned.box, 90)[3]));
});

test("grows a fixed box downwards once its text overflows by both measures", () => {
  const markup = freeText({ contents: "one two three four five six seven eight nine ten eleven twelve thirteen" });
  // Lines of 14.4, a padding of 2 above and below, and 0.2 of the font size.
  const needed = freeTextLines(markup).length * 14.4 + 4 + 2.4;
  expect(needed).toBeGreaterThan(50);
  expect(rounded(autoFitFreeText(markup, exactly)?.box)).toEqual([100, +(150 - needed).toFixed(6), 200, 150]);
  // By this measure the whole text fits on one line, so the second of the two checks vetoes the
  // growth.
  expect(autoFitFreeText(markup, () => 0)).toBeNull();
  expect(autoFitFreeText(markup)).toBeNull();
  expect(autoFitFreeText({ ...markup, contents: "one" }, exactly)).toBeNull();
  expect(autoFitFreeText({ ...markup, autoSize: "fixed-height" }, exactly)).toBeNull();
  expect(autoFitFreeText({ ...markup, contents: "x\n".repeat(1000) }, exactly)).toBeNull();
  // Upside down, the top edge of the text lies at y = 100 on the page, so the box grows towards
  // larger y.
  expect(rounded(autoFitFreeText({ ...markup, rotation: 180 }, exactly)?.box)).toEqual([
    100,
    100,
    200,
    +(100 + needed).toFixed(6),
  ]);
});

test("wraps a text at the page's edge", () => {
  const markup = freeText({ autoSize: "auto" });
  const page = { x1: 0, y1: 0, x2: 300, y2: 400 };
  // The text begins at (100, 150), (125, 75) and (200, 100) for the three turns and runs right, up
  // and left, which leaves 300 - 100, 400 - 75 and 200 - 0.
  expect([0, 90, 180].map((turn) => roomToEdge(markup.box, turn, page))).toEqual([200, 325, 200]);
  expect(roomToEdge(markup.box, 0, { ...page, x2: 90 })).toBeNull();
  const text = "a text that is much too long for the sheet";
  // A limit of 0 counts as no limit, so the text stays on one line.
  expect(size(fitFreeTextWidth(markup, text, 0))[0]).toBeGreaterThan(200);
  const [width, height] = size(fitFreeTextWidth(markup, text, 120));
  expect([width, height > 2 * 14.4]).toEqual([120, true]);
});

// The box grows from 100 x 50 to 140 x 80; its top left corner stays at (100, 150).
test.each<[string, Point, Point]>([
  ["on the top edge", { x: 120, y: 150 }, { x: 120, y: 150 }],
  ["at the middle of the top edge", { x: 150, y: 150 }, { x: 170, y: 150 }],
  ["at the middle of the bottom edge", { x: 150, y: 100 }, { x: 170, y: 70 }],
  ["elsewhere on the bottom edge", { x: 110, y: 100 }, { x: 110, y: 70 }],
  ["on the right side", { x: 200, y: 140 }, { x: 240, y: 140 }],
  ["at the middle of the left side", { x: 100, y: 125 }, { x: 100, y: 110 }],
  ["inside the box", { x: 120, y: 120 }, { x: 100, y: 110 }],
])("keeps a callout that ends %s on the box", (_, end, moved) => {
  const points = [{ x: 0, y: 0 }, { x: 50, y: 110 }, end];
  const markup = freeText({ kind: "callout", callout: { points, ending: "OpenArrow" } });
  const box = { x1: 100, y1: 70, x2: 240, y2: 150 };
  const fitted = fitCalloutToBox(markup, box);
  // The result has no callout when the end stays, so the record's own points are compared then.
  expect((fitted.callout ?? markup.callout)?.points).toEqual([points[0], points[1], moved]);
  expect("callout" in fitted).toBe(end !== moved && (end.x !== moved.x || end.y !== moved.y));
});

test("keeps a callout's end on the top edge of a box that grows on all sides", () => {
  const callout = {
    points: [
      { x: 0, y: 0 },
      { x: 120, y: 150 },
    ],
    ending: "None",
  } as const;
  const box = { x1: 90, y1: 90, x2: 210, y2: 160 };
  // The top left corner moves from (100, 150) to (90, 160), so the end can't stay; it keeps its 20
  // from the left edge, at 90 + 20.
  expect(fitCalloutToBox({ ...freeText(), callout }, box).callout?.points[1]).toEqual({ x: 110, y: 160 });
});

test("leaves a callout with unusable points alone", () => {
  const callout = {
    points: [
      { x: Number.NaN, y: 0 },
      { x: 100, y: 100 },
    ],
    ending: "None",
  } as const;
  const box = { x1: 100, y1: 70, x2: 240, y2: 150 };
  // One bad coordinate, even away from the end, keeps the callout out of the result, but the new
  // box still applies.
  expect(fitCalloutToBox({ ...freeText(), callout }, box)).toEqual({ box });
});

// An empty line is a paragraph of its own, and the last line is flagged even if the lines don't
// match the text. The hyphen drawn after "foun" stands for a soft one, so it must not upset the
// matching of later lines.
test.each<[string, string, string[], boolean[]]>([
  [
    "the last line of each paragraph",
    "a b c\nd e\n\nf",
    ["a b", "c", "d", "e", "", "f"],
    [false, true, false, true, true, true],
  ],
  [
    "lines that end at soft hyphens",
    "foun\u00addation  wall\r\nx",
    ["foun-", "dation", "wall", "x"],
    [false, false, true, true],
  ],
  ["lines that belong to another text", "a b", ["x", "y"], [false, true]],
])("flags %s", (_, text, lines, flags) => expect(paragraphEndFlags(text, lines)).toEqual(flags));

test("spreads a justified line over its spaces", () => {
  // Outer blanks don't count, so the spare 20 is shared by two spaces.
  expect(justifySpacing(" a b c ", 100, 80, false)).toBe(10);
  expect(justifySpacing("a b c", 100, 80, true)).toBe(0);
  // Without a space the division gives infinity, which becomes 0; a line wider than its box gives
  // a negative share, which does too.
  expect(justifySpacing("abc", 100, 80, false)).toBe(0);
  expect(justifySpacing("a b", 80, 100, false)).toBe(0);
});
