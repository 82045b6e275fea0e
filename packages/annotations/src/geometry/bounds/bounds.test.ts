/*
 * Checks the geometry of markups: the rects and fringes around them, edits such as moving,
 * turning, mirroring and dragging points, and the carrying of a markup to another sheet. The
 * fixtures at the top are shared by the tests, so an edit must return a new markup and leave its
 * argument alone. Matrices are written as six numbers, of which the last two are the shift.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { quadFromRect, rectFromQuad } from "@quorvel/core/geometry/quad";
import { moveRect, rectUnionAll } from "@quorvel/core/geometry/rect";
import { linkFromXfdf, linkToXfdf } from "@quorvel/core/links/linkRecord";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import { BULGE_KEY } from "../../model/dataKeys";
import type { Annotation, UnknownMarkup } from "../../model/markupRecord";
import { createAnnotation, updateAnnotation } from "../../model/operations/createAndUpdate";
import { cutoutRings } from "../../model/operations/takeoff";
import { markupOnNewSheet } from "./carryMarkup";
import { boxFromFringe, fringeOf, fringeOrder, isSwappingProducer, swapFringe, unturnedBoxOf } from "./fringe";
import { lineLeaderGeometry } from "./leaders";
import { toolNameOf } from "./measured";
import {
  handlePointsOf,
  moveAnnotationPoint,
  moverBy,
  rotateAnnotation,
  transformMarkup,
  transformWithPage,
} from "./moveAndReshape";
import { annotationOutline } from "./outline";

const at = (x: number, y: number): Point => ({ x, y });
const settings = { scale: makeScale(1, "in", 1, "ft") } as MeasureSettings;
const BOX = { x1: 0, y1: 0, x2: 40, y2: 10 };

const line = createAnnotation("line", {
  page: 0,
  start: at(0, 0),
  end: at(10, 0),
  startEnding: "None",
  endEnding: "None",
  leader: null,
  caption: null,
  strokeWidth: 2,
});
/**
 * The caption's turn is just short of a full circle, so that small rotations carry it past 360.
 */
const rectangle = createAnnotation("polygon", {
  page: 0,
  points: [at(0, 0), at(10, 0), at(10, 5), at(0, 5)],
  shape: "rectangle",
  cloudArcs: "equal",
  measure: { kind: "area", settings, label: "", captionTurn: 350 },
});
const note = { page: 0, position: at(100, 700), icon: "Comment", open: false, state: null, stateModel: null } as const;
const callout = createAnnotation("freetext", {
  page: 0,
  box: BOX,
  rotation: 0,
  kind: "callout",
  callout: { points: [at(-50, -50), at(-20, 5), at(0, 5)], ending: "OpenArrow" },
  font: { family: "Arial", size: 12, colour: { r: 0, g: 0, b: 0, a: 1 } },
  align: "left",
  verticalAlign: "top",
  autoSize: "none",
});

describe("rects", () => {
  test("hold the stroke of a line, the icon of a note and the size of a count", () => {
    expect(line.rect).toEqual({ x1: -1, y1: -1, x2: 11, y2: 1 });
    expect(createAnnotation("text", { ...note, count: null }).rect).toEqual({ x1: 100, y1: 676, x2: 124, y2: 700 });
    // The size is cut to 200, so the rect reaches 100 to each side of (100, 700).
    const count = createAnnotation("text", { ...note, count: { group: "a", size: 300 } });
    expect(count.rect).toEqual({ x1: 0, y1: 600, x2: 200, y2: 800 });
    expect(createAnnotation("highlight", { page: 0, quads: [] }).rect).toEqual({ x1: 0, y1: 0, x2: 0, y2: 0 });
  });

  test("hold the leaders of a dimension line", () => {
    const leader = { length: -10, extension: -3, offset: 2 };
    const { from, leaders } = lineLeaderGeometry({ ...line, leader });
    expect(from).toEqual(at(0, -10));
    expect(leaders[0]).toEqual([at(0, -2), at(0, -10)]);
  });
});

describe("fringes", () => {
  test("tell the box of a turned markup, except near 45 degrees", () => {
    // At 45 degrees a box of any shape has bounds as wide as they are high, so its sides can't be
    // told from them.
    expect(unturnedBoxOf(BOX, 45, false)).toBeNull();
    // Near enough to 90 to count as a quarter turn: width and height change places about the
    // centre (20, 5).
    expect(unturnedBoxOf(BOX, 89.7, false)).toEqual({ x1: 15, y1: -15, x2: 25, y2: 25 });
    // Here a square is taken instead, fitted to the height of 10: a side of 10 divided by the
    // square root of 2 spans 10 when turned.
    const fitted = boxFromFringe("square", BOX, null, 0, 45, false);
    expect(fitted.x2 - fitted.x1).toBeCloseTo(10 / Math.SQRT2, 9);
  });

  test.each([0, 30, 90])("lead back from the rect to the box turned by %s", (rotation) => {
    const square = createAnnotation("square", { page: 0, box: BOX, rotation, strokeWidth: 3 });
    const back = boxFromFringe("square", square.rect, fringeOf(square, square.rect), 3, rotation, false);
    for (const side of ["x1", "y1", "x2", "y2"] as const) expect(back[side]).toBeCloseTo(BOX[side], 6);
  });

  test("are recognised when top and bottom were exchanged", () => {
    const fringe = fringeOf(callout, callout.rect);
    // The callout reaches 50 below the box and not above it, so the fringe's top and bottom differ
    // and an exchange can be noticed.
    const written = {
      swappedWriter: false,
      rect: callout.rect,
      calloutPoints: callout.callout?.points ?? [],
      strokeWidth: 1,
      rotation: 0,
    };
    expect(fringeOrder({ ...written, fringe })).toBe("pdf");
    expect(fringeOrder({ ...written, fringe: swapFringe(fringe) })).toBe("swapped");
    // Equal top and bottom read the same in either order, so even a writer known to exchange them
    // gives the usual order.
    expect(fringeOrder({ ...written, swappedWriter: true, fringe: { left: 9, top: 1, right: 0, bottom: 1 } })).toBe(
      "pdf",
    );
    expect(isSwappingProducer("Some PDFNet SDK")).toBe(true);
  });
});

describe("edits", () => {
  test("turning wraps round, and takes the caption along", () => {
    const square = createAnnotation("square", { page: 0, box: BOX, rotation: 0 });
    expect(rotateAnnotation(square, 360)).toMatchObject({ rotation: 0 });
    // 350 + 10 comes to 360, which is no turn, so the property goes; 350 + 20 leaves 10.
    expect(rotateAnnotation(rectangle, 10).measure).not.toHaveProperty("captionTurn");
    expect(rotateAnnotation(rectangle, 20).measure?.captionTurn).toBe(10);
  });

  test("a mirror turns bulges over, a rotation leaves them", () => {
    const bulged = createAnnotation("polyline", {
      page: 0,
      points: [at(0, 0), at(10, 0)],
      startEnding: "None",
      endEnding: "None",
      data: { [BULGE_KEY]: [0.5] },
    });
    // The x axis is reversed, which swaps the two sides of the segment and with them the sign of
    // its bulge.
    const [mirrored] = transformMarkup(bulged, [-1, 0, 0, 1, 0, 0]).data[BULGE_KEY] as number[];
    expect(mirrored).toBeCloseTo(-0.5, 9);
    expect(transformMarkup(bulged, [0, 1, -1, 0, 0, 0]).data).toBe(bulged.data);
  });

  test("an area takes its cut-outs along", () => {
    const data = { "takeoff.cutouts": [[1, 1, 4, 1, 4, 3]], [BULGE_KEY]: [0.5] };
    // Here x becomes 100 - x. The cut-out's flat list is read as pairs, so (1, 1), (4, 1) and (4,
    // 3) come to 99, 96 and 96.
    const mirrored = transformMarkup(updateAnnotation(rectangle, { data }), [-1, 0, 0, 1, 100, 0]);
    expect(cutoutRings(mirrored)).toEqual([[at(99, 1), at(96, 1), at(96, 3)]]);
    expect((mirrored.data[BULGE_KEY] as number[])[0]).toBeCloseTo(-0.5, 9);
  });

  test.each([
    ["a line with an arrow", updateAnnotation(line, { endEnding: "OpenArrow" })],
    ["a measured area", rectangle],
    ["a cloud", updateAnnotation(rectangle, { measure: null, border: { style: "cloudy", cloudIntensity: 1 } })],
    ["a callout", callout],
    ["a note", createAnnotation("text", { ...note, count: null })],
    [
      "an area with a hole",
      updateAnnotation(rectangle, { measure: null, data: { "takeoff.cutouts": [[1, 1, 4, 1, 4, 3]] } }),
    ],
  ])("%s is moved as if each of its points were", (_, markup) => {
    // The third argument is the modification time, so the expected markup is given the same one.
    const moved = moverBy(30, -7, 5)(markup);
    const expected = updateAnnotation(transformMarkup(markup, [1, 0, 0, 1, 30, -7]), { modifiedAt: 5 });
    // The two ways may differ in the last digits, so numbers are compared to six decimals; the
    // JSON round trip also drops undefined fields.
    const rounded = (one: Annotation) =>
      JSON.parse(JSON.stringify(one), (_, value) => (typeof value === "number" ? Math.round(value * 1e6) : value));
    expect(rounded(moved)).toEqual(rounded(expected));
  });

  test("a label that was moved by hand stays beside its markup", () => {
    const measure = { ...rectangle.measure!, captionOffset: at(3, 1) };
    const labelled = updateAnnotation(rectangle, { measure, data: { "takeoff.labelOffset": [20, 5] } });
    const turned = rotateAnnotation(labelled, 90);
    // A quarter turn takes (x, y) to (-y, x). The caption's turn goes from 350 by 90 to 440, that
    // is 80.
    expect(turned.data["takeoff.labelOffset"]).toEqual([-5, 20]);
    expect(turned.measure).toMatchObject({ captionOffset: at(-1, 3), captionTurn: 80 });
  });

  test("a dragged corner keeps the rectangle", () => {
    const moved = moveAnnotationPoint(rectangle, 0, at(-5, -5));
    // The opposite corner (10, 5) stays, and the two neighbours each follow in one coordinate.
    expect(handlePointsOf(moved)).toEqual([at(-5, -5), at(10, -5), at(10, 5), at(-5, 5)]);
    for (const index of [1.5, -1, 4]) expect(moveAnnotationPoint(rectangle, index, at(0, 0))).toBe(rectangle);
  });

  test("a dragged text box keeps its callout attached", () => {
    // The bottom edge is pulled past the top one at 10, so the box is put in order again, from 10
    // to 20.
    const moved = moveAnnotationPoint(callout, 4, at(40, 20));
    expect(moved).toMatchObject({ box: { x1: 0, y1: 10, x2: 40, y2: 20 } });
  });
});

test("a link over two lines of text goes with its sheet", () => {
  const lines = [
    { x1: 10, y1: 20, x2: 50, y2: 30 },
    { x1: 0, y1: 8, x2: 30, y2: 18 },
  ];
  const target = { kind: "named", name: "NextPage" } as const;
  const link = { id: "a", page: 0, rect: rectUnionAll(lines), quads: lines.map(quadFromRect), target } as const;
  const markup = createAnnotation("unknown", { page: 0, element: linkToXfdf({ ...link, source: "markup" }) });
  const moved = transformWithPage({ ...markup, rect: link.rect }, [1, 0, 0, 1, 100, 5]) as UnknownMarkup;
  // The quads are read back from the element, as moving the rect alone would leave the link's
  // lines behind.
  expect(linkFromXfdf(moved.element)?.quads?.map(rectFromQuad)).toEqual(lines.map((line) => moveRect(line, 100, 5)));
});

test("outlines and tool names follow the kind", () => {
  expect(annotationOutline(rectangle)[0]).toHaveLength(5);
  expect(annotationOutline(callout)).toHaveLength(2);
  expect([line, rectangle, callout].map(toolNameOf)).toEqual(["line", "rectangle-area", "callout"]);
});

test("a measurement is as large and reads the same on a newer sheet that counts in another unit", () => {
  const measure = { kind: "distance", settings, label: "12'-0\"" } as const;
  const caption = { show: true, position: "inline", offset: at(30, 4) } as const;
  const drawn = { ...line, measure, caption, contents: "12'-0\"" };
  // Half as large, turned by 90 degrees and shifted: (10, 0) comes to (100, 55).
  const renewed = markupOnNewSheet(drawn, [0, 0.5, -0.5, 0, 100, 50]);
  expect(renewed).toMatchObject({ start: at(100, 50), end: at(100, 55), strokeWidth: 1, contents: "12'-0\"" });
  // The caption's offset is halved but not turned with the page.
  expect(renewed).toMatchObject({ caption: { offset: at(15, 2) } });
  // Lengths in page units are halved, so each unit counts double and the label can stay as it is.
  expect(renewed.measure).toMatchObject({ label: "12'-0\"", settings: { userUnit: 2 } });
});
