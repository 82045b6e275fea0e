/*
 * Works out the box and rotation of a caret beside marked text, from the last quad alone: a square
 * half as high as the text, at its end or, for "rtl", at its start.
 */
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { radToDeg } from "@quorvel/core/geometry/numbers";
import { nearestQuarter } from "@quorvel/core/geometry/page";
import { addPoints, scalePoint, subtractPoints } from "@quorvel/core/geometry/point";

export interface CaretPlacement {
  readonly box: Rect;
  readonly rotation: number;
}

/** Where a caret marks the end of a stretch of text; null without text of any height. */
export function caretPlacement(quads: readonly Quad[], direction?: string | null): CaretPlacement | null {
  const quad = quads.at(-1);
  if (!quad) return null;
  const [start, end, endTop, startTop] = quad;
  const [corner, top] = direction === "rtl" ? [start, startTop] : [end, endTop];
  const upwards = subtractPoints(top, corner);
  const height = Math.hypot(upwards.x, upwards.y);
  // Written as a negation so that NaN is turned away along with zero.
  if (!(height > 0)) return null;
  // A quarter up, the square stands on the bottom edge: for y 145 to 155 its centre is 147.5 and
  // it spans 145 to 150.
  const centre = addPoints(corner, scalePoint(upwards, 1 / 4));
  return { box: rectAbout(centre, height / 2, height / 2), rotation: quarterTurn(subtractPoints(end, start)) };
}

function quarterTurn({ x, y }: Point): number {
  return nearestQuarter(radToDeg(Math.atan2(y, x)));
}
