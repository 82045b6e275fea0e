/*
 * Finds where a segment or outline meets another outline, so that paths and areas can be split
 * there. `crossingHeights` runs `cutsAlong` over each edge and turns the cuts into heights.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { crossProduct, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import type { Outline } from "../analysis/spaceOutlines";

const SAME_LINE = 1e-7;
const PARALLEL = 1e-12;

/** Where an outline cuts a segment, as parts of its length between 0 and 1, in no order. */
export function cutsAlong(a: Point, b: Point, outline: Outline): number[] {
  const along = subtractPoints(b, a);
  const length = pointDistance(a, b);
  const cuts: number[] = [];
  // Starting from the last point closes the ring.
  let c = outline[outline.length - 1];
  for (const d of outline) {
    const edge = subtractPoints(d, c);
    const toEdge = subtractPoints(c, a);
    const edgeLength = pointDistance(c, d);
    const cross = crossProduct(along, edge);
    // Compares the sine of the angle, whatever the lengths.
    if (Math.abs(cross) > PARALLEL * length * edgeLength) {
      const onEdge = crossProduct(toEdge, along) / cross;
      if (onEdge >= -PARALLEL && onEdge <= 1 + PARALLEL) cuts.push(crossProduct(toEdge, edge) / cross);
    } else if (edgeLength > 0 && Math.abs(crossProduct(along, toEdge)) <= SAME_LINE * length) {
      // An edge on the same line cuts at both its ends: one from 50 to 100 along a segment of 200
      // gives 0.25 and 0.5.
      for (const { x, y } of [c, d]) cuts.push(((x - a.x) * along.x + (y - a.y) * along.y) / length ** 2);
    }
    c = d;
  }
  // A corner may give the same cut twice.
  return cuts.filter((cut) => cut > 0 && cut < 1);
}

/** The heights at which the edges of two outlines pass each other. */
export function crossingHeights(one: Outline, other: Outline): number[] {
  return one.flatMap((a, index) => {
    const b = one[(index + 1) % one.length];
    return cutsAlong(a, b, other).map((cut) => a.y + cut * (b.y - a.y));
  });
}
