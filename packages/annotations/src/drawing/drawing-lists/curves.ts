import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { midpoint, pointDistance, rotatePoint } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight } from "@quorvel/core/geometry/rect";
import { appendArc, arcOfThreePoints, ellipsePath } from "../../geometry/paths/arcPaths";
import { CLOSE_OP, lineTo, moveTo, pathFromPoints } from "../../geometry/paths/path";
import type { PathOp } from "../../geometry/paths/pathOp";

/** The radius of a pen stroke that is a single dot, in screen pixels. */
const DOT_RADIUS = 0.5;

/** A quadratic curve, written as the cubic one that paths have. */
function quadraticTo(from: Point, control: Point, end: Point): PathOp {
  const handle = (point: Point) => ({
    x: point.x + (2 / 3) * (control.x - point.x),
    y: point.y + (2 / 3) * (control.y - point.y),
  });
  const [first, second] = [handle(from), handle(end)];
  return { op: "C", x1: first.x, y1: first.y, x2: second.x, y2: second.y, x: end.x, y: end.y };
}

/** A smooth curve along a pen stroke: it runs through the middles between the points. */
export function smoothInkStroke(points: readonly Point[], unitsPerPixel: number): PathOp[] {
  // A tap may have left its point twice, and a canvas shows no line without length.
  const isDot = points.length > 0 && points.every((point) => pointDistance(point, points[0]) === 0);
  if (isDot) return dotPath(points[0], DOT_RADIUS * unitsPerPixel);
  if (points.length <= 2) return pathFromPoints(points, false);
  const path = [moveTo(points[0])];
  let current = points[0];
  const last = points.length - 1;
  for (let i = 1; i < last; i++) {
    const end = i === last - 1 ? points[last] : midpoint(points[i], points[i + 1]);
    path.push(quadraticTo(current, points[i], end));
    current = end;
  }
  return path;
}

/** The line without length fills the hole that Chromium's canvas leaves where the pen is wider than the circle. */
function dotPath(centre: Point, radius: number): PathOp[] {
  return [...ellipsePath(centre, radius, radius, 0), moveTo(centre), lineTo(centre)];
}

/** Points on one line give a straight segment. */
export function arcPath(points: readonly [Point, Point, Point]): PathOp[] {
  const arc = arcOfThreePoints(points);
  if (!arc) return [moveTo(points[0]), lineTo(points[2])];
  const path = [moveTo(points[0])];
  appendArc(path, arc.centre, arc.radius, arc.startAngle, arc.sweep);
  return path;
}

/** The insertion mark: a point upwards between two hollow sides. */
export function caretPath(box: Rect, rotation: number): PathOp[] {
  const centre = rectCentre(box);
  const place = (x: number, y: number) => rotatePoint({ x, y }, degToRad(rotation), centre);
  const top = place(centre.x, box.y2);
  const left = place(box.x1, box.y1);
  const right = place(box.x2, box.y1);
  const control = place(centre.x, box.y2 - 0.75 * rectHeight(box));
  return [moveTo(top), quadraticTo(top, control, left), lineTo(right), quadraticTo(right, control, top), CLOSE_OP];
}
