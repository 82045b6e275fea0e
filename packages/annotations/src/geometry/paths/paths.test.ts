/*
 * Checks the path builders by properties that can be worked out by hand: counts of curves and
 * moves, extents, and a few exact paths. Most clouds go round one square of side 100, so the
 * expected numbers follow from its sides. Curves are flattened where points on the outline itself
 * are wanted, and degenerate or huge input is tried beside the ordinary cases.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { describe, expect, test } from "vitest";
import { arcBounds, arcOfThreePoints, arcPoints } from "./arcPaths";
import { bulgedPolylinePath, bulgesAfterTransform, bulgeThroughPoints } from "./bulges";
import { cloudPath, ellipseCloudPath } from "./clouds";
import { dashPath } from "./dashes";
import { hatchLines } from "./hatchLines";
import { lineEndingPath, normaliseLineEnding } from "./lineEndings";
import { flattenPath, pathBounds } from "./path";
import type { PathOp } from "./pathOp";

const at = (x: number, y: number): Point => ({ x, y });
/**
 * Runs counter-clockwise with y pointing up; the clockwise case reverses a copy, so the shared
 * list keeps its order.
 */
const SQUARE = [at(0, 0), at(100, 0), at(100, 100), at(0, 100)];
const curves = (path: readonly PathOp[]) => path.filter((step) => step.op === "C").length;
const moves = (path: readonly PathOp[]) => path.filter((step) => step.op === "M").length;

describe("clouds", () => {
  test.each([
    ["counter-clockwise", SQUARE],
    ["clockwise", [...SQUARE].reverse()],
  ])("bulge outwards on a %s ring, corners included", (_, ring) => {
    const path = cloudPath(ring, 2, { closed: true });
    // Four sides with six half circles of two curves each make 48, and four corners of three
    // curves make 12, together 60.
    const halfCirclesAndCorners = 4 * 6 * 2 + 4 * 3;
    expect(curves(path)).toBe(halfCirclesAndCorners);
    // Six bumps and half a step at either end divide a side into sevenths. The step is about 14.3,
    // so the outline reaches some 7.1 beyond the square.
    const step = 100 / 7;
    const { x1, x2 } = rectFromPoints(flattenPath(path).flat());
    expect(x1).toBeCloseTo(-step / 2, 0);
    expect(x2).toBeCloseTo(100 + step / 2, 0);
  });

  test("are empty where there is nothing to go round", () => {
    // Two equal points enclose nothing, and a single coordinate that isn't a number empties the
    // whole cloud.
    expect(cloudPath([at(1, 1), at(1, 1)], 2, { closed: true })).toEqual([]);
    expect(cloudPath([at(0, 0), at(Number.NaN, 1), at(5, 5)], 2, { closed: true })).toEqual([]);
  });

  test("never take more than some 4000 arcs", () => {
    const scaled = (factor: number) => SQUARE.map(({ x, y }) => at(x * factor, y * factor));
    // Sides of 60,000 would take far more arcs than allowed. The limits count curves, not arcs:
    // 8100 leaves some room above two for each of 4000 arcs.
    const huge = scaled(600);
    expect(curves(cloudPath(huge, 2, { closed: true }))).toBeLessThan(8100);
    expect(curves(cloudPath(huge, 2, { closed: true, randomSeed: "a" }))).toBeLessThan(16100);
    expect(curves(cloudPath(scaled(1e5), 2, { closed: true }))).toBe(0); // far beyond any sheet
  });

  test("look the same on each drawing of the same markup", () => {
    const draw = (randomSeed: string) => cloudPath(SQUARE, 2, { closed: true, randomSeed });
    // Equal seeds must give equal paths, or a markup would change its look whenever it is drawn
    // again.
    expect(draw("a")).toEqual(draw("a"));
    expect(draw("a")).not.toEqual(draw("b"));
  });

  test("go round a turned ellipse", () => {
    // The box is 200 wide and 50 high with its centre at (100, 25). Turned by 90 degrees, the
    // ellipse spans 75 to 125 in x and -75 to 125 in y; the bumps go a little beyond.
    const bounds = pathBounds(ellipseCloudPath({ x1: 0, y1: 0, x2: 200, y2: 50 }, 90, 1));
    expect(bounds?.y2).toBeGreaterThan(125);
    expect(bounds?.x2).toBeLessThan(140);
  });
});

describe("dashes", () => {
  const cloud = cloudPath(SQUARE, 8, { closed: true });

  test("part each bump into an odd number of dashes", () => {
    const dashed = dashPath(cloud, [3]);
    // A single entry serves as both dash and gap.
    expect(dashed).toEqual(dashPath(cloud, [3, 3]));
    expect(moves(dashed)).toBeGreaterThan(5);
    for (const [start] of flattenPath(dashed)) expect(Number.isFinite(start.x)).toBe(true);
  });

  // Without a visible dash nothing is drawn, while a negative entry or an empty list leaves the
  // path as it was.
  test.each([
    [[0, 2], []],
    [[3, -1], cloud],
    [[], cloud],
  ])("of %j", (dashes, path) => expect(dashPath(cloud, dashes)).toEqual(path));
});

test("widens a hatch that would take too many lines", () => {
  const box = { x1: 0, y1: 0, x2: 1000, y2: 1000 };
  expect(moves(hatchLines(box, "diagonal", 0.01, 45))).toBeGreaterThan(1990);
  // Each of the two families has room for 1000 spacings, thus at most 1001 lines, as both ends of
  // the span can hold one.
  expect(moves(hatchLines(box, "cross", 0.01, 45))).toBeLessThanOrEqual(2002);
  // Lines at both edges of the box are kept: the offsets 0, 5 and 10 all count as inside.
  expect(hatchLines({ x1: 0, y1: 0, x2: 10, y2: 10 }, "diagonal", 5, 0)).toEqual([
    { op: "M", x: 0, y: 0 },
    { op: "L", x: 10, y: 0 },
    { op: "M", x: 0, y: 5 },
    { op: "L", x: 10, y: 5 },
    { op: "M", x: 0, y: 10 },
    { op: "L", x: 10, y: 10 },
  ]);
});

test("line endings point along the line", () => {
  expect(normaliseLineEnding(" openarrow ")).toBe("OpenArrow");
  expect(normaliseLineEnding("Star")).toBe("None");
  // A direction of no length can't orient a shape, so even a real ending comes out empty.
  expect(lineEndingPath("OpenArrow", at(0, 0), at(0, 0), 1)).toEqual({ path: [], filled: false });
  const circle = lineEndingPath("Circle", at(0, 0), at(1, 0), 2);
  expect(lineEndingPath("Circle", at(0, 0), at(0, -1), 2)).toEqual(circle);
  const head = pathBounds(lineEndingPath("ClosedArrow", at(10, 0), at(1, 0), 1).path);
  // The tip is at x = 10 and the head reaches back by 10 times the cosine of the arrow's angle;
  // the sine gives its half height.
  expect(head?.x1).toBeCloseTo(10 - 8.5753, 4);
  expect(head?.y2).toBeCloseTo(5.1444, 4);
});

describe("arcs", () => {
  test("a bulge of 1 is a half circle on the right", () => {
    // The chord is 2 long, so the half circle has radius 1 and dips to y = -1, on the right when
    // going towards positive x.
    const bounds = rectFromPoints(flattenPath(bulgedPolylinePath([at(0, 0), at(2, 0)], [1])).flat());
    expect(bounds.y1).toBeCloseTo(-1, 6);
    expect(bounds.y2).toBeCloseTo(0, 6);
  });

  test("bulges survive a mirror, which turns them over", () => {
    const points = [at(0, 0), at(10, 0), at(10, 10)];
    // Mirroring swaps left and right, so each bulge keeps its size and changes its sign.
    const [first, second] = bulgesAfterTransform(points, [0.5, -2], false, ({ x, y }) => at(-x, y));
    expect(first).toBeCloseTo(-0.5, 9);
    expect(second).toBeCloseTo(2, 9);
    // Three points on a straight line have no arc between them, which is a bulge of 0.
    expect(bulgeThroughPoints(at(0, 0), at(5, 0), at(10, 0))).toBe(0);
  });

  test("pass through their middle point", () => {
    const points = [at(1, 0), at(0, -1), at(0, 1)] as const;
    const arc = arcOfThreePoints(points);
    // From (1, 0) by way of (0, -1) to (0, 1) is three quarters of a clockwise turn, hence the
    // negative sweep. It passes (-1, 0), so the bounds reach further left than the given points.
    expect(arc?.sweep).toBeCloseTo(-1.5 * Math.PI, 9);
    expect(arcBounds(points).x1).toBeCloseTo(-1, 9);
    for (const point of arcPoints(points)) expect(pointDistance(point, at(0, 0))).toBeCloseTo(1, 9);
    // Points in a line have no circle through them; just the two ends remain.
    expect(arcPoints([at(0, 0), at(1, 1), at(2, 2)])).toEqual([at(0, 0), at(2, 2)]);
  });
});

test("flattens each subpath to a list of points", () => {
  const path: PathOp[] = [
    { op: "M", x: 0, y: 0 },
    { op: "C", x1: 0, y1: 1, x2: 1, y2: 1, x: 1, y: 0 },
    { op: "L", x: 0, y: 0 },
    { op: "Z" },
    { op: "L", x: 5, y: 5 },
  ];
  const [ring, tail] = flattenPath(path);
  // The start, eight points of the curve and the line's end make ten. The line already returns to
  // the start, so closing adds no further point.
  expect(ring).toHaveLength(10);
  // The line after the close begins a new list at the ring's start.
  expect(tail).toEqual([at(0, 0), at(5, 5)]);
});
