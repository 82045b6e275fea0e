import { describe, expect, test } from "vitest";
import * as geometry from "./index";
import type { PageRotation, Point } from "./types";

const at = (x: number, y: number): Point => ({ x, y });
const SQUARE = [at(0, 0), at(10, 0), at(10, 10), at(0, 10)];

describe("angles", () => {
  test.each([
    [-360, 0],
    [720, 0],
    [-0, 0],
    [-90, 270],
    [-1e-20, 0],
  ])("folds %s to %s", (degrees, folded) => expect(geometry.normaliseDegrees(degrees)).toBe(folded));

  test("pulls only near angles onto a step", () => {
    expect(geometry.snapDegrees(359.8)).toBe(0);
    expect(geometry.snapDegrees(44.6)).toBe(44.6);
    expect(() => geometry.snapDegrees(1, 0)).toThrow("stepDegrees must be positive, got 0");
  });

  test("turns an exact half down and keeps the length", () => {
    const end = at(100 * Math.cos(Math.PI / 8), 100 * Math.sin(Math.PI / 8));
    const snapped = geometry.snapPointToAngle(at(0, 0), end);
    expect(geometry.pointsEqual(snapped, at(100, 0))).toBe(true);
  });

  test("refuses page rotations off the quarter turns, naming the value", () => {
    expect(geometry.normaliseRotation()).toBe(0);
    expect(geometry.addRotations(270, 180)).toBe(90);
    expect(() => geometry.normaliseRotation(45)).toThrow("rotation must be a multiple of 90, got 45");
    expect(() => geometry.normaliseRotation(Number.POSITIVE_INFINITY)).toThrow("got Infinity");
  });
});

test("applies matrices left to right, and undoes them", () => {
  const move = geometry.translationMatrix(5, 0);
  const turn = geometry.rotationAboutPoint(Math.PI / 2, at(0, 0));
  const both = geometry.composeMatrices(move, turn);
  const moved = geometry.transformPoint(both, at(1, 0));
  expect(geometry.pointsEqual(moved, at(0, 6))).toBe(true);
  expect(geometry.pointsEqual(geometry.transformPoint(geometry.invertMatrix(both), moved), at(1, 0))).toBe(true);
  expect(() => geometry.invertMatrix([1, 2, 2, 4, 0, 0])).toThrow("matrix is not invertible: [1, 2, 2, 4, 0, 0]");
});

test("rectangles meet, shrink and move as drawn", () => {
  const box = geometry.rectFromCoords(10, 10, 0, 0);
  expect(geometry.rectIntersection(box, geometry.rectFromCoords(10, 0, 20, 10))).toEqual({
    x1: 10,
    y1: 0,
    x2: 10,
    y2: 10,
  });
  expect(geometry.rectIntersection(box, geometry.rectFromCoords(11, 0, 20, 10))).toBeNull();
  expect(geometry.inflateRect(box, -6)).toEqual({ x1: 5, y1: 5, x2: 5, y2: 5 });
  expect([0.9, 1.1].map((by) => geometry.rectsEqual(box, geometry.inflateRect(box, by), 1))).toEqual([true, false]);
  const wide = geometry.keepRectInside(geometry.rectFromCoords(-5, 2, 25, 4), box);
  expect(wide).toEqual({ x1: 0, y1: 2, x2: 30, y2: 4 });
});

test("polygons ignore a repeated closing point and own their edges", () => {
  const closed = [...SQUARE, SQUARE[0]];
  expect(geometry.polygonArea(closed)).toBe(100);
  expect(geometry.polygonPerimeter(closed)).toBe(40);
  expect(geometry.polygonCentroid(closed)).toEqual(at(5, 5));
  expect(geometry.polygonCentroid([at(0, 0), at(4, 0)])).toEqual(at(2, 0));
  for (const p of [at(0, 5), at(10, 10), at(5, 5)]) expect(geometry.pointInPolygon(p, SQUARE)).toBe(true);
  expect(geometry.pointInPolygon(at(10.1, 5), SQUARE)).toBe(false);
});

test("segments that touch or overlap intersect", () => {
  expect(geometry.segmentsIntersect(at(0, 0), at(4, 0), at(2, 0), at(6, 0))).toBe(true);
  expect(geometry.segmentsIntersect(at(0, 0), at(4, 0), at(4, 0), at(4, 4))).toBe(true);
  expect(geometry.segmentsIntersect(at(0, 0), at(4, 0), at(5, 0), at(6, 0))).toBe(false);
});

test("finds the circle through three points", () => {
  expect(geometry.circleThroughPoints(at(1, 0), at(0, 1), at(-1, 0))).toEqual({ centre: at(0, 0), radius: 1 });
  expect(geometry.circleThroughPoints(at(0, 0), at(1, 1), at(2, 2))).toBeNull();
  // The middle of a line lies beside it by no more than rounding.
  const [start, end] = [at(592.9, 947.7), at(134.4, 260.1)];
  expect(geometry.circleThroughPoints(start, geometry.midpoint(start, end), end)).toBeNull();
});

test("reads QuadPoints in both orders that files hold", () => {
  const quad = geometry.quadFromRect({ x1: 0, y1: 0, x2: 10, y2: 5 });
  const viewerOrder = [0, 5, 10, 5, 0, 0, 10, 0];
  expect(geometry.quadToQuadPoints(quad)).toEqual(viewerOrder);
  expect(geometry.quadsFromQuadPoints([...viewerOrder, 0, 0, 10, 0, 10, 5, 0, 5])).toEqual([quad, quad]);
  expect(geometry.pointInQuad(quad, at(5, 2))).toBe(true);
  expect(geometry.pointInQuad(quad, at(5, 6))).toBe(false);
});

test.each<[PageRotation, Point]>([
  [0, at(3, 7)],
  [90, at(3 + 200, 7)],
  [180, at(3 + 400, 7 + 200)],
  [270, at(3, 7 + 400)],
])("places the page's top left corner when turned by %s", (rotation, corner) => {
  const page = geometry.makePageGeometry(0, { x1: 10, y1: 20, x2: 210, y2: 120 }, { rotation });
  const view = geometry.makePageView(page, { zoom: 2, offsetX: 3, offsetY: 7 });
  expect(geometry.pageToView(view, at(10, 120))).toEqual(corner);
  expect(geometry.pointsEqual(geometry.viewToPage(view, corner), at(10, 120))).toBe(true);
});

test("colours convert to and from PDF and hexadecimal forms", () => {
  expect(geometry.colourFromPdf([0, 0, 0, 1])).toEqual(geometry.BLACK);
  expect(geometry.colourFromPdf([])).toBe(geometry.TRANSPARENT);
  expect(() => geometry.colourFromPdf([1, 1])).toThrow("PDF colour must have 0, 1, 3 or 4 components, got 2");
  expect(geometry.colourToPdf(geometry.TRANSPARENT)).toEqual([]);
  expect(geometry.toHexColour(geometry.parseHexColour("#ff8800")!)).toBe("#FF8800");
  expect(geometry.parseHexColour("#f80")).toBeNull();
  expect(geometry.cssColour(geometry.withAlpha(geometry.RED, 0.5))).toBe("rgb(255 0 0 / 0.5)");
});

test("knows a matrix", () => {
  expect([[1, 0, 0, 1, 0, 0], new Float32Array(6)].every(geometry.isMatrix)).toBe(true);
  expect(
    [null, [1, 0, 0, 1, 0], [1, 0, 0, 1, 0, Number.NaN], "123456", new DataView(new ArrayBuffer(6))].some(
      geometry.isMatrix,
    ),
  ).toBe(false);
});
