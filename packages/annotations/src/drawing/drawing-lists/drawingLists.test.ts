/*
 * Checks the drawing lists that markups turn into: which items come out, in what order, and with
 * what path, colours, dashes and text. Most tests make a markup with createAnnotation, pass it to
 * markupDrawingList, split the items into paths and texts, and compare the paths as short strings.
 * Expected numbers follow from round sizes such as a line of 100 or a box of 100 by 50. Later
 * groups cover pages shown turned, limits on the work that huge markups may cause, pen strokes,
 * stamps and markups that draw nothing.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import type { PathOp } from "../../geometry/paths/pathOp";
import { type Annotation, DEFAULT_FLAGS, type LineMarkup } from "../../model/markupRecord";
import { createAnnotation, type NewMarkup, updateAnnotation } from "../../model/operations/createAndUpdate";
import { smoothInkStroke } from "./curves";
import type { DrawingItem, PathItem, TextItem } from "./drawingList";
import { markupDrawingList } from "./markupDrawingList";

const at = (x: number, y: number): Point => ({ x, y });
const RED = { r: 255, g: 0, b: 0, a: 1 };
const CLEAR = { r: 0, g: 0, b: 0, a: 0 };
const box = { page: 0, box: { x1: 0, y1: 0, x2: 100, y2: 50 }, rotation: 0 } as const;
const settings = { scale: makeScale(1, "in", 1, "ft") } as MeasureSettings;

/** A path as text: "M0 0 L10 0". */
function pathText(path: readonly PathOp[]): string {
  const round = (value: number) => String(Math.round(value * 100) / 100 + 0);
  // A curve shows only its end point here, so a wrong control point goes unnoticed; tests that
  // care about one read x1 to y2 from the step itself.
  return path.map((step) => (step.op === "Z" ? "Z" : `${step.op}${round(step.x)} ${round(step.y)}`)).join(" ");
}

const paths = (items: readonly DrawingItem[]) => items.filter((item): item is PathItem => item.kind === "path");
const texts = (items: readonly DrawingItem[]) => items.filter((item): item is TextItem => item.kind === "text");
const pathTexts = (markup: Annotation) => paths(markupDrawingList(markup)).map(({ path }) => pathText(path));

describe("lines", () => {
  // "0000" is 22.24 wide at the size of captions.
  const caption = (x = 0, y = 0, position: "top" | "inline" = "inline") => ({ show: true, position, offset: at(x, y) });
  const line = (length: number, fields: Partial<NewMarkup<"line">> = {}): LineMarkup =>
    createAnnotation("line", {
      page: 0,
      start: at(0, 0),
      end: at(length, 0),
      startEnding: "None",
      endEnding: "None",
      leader: null,
      caption: caption(),
      contents: "0000",
      ...fields,
    });

  // The gap is the caption's 22.24 plus 2 on either side, 26.24 about the middle: from 36.88 to
  // 63.12 on a line of 100. On a line of 30 that would leave stubs of 1.88, and nothing is drawn.
  test.each<[string, LineMarkup, string[]]>([
    ["open round their caption", line(100), ["M0 0 L36.88 0 M63.12 0 L100 0"]],
    ["stay whole under a caption on top", line(100, { caption: caption(0, 0, "top") }), ["M0 0 L100 0"]],
    ["stay whole beside a caption past their end", line(100, { caption: caption(60) }), ["M0 0 L100 0"]],
    ["stay whole beside a nudged caption", line(30, { caption: caption(0, 3) }), ["M0 0 L30 0"]],
    ["that are too short for their caption draw nothing between plain ends", line(30), []],
    [
      "with plain ends stay in sight where their caption stands past an end",
      line(30, { caption: caption(40) }),
      ["M0 0 L30 0"],
    ],
    ["without a shown caption stay whole", line(30, { caption: { ...caption(), show: false } }), ["M0 0 L30 0"]],
  ])("%s", (_, markup, expected) => expect(pathTexts(markup)).toEqual(expected));

  test("turn their arrows outwards round a long caption", () => {
    // The open arrow at the start gets a tail of 20 outside the line and points inwards along it.
    // The butt at the other end has no direction to turn, so it gets no tail. The caption then
    // gives up the line's red, which it keeps on a line of 100.
    const items = markupDrawingList(line(30, { startEnding: "OpenArrow", endEnding: "Butt", colour: RED }));
    expect(paths(items).map(({ path }) => pathText(path))).toEqual([
      "M-20 0 L0 0",
      "M-8.58 -5.14 L0 0 L-8.58 5.14",
      "M30 3 L30 -3",
    ]);
    expect(texts(items)[0].font.colour).toMatchObject({ r: 0, a: 1 });
    expect(texts(markupDrawingList(line(100, { colour: RED })))[0].font.colour).toEqual(RED);
  });

  test("follow the placed labels before their own caption", () => {
    // The fit fields are spread onto a finished markup, as label placement does with its drawn
    // copies. A gap from -5 is cut off at the line's start, which leaves 20 to 100, and turning
    // changes nothing where no end has an arrow.
    const fitted = (fit: object) => pathTexts({ ...line(100, { caption: null }), ...fit });
    expect(fitted({ displayGap: { from: -5, to: 20 } })).toEqual(["M20 0 L100 0"]);
    expect(fitted({ displayTurned: true, endEnding: "OpenArrow" })[0]).toBe("M100 0 L120 0");
    expect(fitted({ displayTurned: true })).toEqual(["M0 0 L100 0"]);
  });

  test("have solid leaders and a caption along the moved line", () => {
    const leader = { length: 10, extension: 2, offset: 1 };
    const border = { style: "dashed" } as const;
    // The line runs leftwards, so a positive leader length moves it down, to its own left: to -10.
    // The leaders start 1 away from the measured points and reach 10 + 2 = 12. The caption lies 8
    // beyond the moved line and has rotation 0, not the 180 of the line's direction.
    const items = markupDrawingList(line(100, { end: at(-100, 0), leader, border, caption: caption(0, 0, "top") }));
    expect(paths(items).map(({ path, stroke }) => [pathText(path), stroke?.dashes])).toEqual([
      ["M0 -10 L-100 -10", [3]],
      ["M0 -1 L0 -12 M-100 -1 L-100 -12", null],
    ]);
    const [{ box: captionBox, rotation }] = texts(items);
    expect((captionBox.y1 + captionBox.y2) / 2).toBeCloseTo(-18, 9);
    expect(rotation).toBe(0);
  });
});

describe("shapes", () => {
  const hatch = { attributes: [{ name: "fill-pattern", value: "cross" }], children: [], raw: {} };

  test("take their hatch in place of the fill", () => {
    const [item] = paths(markupDrawingList(createAnnotation("square", { ...box, fillColour: RED, extras: hatch })));
    expect([item.fill, item.hatch?.pattern, item.hatch?.colour]).toEqual([null, "cross", RED]);
    // Without a fill colour the hatch has nothing to take its colour from, and the key itself must
    // be missing, not just undefined.
    const [plain] = paths(markupDrawingList(createAnnotation("square", { ...box, extras: hatch })));
    expect("hatch" in plain).toBe(false);
  });

  test("have the dashes of a cloud cut into the path", () => {
    const border = { style: "cloudy", cloudIntensity: 1, dashes: [4, 3] } as const;
    const items = paths(markupDrawingList(createAnnotation("square", { ...box, border, fillColour: RED })));
    // Fill and outline are separate items, because an outline cut into dashes no longer encloses
    // an area. Each dash starts with its own M, so dashes on the stroke would break it up twice.
    expect(items.map(({ fill, stroke }) => [fill, stroke && [stroke.dashes, stroke.cap, stroke.join]])).toEqual([
      [RED, null],
      [null, [null, "butt", "round"]],
    ]);
    expect(items[1].path.filter(({ op }) => op === "M").length).toBeGreaterThan(20);
  });

  test("show what they measure, where it was moved to", () => {
    const measure = { kind: "area" as const, settings, label: "", captionOffset: at(5, -5), captionTurn: 30 };
    const points = [at(0, 0), at(60, 0), at(60, 60), at(0, 60)];
    const polygon = createAnnotation("polygon", { page: 0, points, shape: "free", cloudArcs: "equal", measure });
    const [caption] = texts(markupDrawingList(polygon));
    expect(caption).toMatchObject({ text: polygon.measure?.label, rotation: 30 });
    // The square's centre (30, 30) moved by (5, -5) is (35, 25); the sums of opposite sides are
    // twice that.
    expect([caption.box.x1 + caption.box.x2, caption.box.y1 + caption.box.y2]).toEqual([70, 50]);
    const hidden = { ...polygon, measure: { ...measure, label: "1", showCaption: false } };
    expect(texts(markupDrawingList(hidden))).toEqual([]);
  });

  test("of points put the caption halfway and their endings at both ends", () => {
    const markup = createAnnotation("polyline", {
      page: 0,
      points: [at(0, 0), at(0, 100), at(50, 100)],
      startEnding: "ClosedArrow",
      endEnding: "None",
      colour: RED,
      measure: { kind: "perimeter", settings, label: "" },
    });
    const items = markupDrawingList(markup);
    expect(paths(items).map(({ path, fill }) => [pathText(path), fill])).toEqual([
      ["M0 0 L0 100 L50 100", null],
      ["M5.14 8.58 L0 0 L-5.14 8.58 Z", RED],
    ]);
    const [{ box: captionBox, rotation }] = texts(items);
    // Half of the length of 150 is 75, which still lies on the first, upright segment; hence the
    // height 75 and the angle 90.
    expect([(captionBox.y1 + captionBox.y2) / 2, rotation]).toEqual([75, 90]);
  });

  test("without a circle through their points are straight", () => {
    // No circle runs through three points on one line, so the path goes straight from the first to
    // the last. The second arc is half a circle, drawn as two quarter curves.
    expect(pathTexts(createAnnotation("arc", { page: 0, points: [at(0, 0), at(1, 1), at(4, 4)] }))).toEqual([
      "M0 0 L4 4",
    ]);
    expect(pathTexts(createAnnotation("arc", { page: 0, points: [at(10, 0), at(0, 10), at(-10, 0)] }))).toEqual([
      "M10 0 C0 10 C-10 0",
    ]);
  });
});

describe("on a page that is shown turned", () => {
  const measure = { kind: "distance" as const, settings, label: "" };
  const line = (end: Point) =>
    createAnnotation("line", {
      page: 0,
      start: at(0, 0),
      end,
      startEnding: "None",
      endEnding: "None",
      leader: null,
      caption: null,
      measure,
    });
  const area = createAnnotation("square", { ...box, measure: { ...measure, kind: "area" } });

  /** The angles on the screen for pages turned by 90, 180 and 270 degrees. */
  test.each<[string, Annotation, number[]]>([
    ["along a level line", line(at(200, 0)), [90, 0, 90]],
    ["along an upright line", line(at(0, 200)), [0, 90, 0]],
    ["along a slanting line", line(at(200, 200)), [315, 45, 315]],
    ["in an area", area, [0, 0, 0]],
    ["in an area that was turned", updateAnnotation(area, { rotation: 30 }), [300, 30, 300]],
  ])("captions %s can be read", (_, markup, expected) => {
    // Taking the page's turn off an item's angle gives its angle on the screen. A level caption
    // left at 0 would come out at 270 on a page turned by 90, reading downwards; turned round to
    // 180 it comes out at 90.
    const shown = ([90, 180, 270] as const).map((viewRotation) => {
      const [{ rotation }] = texts(markupDrawingList(markup, { viewRotation }));
      return Math.round(normaliseDegrees(rotation - viewRotation));
    });
    expect(shown).toEqual(expected);
  });
});

describe("what would take for ever is drawn more simply", () => {
  // A billion units high: cutting dashes of a few units along such a side would take hundreds of
  // millions of steps.
  const far = { x1: 0, y1: 0, x2: 50, y2: 1e9 };
  const dashed = (lengths: number[]) => ({ style: "dashed", dashes: lengths }) as const;
  const cloudy = { style: "cloudy", cloudIntensity: 1, dashes: [4, 2] } as const;
  const run = { page: 0, points: [at(0, 0), at(900, 0)], startEnding: "None", endEnding: "None" } as const;
  const quads = Array.from({ length: 500 }, () => quadFromRect({ x1: 0, y1: 0, x2: 1e6, y2: 3 }));

  test.each<[string, Annotation]>([
    ["dashes too fine to be seen", createAnnotation("polyline", { ...run, border: dashed([0.05]) })],
    ["a dashed frame far beyond any sheet", createAnnotation("square", { ...box, box: far, border: dashed([3]) })],
    ["a dashed cloud as large", createAnnotation("square", { ...box, box: far, border: cloudy })],
    ["waves under hundreds of endless lines", createAnnotation("squiggly", { page: 0, quads })],
  ])("%s", (_, markup) => {
    const items = paths(markupDrawingList(markup));
    // No stroke may keep a dash list, and the steps of all paths together must stay below 12,000,
    // so neither the renderer nor the list itself carries the load.
    expect(items.map(({ stroke }) => stroke?.dashes)).toEqual(items.map(() => null));
    expect(items.reduce((sum, { path }) => sum + path.length, 0)).toBeLessThan(12_000);
  });

  test("but not what is only fine, or long", () => {
    // One dash and gap take 0.75, so the line of 900 holds 1,200 of them, which is still few
    // enough to keep. The large sheet's cloud likewise keeps its cut dashes.
    const border = dashed([0.5, 0.25]);
    const [item] = paths(markupDrawingList(createAnnotation("polyline", { ...run, border })));
    expect(item.stroke?.dashes).toEqual([0.5, 0.25]);
    const sheet = createAnnotation("square", { ...box, box: { x1: 0, y1: 0, x2: 3370, y2: 2384 }, border: cloudy });
    expect(paths(markupDrawingList(sheet))[0].path.filter(({ op }) => op === "M").length).toBeGreaterThan(1000);
  });
});

test("smooths pen strokes through the middles between their points", () => {
  expect(smoothInkStroke([], 1)).toEqual([]);
  // However often a tap repeats its point, it becomes one dot: radius 0.5 times 2 units per pixel
  // is 1, so the circle starts at x = 6.
  for (const tap of [[at(5, 5)], [at(5, 5), at(5, 5)], [at(5, 5), at(5, 5), at(5, 5)]]) {
    expect(pathText(smoothInkStroke(tap, 2))).toBe("M6 5 C5 6 C4 5 C5 4 C6 5 Z M5 5 L5 5");
  }
  expect(pathText(smoothInkStroke([at(0, 0), at(4, 4)], 1))).toBe("M0 0 L4 4");
  const curve = smoothInkStroke([at(0, 0), at(6, 0), at(6, 6), at(0, 6)], 1);
  expect(pathText(curve)).toBe("M0 0 C6 3 C0 6");
  // Each handle goes two thirds of the way to the control point (6, 0): from (0, 0) that is (4,
  // 0), and from the curve's end (6, 3) it is (6, 1).
  expect(curve[1]).toMatchObject({ x1: 4, y1: 0, x2: 6, y2: 1 });
  // The empty second stroke must add no item, since a path is never empty; the match also checks
  // the list's length.
  const strokes = [[at(0, 0), at(4, 4)], []];
  expect(markupDrawingList(createAnnotation("ink", { page: 0, strokes, highlighter: true }))).toMatchObject([
    { blend: "multiply", stroke: { cap: "round", join: "round" } },
  ]);
});

test("frames a stamp's name in red when it has no colour, and never makes it too small to see", () => {
  const stamp = { ...box, name: "APPROVED", image: null, colour: CLEAR };
  const [frame, name] = markupDrawingList(createAnnotation("stamp", stamp));
  expect(frame).toMatchObject({ fill: null, stroke: { colour: { r: 200, g: 0, b: 0 }, width: 1 } });
  const { font, text } = name as TextItem;
  // The name is sized so that its width plus one font size fills the box's width of 100.
  expect([text, font.bold, textWidth(text, font) + font.size]).toEqual(["APPROVED", true, expect.closeTo(100, 6)]);
  const tiny = createAnnotation("stamp", { ...stamp, box: { x1: 0, y1: 0, x2: 5, y2: 5 } });
  expect(texts(markupDrawingList(tiny))[0].font.size).toBe(4);
  const image = { mimeType: "image/png", dataBase64: "", pixelWidth: 1, pixelHeight: 1 } as const;
  expect(markupDrawingList(createAnnotation("stamp", { ...stamp, image }))).toMatchObject([{ kind: "image", image }]);
  // At 40,000 pixels each way the picture would have 1.6 billion pixels, so the stamp falls back
  // to the same frame and name as without one.
  const huge = { ...image, pixelWidth: 40_000, pixelHeight: 40_000 };
  expect(markupDrawingList(createAnnotation("stamp", { ...stamp, image: huge }))).toEqual([frame, name]);
});

// The number is how many items are drawn. A reply has no look of its own on the page, while a
// group member is still drawn like any markup.
test.each<[string, Partial<Annotation>, number]>([
  ["hidden", { flags: { ...DEFAULT_FLAGS, hidden: true } }, 0],
  ["not viewed", { flags: { ...DEFAULT_FLAGS, noView: true } }, 0],
  ["a reply", { inReplyTo: "a", replyType: "reply" }, 0],
  ["in a group", { inReplyTo: "a", replyType: "group" }, 1],
  ["without a colour", { colour: CLEAR }, 0],
])("draws a caret that is %s", (_, fields, count) => {
  const caret = createAnnotation("caret", { ...box, symbol: "None", ...(fields as Partial<NewMarkup<"caret">>) });
  expect(markupDrawingList(caret)).toHaveLength(count);
});
