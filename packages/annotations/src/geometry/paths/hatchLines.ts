/*
 * Fills a box with parallel lines, in one family or in two at right angles. The box's corners are
 * projected on the normal of the lines to find which offsets can meet it, and each line at such an
 * offset is clipped to the box. Offsets are multiples of the spacing counted from the origin
 * rather than from the box, so boxes with equal spacing and angle have matching lines.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { dotProduct, perpendicular } from "@quorvel/core/geometry/point";
import { rectCorners } from "@quorvel/core/geometry/rect";
import { lineTo, moveTo } from "./path";
import type { PathOp } from "./pathOp";

const MAX_LINES = 2000;

/** Lines that fill the box, as pairs of a move and a line. A finer spacing than some 2000 lines is widened. */
export function hatchLines(box: Rect, pattern: "diagonal" | "cross", spacing: number, angle: number): PathOp[] {
  // A line's direction repeats after 180 degrees, so 135 is crossed by 45.
  const angles = pattern === "cross" ? [angle, (angle + 90) % 180] : [angle];
  return angles.flatMap((family) => lineFamily(box, spacing, family, angles.length));
}

function lineFamily(box: Rect, wantedSpacing: number, angle: number, families: number): PathOp[] {
  const direction = { x: withoutDust(Math.cos(degToRad(angle))), y: withoutDust(Math.sin(degToRad(angle))) };
  const normal = perpendicular(direction);
  const offsets = rectCorners(box).map((corner) => dotProduct(corner, normal));
  const low = Math.min(...offsets);
  const high = Math.max(...offsets);
  // Two families share the limit. A box of 1000 by 1000 at 45 degrees spans about 1414, so the
  // spacing is at least 0.707, or 1.414 when crossed.
  const spacing = Math.max(wantedSpacing, ((high - low) * families) / MAX_LINES);
  if (!(spacing > 0 && Number.isFinite(spacing))) return [];
  const first = Math.floor(low / spacing);
  const count = Math.min(MAX_LINES, Math.floor(high / spacing) - first);
  const path: PathOp[] = [];
  for (let i = 0; i <= count; i++) {
    const offset = (first + i) * spacing;
    // Rounding down can put the first multiple before the box.
    if (offset < low || offset > high) continue;
    const line = clipLine({ x: normal.x * offset, y: normal.y * offset }, direction, box);
    if (line) path.push(moveTo(line[0]), lineTo(line[1]));
  }
  return path;
}

/** Keeps lines along an axis exactly along it. */
function withoutDust(component: number): number {
  // The cosine of 90 degrees comes out near 6e-17; clipLine needs an exact 0 to take such a line
  // as parallel to a side.
  return Math.abs(component) < 1e-12 ? 0 : component;
}

/**
 * Narrows the line's parameter range by the box's extent in x, then in y; what is left lies inside
 * both.
 */
function clipLine(base: Point, direction: Point, box: Rect): [Point, Point] | null {
  let from = Number.NEGATIVE_INFINITY;
  let to = Number.POSITIVE_INFINITY;
  const slabs = [
    [base.x, direction.x, box.x1, box.x2],
    [base.y, direction.y, box.y1, box.y2],
  ];
  for (const [start, step, min, max] of slabs) {
    if (step === 0) {
      if (start < min || start > max) return null;
      continue;
    }
    const a = (min - start) / step;
    const b = (max - start) / step;
    // With a negative step the larger bound is reached first, hence the sorting of the two.
    from = Math.max(from, Math.min(a, b));
    to = Math.min(to, Math.max(a, b));
  }
  // A line that merely touches a corner has no length and is dropped.
  if (!(to > from)) return null;
  const at = (t: number) => ({ x: base.x + direction.x * t, y: base.y + direction.y * t });
  return [at(from), at(to)];
}
