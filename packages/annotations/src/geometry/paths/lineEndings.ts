/*
 * Builds the shapes at the ends of a line, sized by its stroke width and turned to its direction.
 * Text is first matched to a known ending; the shape is then laid out in a frame with its origin
 * at the tip and placed in page space, except for the circle, which needs no turning. The bounds
 * come from that same path, so both agree.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { perpendicular, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import { appendArc } from "./arcPaths";
import { CLOSE_OP, moveTo, pathBounds, pathFromPoints } from "./path";
import { LINE_ENDINGS, type LineEnding, type LineEndingShape } from "./pathOp";

/** Half the opening of an arrow head, in radians. */
export const ARROW_ANGLE = 0.172 * Math.PI;
const SLASH_ANGLE = Math.PI / 3;

const NO_SHAPE: LineEndingShape = Object.freeze({ path: [], filled: false });

export function normaliseLineEnding(text: string | null | undefined): LineEnding {
  // Case and outer spaces don't matter. Missing or unknown text matches nothing and ends as
  // "None".
  const wanted = text?.trim().toLowerCase();
  return LINE_ENDINGS.find((ending) => ending.toLowerCase() === wanted) ?? "None";
}

/** The shape at `tip`; `direction` points from the line into the tip. */
export function lineEndingPath(ending: LineEnding, tip: Point, direction: Point, strokeWidth: number): LineEndingShape {
  const along = unitVector(direction);
  if (ending === "None" || (along.x === 0 && along.y === 0)) return NO_SHAPE;
  // A width that is zero, negative or not finite counts as 1, so the shape keeps a size.
  const w = strokeWidth > 0 && Number.isFinite(strokeWidth) ? strokeWidth : 1;
  const left = perpendicular(along);
  /** Points given in the tip's frame: along the direction, then to its left. */
  const shape = (filled: boolean, ...points: readonly (readonly [number, number])[]): LineEndingShape => {
    const placed = points.map(([x, y]) => ({
      x: tip.x + along.x * x + left.x * y,
      y: tip.y + along.y * x + left.y * y,
    }));
    // A filled shape is also closed; the others stay open lines.
    return { path: pathFromPoints(placed, filled), filled };
  };
  // Each side of the arrow head is 10 widths long. At width 1 it reaches back about 8.58 and
  // spreads about 5.14 to either side.
  const reach = 10 * w * Math.cos(ARROW_ANGLE);
  const spread = 10 * w * Math.sin(ARROW_ANGLE);
  switch (ending) {
    case "OpenArrow":
    case "ClosedArrow":
      return shape(ending === "ClosedArrow", [-reach, spread], [0, 0], [-reach, -spread]);
    case "ROpenArrow":
    case "RClosedArrow":
      // The same head mirrored at the tip, with its sides running on beyond the end of the line.
      return shape(ending === "RClosedArrow", [reach, spread], [0, 0], [reach, -spread]);
    case "Butt":
      return shape(false, [0, 3 * w], [0, -3 * w]);
    case "Square":
      return shape(true, [-2 * w, -2 * w], [2 * w, -2 * w], [2 * w, 2 * w], [-2 * w, 2 * w]);
    case "Diamond": {
      // This half diagonal gives sides of 4 widths, so the diamond is the square above turned by
      // 45 degrees.
      const e = 2 * w * Math.SQRT2;
      return shape(true, [e, 0], [0, e], [-e, 0], [0, -e]);
    }
    case "Circle": {
      const path = [moveTo({ x: tip.x + 3 * w, y: tip.y })];
      appendArc(path, tip, 3 * w, 0, 2 * Math.PI);
      return { path: [...path, CLOSE_OP], filled: true };
    }
    case "Slash": {
      // Both ends lie 4.5 widths from the tip, at 60 degrees to the line.
      const x = 4.5 * w * Math.cos(SLASH_ANGLE);
      const y = 4.5 * w * Math.sin(SLASH_ANGLE);
      return shape(false, [x, y], [-x, -y]);
    }
  }
}

/** Null for "None". */
export function lineEndingBounds(ending: LineEnding, tip: Point, other: Point, strokeWidth: number): Rect | null {
  // The bounds leave out the stroke's own thickness. They are also null where both points
  // coincide, as there is no direction then.
  return pathBounds(lineEndingPath(ending, tip, subtractPoints(tip, other), strokeWidth).path);
}
