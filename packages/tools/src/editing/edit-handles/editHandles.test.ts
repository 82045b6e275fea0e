/*
 * Checks which handles a markup gets, where they stand and which of them a pointer hits. The
 * fixtures build small markups with round coordinates, so that expected places can be worked out
 * by hand. Most tests go through `editHandles`, either counting handles by kind or comparing
 * rounded positions, and therefore also cover the permission check and the choice between box and
 * vertex handles. The last test takes its expected places from the label layout instead of fixed
 * numbers.
 */
import { measureLabels } from "@quorvel/annotations/measuring/takeoff/measureOverlay";
import { BULGE_KEY, TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, DEFAULT_FLAGS, type MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectCentre, rectCorners } from "@quorvel/core/geometry/rect";
import { makeScale } from "@quorvel/measure/scales/scale";
import { expect, test } from "vitest";
import { markupOf, squareAt } from "../../testMarkups";
import { nearestBulgeHandle } from "./bulgeHandles";
import { editHandles, handleAt } from "./editHandles";
import { type HandleContext, type HandleKind, handleCursor } from "./handleKinds";

const page = makePageGeometry(0, { x1: 0, y1: 0, x2: 1000, y2: 1000 });
/**
 * At zoom 1 a screen pixel is one page unit, so sizes in pixels can be added directly to the
 * coordinates below. The user matters as well: without one, the box by "bob" would get handles.
 */
const context: HandleContext = { zoom: 1, viewRotation: 0, page, user: "ann" };
const at = (x: number, y: number): Point => ({ x, y });
const square = (x1: number, y1: number, x2: number, y2: number, rotation = 0) =>
  squareAt("s", 0, 0, { box: { x1, y1, x2, y2 }, rotation });
const ends = { startEnding: "None", endEnding: "None" } as const;
const settings = { scale: makeScale(1, "pt", 1, "m"), precision: { display: "decimal", places: 0 } } as const;
const measured = (kind: MarkupMeasure["kind"]): { measure: MarkupMeasure } => ({
  measure: { kind, settings, label: "" },
});
const polyline = (points: readonly Point[], more: object = {}) =>
  markupOf("polyline", "p", { points, ...ends, ...more });
const polygon = (points: readonly Point[], more: object = {}) =>
  markupOf("polygon", "p", { points, shape: "free", cloudArcs: "equal", ...more });

/**
 * Kinds without a handle are left out rather than counted as 0, so an expected `{}` means no
 * handles at all.
 */
const kindsOf = (markup: Annotation, view = context) => {
  const counts: { [kind in HandleKind]?: number } = {};
  for (const { kind } of editHandles(markup, view)) counts[kind] = (counts[kind] ?? 0) + 1;
  return counts;
};
/**
 * Rounds to hundredths, so that noise from rotations and square roots doesn't break the exact
 * comparisons.
 */
const placesOf = (markup: Annotation, kind: HandleKind, view = context) =>
  editHandles(markup, view)
    .filter((handle) => handle.kind === kind)
    .map(({ position }) => at(Math.round(position.x * 100) / 100, Math.round(position.y * 100) / 100));

/**
 * Two segments as a polyline, three sides as a polygon, which is why the perimeter below has two
 * bulge handles and the area three.
 */
const zigzag = [at(100, 100), at(200, 100), at(200, 200)];
const picture = { mimeType: "image/png", dataBase64: "", pixelWidth: 1, pixelHeight: 1 } as const;
const box = { x1: 100, y1: 100, x2: 200, y2: 200 };
const text = {
  ...{ box, rotation: 0, font: { family: "Helvetica", size: 12, colour: { r: 0, g: 0, b: 0, a: 1 } } },
  ...({ align: "left", verticalAlign: "top", autoSize: "none" } as const),
};
/**
 * The last point lies on the left side of `box` and gets no handle of its own. The other two and
 * two corners of the frame make up the four vertex handles expected below.
 */
const callout = {
  kind: "callout",
  callout: { points: [at(10, 10), at(50, 50), at(100, 150)], ending: "None" },
} as const;
const highlight = markupOf("highlight", "h", { quads: [quadFromRect(box), quadFromRect({ ...box, y1: 50, y2: 90 })] });

// Neighbouring rows differ in one condition. Tilted by 30 degrees a box loses its edge handles; at
// 92 it is only 2 degrees off a right angle and keeps them. Of the bent polyline's two segments
// only the one with a bulge has a handle, whereas a perimeter offers one on straight segments too.
// A level polyline has no height and gets no corners to scale it by.
test.each<[string, Annotation, { [kind in HandleKind]?: number }]>([
  ["a box", square(100, 100, 200, 200), { corner: 4, edge: 4, rotate: 1 }],
  ["a tilted box", square(100, 100, 200, 200, 30), { corner: 4, rotate: 1 }],
  ["a nearly upright box", square(100, 100, 200, 200, 92), { corner: 4, edge: 4, rotate: 1 }],
  ["a picture", markupOf("stamp", "s", { name: "", image: picture, box, rotation: 0 }), { corner: 4, rotate: 1 }],
  ["a pen stroke", markupOf("ink", "i", { strokes: [zigzag], highlighter: false }), { corner: 4, edge: 4, rotate: 1 }],
  ["a polyline", polyline(zigzag), { vertex: 3, corner: 4, rotate: 1 }],
  ["a level polyline", polyline([at(0, 0), at(50, 0)]), { vertex: 2, rotate: 1 }],
  [
    "a bent polyline",
    polyline(zigzag, { data: { [BULGE_KEY]: [0, 1] } }),
    { vertex: 3, bulge: 1, corner: 4, rotate: 1 },
  ],
  ["a perimeter", polyline(zigzag, measured("perimeter")), { vertex: 3, bulge: 2, corner: 4, rotate: 1 }],
  ["a polygon", polygon(zigzag), { vertex: 3, corner: 4, rotate: 1 }],
  ["an area", polygon(zigzag, measured("area")), { vertex: 3, bulge: 3, corner: 4, caption: 1, rotate: 1 }],
  [
    "a cloudy rectangular area",
    polygon(rectCorners(box), { ...measured("area"), shape: "rectangle", border: { style: "cloudy" } }),
    { corner: 4, edge: 4, caption: 1 },
  ],
  ["a text", markupOf("freetext", "t", { ...text, kind: "plain", callout: null }), { corner: 4, edge: 4, rotate: 1 }],
  ["a callout", markupOf("freetext", "t", { ...text, ...callout }), { vertex: 4 }],
  ["a highlight", highlight, { "text-start": 1, "text-end": 1 }],
  ["the caret of a replaced text", markupOf("caret", "c", { box, rotation: 0, symbol: "None", intent: "Replace" }), {}],
  ["a locked box", squareAt("s", 0, 0, { flags: { ...DEFAULT_FLAGS, locked: true } }), {}],
  ["somebody else's box", squareAt("s", 0, 0, { author: "bob" }), {}],
])("the handles of %s", (_, markup, expected) => expect(kindsOf(markup)).toEqual(expected));

// At zoom 2 the gap of 10 pixels is 5 page units, so the corners move from x = 100 and 101 to 95
// and 106. The height of 100 has room enough, and y stays as it is.
test("a side too short for three handles moves its corners apart, by screen pixels", () => {
  const view = { ...context, zoom: 2 };
  expect(placesOf(square(100, 100, 101, 200), "corner", view)).toEqual([
    at(95, 100),
    at(106, 100),
    at(106, 200),
    at(95, 200),
  ]);
});

// Page y grows upwards, so (1, 1) points to the upper right. For (-1, -1) on a page turned by 90,
// the angle 225 less 90 is 135, which gives "nwse-resize". The last row checks the wrap near 180:
// 174.3 degrees still counts as level.
test.each([
  [at(1, 0), 0, "ew-resize"],
  [at(1, 1), 0, "nesw-resize"],
  [at(-1, -1), 90, "nwse-resize"],
  [at(0, -1), 0, "ns-resize"],
  [at(-1, 0.1), 180, "ew-resize"],
] as const)("a pull along %o on a page turned by %i", (direction, turn, cursor) =>
  expect(handleCursor(direction, turn)).toBe(cursor),
);

test("the rotate handle looks for room on the page", () => {
  // Half the diagonal of a box 100 wide and high, plus 50 units: about 120.7 from its centre.
  const distance = Math.hypot(50, 50) + 50;
  const placeOf = (markup: Annotation) => placesOf(markup, "rotate")[0];
  expect(placeOf(square(500, 500, 600, 600)).x).toBeCloseTo(550 + distance, 1);
  expect(placeOf(square(900, 500, 1000, 600)).y).toBeCloseTo(550 + distance, 1);
  expect(placeOf(square(900, 900, 1000, 1000)).x).toBeCloseTo(950 - distance, 1);
  // With no room on any side, the handle goes to the right after all, even though that is off the
  // page.
  expect(placeOf(square(0, 0, 1000, 1000)).x).toBeGreaterThan(1000);
});

// All three markups have the centre (150, 150) and the same diagonal. On a sheet turned by 90 the
// reader's right is the page's +y, hence 150 + 120.7, rounded to 271, whatever the markup's own
// rotation.
test("the rotate handle stands on the right for the reader, however the sheet is turned", () => {
  const onTurned = { ...context, viewRotation: 90 } as const;
  const upright = markupOf("freetext", "t", { ...text, kind: "plain", callout: null, rotation: 90 });
  for (const markup of [square(100, 100, 200, 200), polyline([at(100, 100), at(200, 200)]), upright]) {
    const [place] = placesOf(markup, "rotate", onTurned);
    expect([place.x, place.y].map(Math.round)).toEqual([150, 271]);
  }
});

test("the topmost handle is hit: of the last markup, and the last drawn", () => {
  // The rotate handle of the small polyline lies on the far vertex of the large one.
  const small = { ...polyline([at(0, 500), at(100, 500)]), id: "small" };
  const large = { ...polyline([at(150, 900), at(150, 500)]), id: "large" };
  // The point is 5 units from the centre of both handles, exactly on the rim of the vertex handle,
  // which still counts as a hit. The large polyline comes last in the list and wins.
  expect(handleAt([small, large], at(150, 505), context)).toMatchObject({ annotationId: "large", kind: "vertex" });
  // At 13 units the vertex handle is out of reach, but the bigger rotate handle isn't; at 15 that
  // one is missed as well.
  expect(handleAt([large, small], at(150, 513), context)).toMatchObject({ annotationId: "small", kind: "rotate" });
  expect(handleAt([large, small], at(150, 515), context)).toBeNull();
  // The context shows page 0, so a markup on page 1 is passed over even when the point is right on
  // its vertex.
  expect(handleAt([{ ...large, page: 1 }], at(150, 500), context)).toBeNull();
});

test("a text range is pulled at its sides, in reading order", () => {
  // The same quads with their points listed backwards must give the same handles: the sides may
  // not depend on the order in which the points are stored.
  const mirrored = { ...highlight, quads: highlight.quads.map(([a, b, c, d]) => [d, c, b, a] as const) };
  for (const markup of [highlight, mirrored]) {
    const handles = editHandles(markup, context);
    // Each handle stands 5 units, half its side, beyond one end of its bar: 205 above the bar that
    // ends at 200, and 45 below the one that starts at 50.
    expect(handles).toMatchObject([
      { kind: "text-start", position: at(100, 205), bar: [at(100, 100), at(100, 200)], cursor: "ew-resize" },
      { kind: "text-end", position: at(200, 45), bar: [at(200, 50), at(200, 90)] },
    ]);
  }
  // Right-to-left text starts at the right side, so the start handle moves to x = 200 and the end
  // handle to x = 100. When the callback answers null, there are no text handles.
  const rightToLeft = editHandles(highlight, { ...context, textDirection: () => "rtl" });
  expect(rightToLeft).toMatchObject([{ position: at(200, 205) }, { position: at(100, 45) }]);
  expect(editHandles(highlight, { ...context, textDirection: () => null })).toEqual([]);
});

test("bulge handles stand on the arcs, and clear of a rectangle's edge handles", () => {
  const bent = polyline([at(0, 0), at(100, 0)], { data: { [BULGE_KEY]: [0.5] } });
  // A bulge of 0.5 on a chord of 100 lifts the arc by 100 * 0.5 / 2 = 25 at its middle.
  expect(placesOf(bent, "bulge")).toEqual([at(50, -25)]);
  const rectangle = polygon(rectCorners(box), { ...measured("area"), shape: "rectangle" });
  // A straight side of a rectangle has its bulge handle at a quarter of its length, because the
  // edge handle already takes the middle at (150, 100).
  expect(placesOf(rectangle, "bulge")[0]).toEqual(at(125, 100));
  // Sixty points are more than the 40 up to which every side has a handle, so only the 12 longest
  // sides keep one.
  const circle = Array.from({ length: 60 }, (_, i) => at(500 + 99 * Math.cos(i / 9.6), 500 + 99 * Math.sin(i / 9.6)));
  expect(placesOf(polygon(circle, measured("area")), "bulge")).toHaveLength(12);
});

test("any point of a polyline can be pulled into a curve", () => {
  const bent = polyline(zigzag, { data: { [BULGE_KEY]: [1] } });
  // The point is 5 units off the segment and within the tolerance of 8; the next one is 9 off. The
  // handle takes the pointer's own place, not the nearest point of the segment.
  expect(nearestBulgeHandle(polyline(zigzag), at(130, 105), 8)).toMatchObject({ index: 0, position: at(130, 105) });
  expect(nearestBulgeHandle(polyline(zigzag), at(130, 109), 8)).toBeNull();
  // A bulge of 1 is a half circle, whose top is at (150, 50). The point is 2 units from that arc
  // but 48 from the chord, so this passes only if distances are taken to the curve.
  expect(nearestBulgeHandle(bent, at(150, 52), 8)).toMatchObject({ index: 0 });
  // The point lies right on a side, but a polygon that measures nothing can't be bulged.
  expect(nearestBulgeHandle(polygon(zigzag), at(130, 100), 8)).toBeNull();
});

test("the leader handle keeps clear of the caption that is drawn", () => {
  const line = (x: number, show = true) =>
    markupOf("line", "l", {
      ...{ start: at(300, 500), end: at(500, 500), ...ends, contents: "12 m" },
      leader: { length: 40, extension: 0, offset: 0 },
      caption: { show, position: "inline", offset: at(x, 0) },
    });
  const caption = quadFromRect({ x1: 380, y1: 530, x2: 420, y2: 550 });
  const view = { ...context, drawnCaption: () => caption };
  // Without a caption the handle is at the middle of the dimension line, 40 above the measured
  // one.
  expect(placesOf(line(0, false), "leader", view)).toEqual([at(400, 540)]);
  // The drawn caption ends at y = 550; half a handle (5) and the gap (3) lead to 558.
  expect(placesOf(line(0), "leader", view)).toEqual([at(400, 558)]);
  const failing = {
    ...context,
    drawnCaption: () => {
      throw new Error("gone");
    },
  };
  // The callback throws, and the handle keeps clear of the computed outline instead, which gives a
  // slightly lower place.
  expect(placesOf(line(0), "leader", failing)).toEqual([at(400, 554)]);
  // The caption is shifted by 130 to beyond the line's end at x = 500. The handle then stays level
  // with the dimension line and moves sideways instead of up.
  const [pastEnd] = placesOf(line(130), "leader", { ...context, allowRotation: false });
  expect(pastEnd.y).toBe(540);
  expect(pastEnd.x).toBeGreaterThan(505);
});

test("the caption handle stands beside the label, inside the area", () => {
  const label = quadFromRect({ x1: 130, y1: 140, x2: 190, y2: 160 });
  const area = polygon(rectCorners(box), measured("area"));
  expect(placesOf(area, "caption")).toEqual([at(150, 150)]);
  // The label's centre is 10 to the right of the area's, so a handle above it stands at x = 160.
  expect(placesOf(area, "caption", { ...context, drawnAreaCaption: () => label })).toEqual([at(160, 167)]);
});

/**
 * The middle of the bounding box lies outside both the L and the U, and inside the cutout of the
 * room with a shaft. A handle simply put at the centre would fail in these rows.
 */
const L = [at(0, 0), at(300, 0), at(300, 20), at(100, 20), at(100, 100), at(0, 100)];
const U = [at(0, 0), at(300, 0), at(300, 300), at(260, 300), at(260, 60), at(40, 60), at(40, 300), at(0, 300)];
const HOLE = { [TAKEOFF_KEYS.cutouts]: [[130, 140, 170, 140, 170, 160, 130, 160]] };
test.each<[string, readonly Point[], object]>([
  ["an L", L, {}],
  ["an L with a bent side", L, { data: { [BULGE_KEY]: [0.8] } }],
  ["a cloudy L", L, { border: { style: "cloudy" } }],
  ["a U", U, {}],
  ["a room with a shaft in its middle", rectCorners(box), { data: HOLE }],
])("the caption of %s is taken hold of where it is drawn", (_, points, more) => {
  const area = polygon(points, { ...measured("area"), ...more });
  // The expected place comes from the layout that positions the labels, so the test fails as soon
  // as label and handle are placed by different rules.
  const [label] = measureLabels([area], { unitsPerPixel: 0.1 });
  const { x, y } = rectCentre(label.box);
  // `closeTo` leaves room for the rounding in `placesOf`.
  expect(placesOf(area, "caption")).toEqual([at(expect.closeTo(x), expect.closeTo(y))]);
});
