/*
 * Checks the geometry helpers with small figures that can be worked out by hand, from angles and
 * matrices through rectangles, polygons and quads to page views and colours. Results that pass
 * through sines, cosines or an inverted matrix are compared with `pointsEqual` and its tolerance,
 * the others exactly. The tests share only the constant square and the `at` shorthand, so they can
 * run in any order.
 */
import { describe, expect, test } from "vitest";
import {
  BLACK,
  colourFromPdf,
  colourToPdf,
  cssColour,
  parseHexColour,
  RED,
  TRANSPARENT,
  toHexColour,
  withAlpha,
} from "./colour";
import type { PageRotation, Point } from "./geometry";
import {
  composeMatrices,
  invertMatrix,
  isMatrix,
  rotationAboutPoint,
  transformPoint,
  translationMatrix,
} from "./matrix";
import { normaliseDegrees, snapDegrees } from "./numbers";
import { addRotations, makePageGeometry, makePageView, normaliseRotation, pageToView, viewToPage } from "./page";
import { midpoint, pointsEqual, snapPointToAngle } from "./point";
import {
  circleThroughPoints,
  pointInPolygon,
  polygonArea,
  polygonCentroid,
  polygonPerimeter,
  segmentsIntersect,
} from "./polygon";
import { pointInQuad, quadFromRect, quadsFromQuadPoints, quadToQuadPoints } from "./quad";
import { readerSpace, sameRectsOn } from "./readerSpace";
import { inflateRect, keepRectInside, rectFromCoords, rectIntersection, rectsEqual } from "./rect";

const at = (x: number, y: number): Point => ({ x, y });
const SQUARE = [at(0, 0), at(10, 0), at(10, 10), at(0, 10)];

describe("angles", () => {
  // `toBe` tells 0 from -0, so the rows for -360 and -0 also prove that no negative zero comes
  // out.
  test.each([
    [-360, 0],
    [720, 0],
    [-0, 0],
    [-90, 270],
    [-1e-20, 0],
  ])("folds %s to %s", (degrees, folded) => expect(normaliseDegrees(degrees)).toBe(folded));

  test("pulls only near angles onto a step", () => {
    // 359.8 is 0.2 away from 360, within the tolerance of 0.5, and 360 folds to 0. 44.6 is nearest
    // to 0 but 44.6 away from it, so it stays.
    expect(snapDegrees(359.8)).toBe(0);
    expect(snapDegrees(44.6)).toBe(44.6);
    expect(() => snapDegrees(1, 0)).toThrow("stepDegrees must be positive, got 0");
  });

  test("turns an exact half down and keeps the length", () => {
    // The line points at 22.5 degrees, exactly between the steps 0 and 45, and is 100 long. Going
    // to the lower step gives (100, 0).
    const end = at(100 * Math.cos(Math.PI / 8), 100 * Math.sin(Math.PI / 8));
    const snapped = snapPointToAngle(at(0, 0), end);
    expect(pointsEqual(snapped, at(100, 0))).toBe(true);
  });

  test("refuses page rotations off the quarter turns, naming the value", () => {
    expect(normaliseRotation()).toBe(0);
    // 270 + 180 = 450, which folds to 90.
    expect(addRotations(270, 180)).toBe(90);
    expect(() => normaliseRotation(45)).toThrow("rotation must be a multiple of 90, got 45");
    expect(() => normaliseRotation(Number.POSITIVE_INFINITY)).toThrow("got Infinity");
  });
});

test("applies matrices left to right, and undoes them", () => {
  const move = translationMatrix(5, 0);
  const turn = rotationAboutPoint(Math.PI / 2, at(0, 0));
  const both = composeMatrices(move, turn);
  // Moving first takes (1, 0) to (6, 0), and the quarter turn takes that to (0, 6). In the other
  // order the result would be (5, 1), so the test tells the two apart.
  const moved = transformPoint(both, at(1, 0));
  expect(pointsEqual(moved, at(0, 6))).toBe(true);
  expect(pointsEqual(transformPoint(invertMatrix(both), moved), at(1, 0))).toBe(true);
  // The determinant is 1·4 - 2·2 = 0.
  expect(() => invertMatrix([1, 2, 2, 4, 0, 0])).toThrow("matrix is not invertible: [1, 2, 2, 4, 0, 0]");
});

test("rectangles meet, shrink and move as drawn", () => {
  const box = rectFromCoords(10, 10, 0, 0);
  // Rectangles that share only an edge still meet, in a rectangle without width; a gap of 1 gives
  // null below.
  expect(rectIntersection(box, rectFromCoords(10, 0, 20, 10))).toEqual({
    x1: 10,
    y1: 0,
    x2: 10,
    y2: 10,
  });
  expect(rectIntersection(box, rectFromCoords(11, 0, 20, 10))).toBeNull();
  // Taking 6 off each side of a box 10 wide would make the edges cross, so it collapses onto its
  // middle instead.
  expect(inflateRect(box, -6)).toEqual({ x1: 5, y1: 5, x2: 5, y2: 5 });
  expect([0.9, 1.1].map((by) => rectsEqual(box, inflateRect(box, by), 1))).toEqual([true, false]);
  // At 30 wide this can't fit into a box of 10: it keeps its size, starts at the box's left edge
  // and sticks out on the right. Its height fits, so y stays.
  const wide = keepRectInside(rectFromCoords(-5, 2, 25, 4), box);
  expect(wide).toEqual({ x1: 0, y1: 2, x2: 30, y2: 4 });
});

test("polygons ignore a repeated closing point and own their edges", () => {
  const closed = [...SQUARE, SQUARE[0]];
  expect(polygonArea(closed)).toBe(100);
  expect(polygonPerimeter(closed)).toBe(40);
  expect(polygonCentroid(closed)).toEqual(at(5, 5));
  // Two points enclose no area to weigh, and the middle of the line is given.
  expect(polygonCentroid([at(0, 0), at(4, 0)])).toEqual(at(2, 0));
  // One point on an edge, one on a corner and one inside.
  for (const p of [at(0, 5), at(10, 10), at(5, 5)]) expect(pointInPolygon(p, SQUARE)).toBe(true);
  expect(pointInPolygon(at(10.1, 5), SQUARE)).toBe(false);
});

test("segments that touch or overlap intersect", () => {
  // All on one line: first an overlap from 2 to 4, then a shared end with a segment at right
  // angles, then a gap from 4 to 5.
  expect(segmentsIntersect(at(0, 0), at(4, 0), at(2, 0), at(6, 0))).toBe(true);
  expect(segmentsIntersect(at(0, 0), at(4, 0), at(4, 0), at(4, 4))).toBe(true);
  expect(segmentsIntersect(at(0, 0), at(4, 0), at(5, 0), at(6, 0))).toBe(false);
});

test("finds the circle through three points", () => {
  expect(circleThroughPoints(at(1, 0), at(0, 1), at(-1, 0))).toEqual({ centre: at(0, 0), radius: 1 });
  expect(circleThroughPoints(at(0, 0), at(1, 1), at(2, 2))).toBeNull();
  // The middle of a line lies beside it by no more than rounding.
  const [start, end] = [at(592.9, 947.7), at(134.4, 260.1)];
  expect(circleThroughPoints(start, midpoint(start, end), end)).toBeNull();
});

test("reads QuadPoints in both orders that files hold", () => {
  const quad = quadFromRect({ x1: 0, y1: 0, x2: 10, y2: 5 });
  // Top left, top right, bottom left, bottom right: a zigzag, not a ring. The eight numbers added
  // below go round the ring from the bottom left, and both must read as the same quad.
  const viewerOrder = [0, 5, 10, 5, 0, 0, 10, 0];
  expect(quadToQuadPoints(quad)).toEqual(viewerOrder);
  expect(quadsFromQuadPoints([...viewerOrder, 0, 0, 10, 0, 10, 5, 0, 5])).toEqual([quad, quad]);
  expect(pointInQuad(quad, at(5, 2))).toBe(true);
  expect(pointInQuad(quad, at(5, 6))).toBe(false);
});

// The page is 200 by 100, so 400 by 200 pixels at zoom 2, with the offset (3, 7) on top. Turned by
// 90 its top left corner lands at the top right of a view 200 wide, hence 3 + 200.
test.each<[PageRotation, Point]>([
  [0, at(3, 7)],
  [90, at(3 + 200, 7)],
  [180, at(3 + 400, 7 + 200)],
  [270, at(3, 7 + 400)],
])("places the page's top left corner when turned by %s", (rotation, corner) => {
  const page = makePageGeometry(0, { x1: 10, y1: 20, x2: 210, y2: 120 }, { rotation });
  const view = makePageView(page, { zoom: 2, offsetX: 3, offsetY: 7 });
  // Page y runs upwards, so the top left corner has the larger y, 120.
  expect(pageToView(view, at(10, 120))).toEqual(corner);
  expect(pointsEqual(viewToPage(view, corner), at(10, 120))).toBe(true);
});

test("a title block is found on sheets of another size, and on prints of them", () => {
  const space = (width: number, height: number, rotation: PageRotation = 0) =>
    readerSpace(makePageGeometry(0, { x1: 50, y1: 50, x2: 50 + width, y2: 50 + height }, { rotation }));
  // The block is 80 by 20 and lies 20 from the right and 20 from the bottom of a sheet of 1000 by
  // 800. `fromCorner` keeps these lengths. `printed` scales them with the sheet, by 500 / 1000
  // across and 1000 / 800 upwards: 40 by 25, lying 10 from the right and 25 from the bottom.
  const [fromCorner, printed] = sameRectsOn(space(1000, 500, 90), space(1000, 800), rectFromCoords(950, 70, 1030, 90));
  // As people see it the other sheet is 500 wide and 1000 high: its right end is the page's upper end.
  expect(fromCorner).toEqual(rectFromCoords(1010, 450, 1030, 530));
  expect(printed).toEqual(rectFromCoords(1000, 500, 1025, 540));
});

test("colours convert to and from PDF and hexadecimal forms", () => {
  // Full black ink makes the factor 1 - 1 = 0 for each channel, whatever the other inks are.
  expect(colourFromPdf([0, 0, 0, 1])).toEqual(BLACK);
  expect(colourFromPdf([])).toBe(TRANSPARENT);
  expect(() => colourFromPdf([1, 1])).toThrow("PDF colour must have 0, 1, 3 or 4 components, got 2");
  expect(colourToPdf(TRANSPARENT)).toEqual([]);
  expect(toHexColour(parseHexColour("#ff8800")!)).toBe("#FF8800");
  expect(parseHexColour("#f80")).toBeNull();
  expect(cssColour(withAlpha(RED, 0.5))).toBe("rgb(255 0 0 / 0.5)");
});

test("knows a matrix", () => {
  expect([[1, 0, 0, 1, 0, 0], new Float32Array(6)].every(isMatrix)).toBe(true);
  // The text has six characters and the `DataView` six bytes, but neither is a list of numbers.
  expect(
    [null, [1, 0, 0, 1, 0], [1, 0, 0, 1, 0, Number.NaN], "123456", new DataView(new ArrayBuffer(6))].some(isMatrix),
  ).toBe(false);
});
