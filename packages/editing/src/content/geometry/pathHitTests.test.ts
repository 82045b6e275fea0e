/*
 * Checks distances from points to paths, contact between paths and boxes, and the search for
 * copies of a pattern's path. The paths come from one helper that derives their boxes from rings
 * and line width, as the functions reject by box before they measure.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectFromCoords, rectFromPoints } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import type { PathObject } from "../objects/page-objects/pageObject";
import { pathDistance, pathTouchesRect, tileCopyAt } from "./pathHitTests";

const square = (from: number, to: number): Point[] => [
  { x: from, y: from },
  { x: to, y: from },
  { x: to, y: to },
  { x: from, y: to },
];

/**
 * Builds a path that is stroked with a half width of 1 unless told otherwise; without a stroke the
 * half width is 0. Rings of more than two points are closed, and `changes` come last so that they
 * win over derived values.
 */
function path(rings: readonly Point[][], changes: Partial<PathObject> = {}): PathObject {
  const { stroked = true, halfWidth = stroked ? 1 : 0 } = changes;
  return {
    kind: "path",
    id: "p1",
    page: 0,
    paint: "S",
    stroked,
    filled: false,
    evenOdd: false,
    rings: rings.map((points) => ({ points, closed: points.length > 2 })),
    halfWidth,
    bounds: inflateRect(rectFromPoints(rings.flat()), halfWidth),
    inForm: false,
    clips: false,
    source: "page",
    ...changes,
  };
}

const FILL = { stroked: false, filled: true };
/**
 * Both rings run the same way round, so the middle has a winding of 2, which is filled, but two
 * crossings, which the even-odd rule leaves empty.
 */
const FRAME = [square(0, 100), square(30, 70)];
const LINE: Point[][] = [
  [
    { x: 0, y: 0 },
    { x: 100, y: 100 },
  ],
];

// Half the line width comes off each distance: 3 - 1 = 2 beside the line and 20 - 1 = 19 in the
// ring. The tolerance of 5 applies to the box alone, which is why 19 is still returned, while y -7
// lies beyond -1 - 5 = -6 and gives infinity.
test.each([
  ["beside a line", path([square(0, 100)]), { x: 50, y: -3 }, 2],
  ["in an empty ring", path([square(0, 100)]), { x: 50, y: 20 }, 19],
  ["in an area", path([square(0, 100)], FILL), { x: 50, y: 50 }, 0],
  ["in the hole of an area", path(FRAME, { ...FILL, evenOdd: true }), { x: 50, y: 50 }, 20],
  ["in an area that is filled twice", path(FRAME, FILL), { x: 50, y: 50 }, 0],
  ["beside a dot", path([[{ x: 5, y: 5 }]]), { x: 5, y: 8 }, 2],
  ["far away", path([square(0, 100)]), { x: 50, y: -7 }, Number.POSITIVE_INFINITY],
])("measures a point %s", (_, drawn, point, distance) => expect(pathDistance(drawn, point, 5)).toBe(distance));

// In the third case the line y = x misses the corner at (50, 48.5), but meets the box once it has
// grown by 1 to (49, 49.5).
test.each([
  ["a line through it", path(LINE), rectFromCoords(40, 40, 60, 60), true],
  ["a line that passes it", path(LINE), rectFromCoords(60, 20, 80, 40), false],
  ["a line whose width reaches it", path(LINE), rectFromCoords(50, 40, 60, 48.5), true],
  ["an area around it", path([square(0, 100)], FILL), rectFromCoords(40, 40, 60, 60), true],
  ["a ring around it", path([square(0, 100)]), rectFromCoords(40, 40, 60, 60), false],
])("a box is touched by %s", (_, drawn, box, touches) => expect(pathTouchesRect(drawn, box)).toBe(touches));

test("of a pattern's path the copy under the point is found", () => {
  const tile = { matrix: [2, 0, 0, 2, 5, 5], x0: 0, y0: 0, xstep: 10, ystep: 10 } as const;
  const dot = (changes: object = {}) => path([square(6, 8)], { ...FILL, tile: { ...tile, ...changes } });
  // The point goes back to (21, 31) in the pattern, hence column 2 and row 3. That copy is moved
  // by 20 * 2 = 40 and 30 * 2 = 60 on the page, so 6 to 8 becomes 46 to 48 and 66 to 68.
  expect(tileCopyAt(dot(), { x: 47, y: 67 }, 0)).toMatchObject({
    id: "p1",
    bounds: { x1: 46, y1: 66, x2: 48, y2: 68 },
  });
  // The nearest copy in this row ends at x 48, which is 7 away.
  expect(tileCopyAt(dot(), { x: 55, y: 67 }, 2)).toBeNull();
  expect(tileCopyAt(dot({ xstep: 0 }), { x: 7, y: 7 }, 0)).toBeNull();
  // The column would be about 2.5 million, beyond the limit of a million.
  expect(tileCopyAt(dot(), { x: 5e7, y: 7 }, 0)).toBeNull();
  expect(tileCopyAt(dot({ areas: [rectFromCoords(0, 0, 20, 20)] }), { x: 47, y: 67 }, 0)).toBeNull();
  // False even though the box covers the path itself, because patterns aren't judged here.
  expect(pathTouchesRect(dot(), rectFromCoords(0, 0, 50, 50))).toBe(false);
});
