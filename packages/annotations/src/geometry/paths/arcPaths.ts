/*
 * Works out circular arcs and ellipses as drawable curves, as points and as bounds. Angles are in
 * radians, counted from the x axis towards the y axis, and a negative sweep runs the other way.
 * Arcs given by three points are first resolved to a centre, radius, start angle and sweep, with a
 * straight fallback where there is no such circle.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { normaliseRadians } from "@quorvel/core/geometry/numbers";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { type Arc, arcThroughPoints } from "@quorvel/measure/geometry/arcs";
import { CLOSE_OP, moveTo } from "./path";
import type { PathOp } from "./pathOp";

/** Control-point factor of a quarter ellipse. */
export const BEZIER_CIRCLE = 0.5522847498307936;

const QUARTER_TURN = Math.PI / 2;
/**
 * In radians, so a full circle is cut into 63 chords.
 */
const ARC_STEP = 0.1;

export function pointOnCircle(centre: Point, radius: number, angle: number): Point {
  return { x: centre.x + radius * Math.cos(angle), y: centre.y + radius * Math.sin(angle) };
}

/** Adds the arc as curves of at most a quarter turn; the path must already stand at its start. */
export function appendArc(path: PathOp[], centre: Point, radius: number, startAngle: number, sweep: number): void {
  // The small deduction keeps a rounding error from adding a curve: a half turn that comes out as
  // 2.0000000001 quarters still gives 2. The minimum of 1 avoids dividing by zero for an empty
  // sweep.
  const count = Math.max(1, Math.ceil(Math.abs(sweep) / QUARTER_TURN - 1e-9));
  const piece = sweep / count;
  // Handle length for a radius of 1; a quarter turn gives about 0.5523. It takes the sign of the
  // sweep, so the handles point the right way in both directions.
  const k = (4 / 3) * Math.tan(piece / 4);
  for (let i = 0; i < count; i++) {
    const from = startAngle + i * piece;
    const to = startAngle + (i + 1) * piece;
    path.push({
      op: "C",
      x1: centre.x + radius * (Math.cos(from) - k * Math.sin(from)),
      y1: centre.y + radius * (Math.sin(from) + k * Math.cos(from)),
      x2: centre.x + radius * (Math.cos(to) + k * Math.sin(to)),
      y2: centre.y + radius * (Math.sin(to) - k * Math.cos(to)),
      x: centre.x + radius * Math.cos(to),
      y: centre.y + radius * Math.sin(to),
    });
  }
}

/** `rotation` in radians. */
export function ellipsePath(centre: Point, rx: number, ry: number, rotation: number): PathOp[] {
  const cos = Math.cos(rotation);
  const sin = Math.sin(rotation);
  const place = (x: number, y: number): Point => ({
    x: centre.x + x * cos - y * sin,
    y: centre.y + x * sin + y * cos,
  });
  const curve = (first: Point, second: Point, end: Point): PathOp => ({
    op: "C",
    x1: first.x,
    y1: first.y,
    x2: second.x,
    y2: second.y,
    x: end.x,
    y: end.y,
  });
  const h = rx * BEZIER_CIRCLE;
  const v = ry * BEZIER_CIRCLE;
  return [
    moveTo(place(rx, 0)),
    curve(place(rx, v), place(h, ry), place(0, ry)),
    curve(place(-h, ry), place(-rx, v), place(-rx, 0)),
    curve(place(-rx, -v), place(-h, -ry), place(0, -ry)),
    curve(place(h, -ry), place(rx, -v), place(rx, 0)),
    CLOSE_OP,
  ];
}

/** The arc from the first point through the second to the third; null when they lie on one line. */
export function arcOfThreePoints(points: readonly [Point, Point, Point]): Arc | null {
  return arcThroughPoints(...points);
}

export function arcPoints(points: readonly [Point, Point, Point], step = ARC_STEP): Point[] {
  const arc = arcOfThreePoints(points);
  if (!arc) return [points[0], points[2]];
  const count = Math.max(1, Math.ceil(Math.abs(arc.sweep) / step));
  const along = Array.from({ length: count }, (_, i) =>
    pointOnCircle(arc.centre, arc.radius, arc.startAngle + (arc.sweep * i) / count),
  );
  // Ends on the given point itself and not on a computed one, so that rounding leaves no gap
  // there. A sweep of 1.25 gives 13 steps and 14 points.
  return [...along, points[2]];
}

export function arcBounds(points: readonly [Point, Point, Point]): Rect {
  const arc = arcOfThreePoints(points);
  if (!arc) return rectFromPoints(points);
  // The arc can reach beyond the box of its end points only where the circle is furthest right,
  // up, left or down, so these four angles are kept when the arc passes them.
  const extremes = [0, 1, 2, 3]
    .map((quarter) => quarter * QUARTER_TURN)
    .filter((angle) => {
      // The way from the start to the angle, in the arc's own direction. From 0.5 with a sweep of
      // 2, a quarter turn lies 1.07 on and counts, a half turn lies 2.64 on and doesn't.
      const turned = normaliseRadians(arc.sweep >= 0 ? angle - arc.startAngle : arc.startAngle - angle);
      return turned <= Math.abs(arc.sweep);
    });
  return rectFromPoints([
    points[0],
    points[2],
    ...extremes.map((angle) => pointOnCircle(arc.centre, arc.radius, angle)),
  ]);
}
