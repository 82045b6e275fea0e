/*
 * Pins down where hit testing changes its answer: points just within and just out of reach,
 * rectangles that enclose, cross or miss a markup, and the size of the frame round a text box. The
 * cases share a few fixtures, mostly on one box of 100 by 100 units, and differ from them in
 * single fields. Many of the numbers lie close to a limit, so a change to a shared fixture can
 * turn several cases at once.
 */
import { type Annotation, DEFAULT_FLAGS } from "@quorvel/annotations/model/markupRecord";
import { BLACK } from "@quorvel/core/geometry/colour";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { describe, expect, test } from "vitest";
import { markupOf, squareAt } from "../testMarkups";
import { freeTextFrame, freeTextFrameQuad } from "./freeTextFrame";
import { type HitOptions, hitMarkups, markupHitTest, markupsInArea } from "./markupHitTest";

const at = (x: number, y: number): Point => ({ x, y });
const box: Rect = { x1: 0, y1: 0, x2: 100, y2: 100 };
/**
 * Matches by id, so a fixture has to be called "m" to count as selected.
 */
const selected = new Set(["m"]);

/**
 * Half the stroke width adds to the tolerance. The default width has to stay below 2, or the point
 * 6 units off the outline would be within reach of a tolerance of 5.
 */
const square = markupOf("square", "m", { box, rotation: 0 });
const noLine = { startEnding: "None", endEnding: "None", caption: null, leader: null } as const;
/**
 * Lifts the drawn line to y = 20, with arms that run on to 25. So (0, 24) is a hit, while (50, 0),
 * on the measured stretch itself, is not.
 */
const leader = { length: 20, extension: 5, offset: 3 };
const line = markupOf("line", "m", { ...noLine, start: at(0, 0), end: at(100, 0), leader });
const note = { position: at(50, 50), icon: "Comment", open: false, state: null, stateModel: null } as const;
const text = {
  kind: "plain",
  callout: null,
  font: { family: "Helvetica", size: 12, colour: BLACK },
  align: "left",
  verticalAlign: "top",
  autoSize: "none",
} as const;

// Each row ends with the options and whether the point hits. A note of 20 pixels at 0.5 units per
// pixel reaches 10 units right and down from (50, 50), so (59, 41) is in and (62, 41) is out. On
// the page turned by 90 degrees the same square lies above the position, which puts (59, 59) in.
// The count marker at one unit per pixel spans 40 to 60 both ways.
test.each<[string, Annotation, Point, HitOptions, boolean]>([
  ["a square's outline, within its reach", square, at(105, 50), { tolerance: 5 }, true],
  ["a square's outline, out of reach", square, at(106, 50), { tolerance: 5 }, false],
  ["an empty square's middle", square, at(50, 50), {}, false],
  ["a selected square's middle", square, at(50, 50), { selected }, true],
  ["a filled square's middle", { ...square, fillColour: BLACK }, at(50, 50), {}, true],
  ["a filled square that can't be seen", { ...square, fillColour: BLACK, opacity: 0 }, at(50, 50), {}, false],
  ["a hidden square", { ...square, flags: { ...DEFAULT_FLAGS, hidden: true } }, at(0, 0), {}, false],
  ["a comment on something", { ...square, inReplyTo: "x", replyType: "reply" }, at(0, 0), {}, false],
  ["a faint highlight", markupOf("highlight", "m", { quads: [quadFromRect(box)], opacity: 0 }), at(50, 50), {}, true],
  ["a dimension line", line, at(50, 20), {}, true],
  ["a dimension line's extension", line, at(0, 24), {}, true],
  ["the measured stretch below a dimension line", line, at(50, 0), {}, false],
  ["an arc's top", markupOf("arc", "m", { points: [at(0, 0), at(50, 50), at(100, 0)] }), at(50, 50), {}, true],
  [
    "inside a selected arc's bounds",
    markupOf("arc", "m", { points: [at(0, 0), at(50, 50), at(100, 0)] }),
    at(50, 20),
    { selected },
    true,
  ],
  ["a note's icon", markupOf("text", "m", { ...note, count: null }), at(59, 41), { unitsPerPixel: 0.5 }, true],
  ["outside a note's icon", markupOf("text", "m", { ...note, count: null }), at(62, 41), { unitsPerPixel: 0.5 }, false],
  [
    "a note's icon on a page turned by 90 degrees",
    markupOf("text", "m", { ...note, count: null }),
    at(59, 59),
    { unitsPerPixel: 0.5, viewRotation: 90 },
    true,
  ],
  [
    "a count marker, centred on its place",
    markupOf("text", "m", { ...note, count: { group: "g" } }),
    at(42, 58),
    { unitsPerPixel: 1 },
    true,
  ],
  [
    "a selected text's frame",
    markupOf("freetext", "m", { ...text, box, rotation: 0, strokeWidth: 0 }),
    at(-3.5, 50),
    { selected, unitsPerPixel: 1 },
    true,
  ],
])("%s", (_, markup, point, options, hit) => {
  expect(markupHitTest(markup, point, options)).toBe(hit);
});

test("the topmost markup comes first, and other pages don't count", () => {
  // Later in the list means higher on the page. The third square shares the place of the others,
  // so only its page keeps it out.
  const markups = [squareAt("low"), squareAt("high"), squareAt("other", 0, 0, { page: 1 })];
  expect(hitMarkups(markups, 0, at(0, 5)).map(({ id }) => id)).toEqual(["high", "low"]);
});

describe("a selection rectangle", () => {
  // A stroke of one point has no real edge; it can be touched only because the hit test makes it
  // an edge without length.
  const dot = markupOf("ink", "dot", { strokes: [[at(50, 50)]], highlighter: false });
  // The last two columns are the answers for a window and for a crossing rectangle. The first
  // rectangle shares three sides with the square, so touching edges still count as enclosed. The
  // one inside the empty square is taken by crossing because the area counts there without a fill.
  test.each<[string, Annotation, Rect, boolean, boolean]>([
    ["round the markup", square, { x1: -1, y1: 0, x2: 100, y2: 100 }, true, true],
    ["across it", square, { x1: 50, y1: 50, x2: 150, y2: 150 }, false, true],
    ["through it, with no corner inside", square, { x1: -10, y1: 40, x2: 110, y2: 60 }, false, true],
    ["inside it", square, { x1: 40, y1: 40, x2: 60, y2: 60 }, false, true],
    ["between the arms of a line", line, { x1: 40, y1: 5, x2: 60, y2: 10 }, false, false],
    ["round a dot", dot, { x1: 40, y1: 40, x2: 60, y2: 60 }, true, true],
  ])("%s", (_, markup, rect, inWindow, inCrossing) => {
    const takes = (mode: "window" | "crossing") => markupsInArea([markup], 0, rect, mode).length === 1;
    expect([takes("window"), takes("crossing")]).toEqual([inWindow, inCrossing]);
  });
});

describe("the frame of a text box", () => {
  const boxed = markupOf("freetext", "m", { ...text, box, rotation: 0, strokeWidth: 2 });

  test("stands 4 pixels off its border, and 10 where a side is short", () => {
    // At zoom 2 a pixel is half a unit: a gap of 4 pixels is 2 units, and half the border adds 1,
    // which makes 3.
    expect(freeTextFrame(boxed, 2)).toEqual({ x1: -3, y1: -3, x2: 103, y2: 103 });
    // The height of 20 is less than three handles of 10, so above and below the gap is 10 + 1 =
    // 11; the long sides keep 4 + 1 = 5.
    expect(freeTextFrame({ ...boxed, box: { ...box, y2: 20 } }, 1)).toEqual({ x1: -5, y1: -11, x2: 105, y2: 31 });
    expect(freeTextFrame(square, 1)).toBeNull();
  });

  test("turns with the box, and holds a callout's leader", () => {
    // The unturned frame runs from -5 to 105. A quarter turn about (50, 50) takes its corner (-5,
    // -5) to (105, -5), but for rounding in the sine and cosine.
    const [corner] = freeTextFrameQuad({ ...boxed, rotation: 90 }, 1)!;
    expect([corner.x, corner.y]).toEqual([105, -5].map((value) => expect.closeTo(value)));
    const callout = { points: [at(300, 50), at(100, 50)], ending: "None" } as const;
    const pointing = markupOf("freetext", "m", { ...text, box, rotation: 0, kind: "callout", callout });
    // The leader's tip at x = 300 plus the gap of 4 comes to at least 304; the frame of the box
    // alone would end far short of that.
    expect(freeTextFrameQuad(pointing, 1)![1].x).toBeGreaterThan(303);
  });
});
