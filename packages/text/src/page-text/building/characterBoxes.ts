/*
 * Reads boxes back out of the flat `quads` array, either one character's own or one drawn around a
 * range of them.
 */
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { addPoints, perpendicular, scalePoint } from "@quorvel/core/geometry/point";
import type { PageText } from "./pageText";

type Boxes = Pick<PageText, "quads">;

/** The box of the character at `index`. */
export function characterQuad({ quads }: Boxes, index: number): Quad {
  // Corner 3 of character 2, for example, lies at 2 * 8 + 3 * 2 = 22 and 23.
  const corner = (number: number): Point => ({
    x: quads[index * 8 + number * 2],
    y: quads[index * 8 + number * 2 + 1],
  });
  return [corner(0), corner(1), corner(2), corner(3)];
}

/** The smallest box along `dir` that holds the characters from `start` to before `end`. */
export function boxAlong({ quads }: Boxes, start: number, end: number, dir: Point): Quad {
  const up = perpendicular(dir);
  // An empty range leaves these infinite, so callers need `start` below `end`.
  let left = Number.POSITIVE_INFINITY;
  let right = Number.NEGATIVE_INFINITY;
  let bottom = Number.POSITIVE_INFINITY;
  let top = Number.NEGATIVE_INFINITY;
  for (let place = start * 8; place < end * 8; place += 2) {
    const along = quads[place] * dir.x + quads[place + 1] * dir.y;
    const across = quads[place] * up.x + quads[place + 1] * up.y;
    left = Math.min(left, along);
    right = Math.max(right, along);
    bottom = Math.min(bottom, across);
    top = Math.max(top, across);
  }
  // Turns the two distances back into page space, which gives the right point only if `dir` has
  // length one.
  const pointAt = (along: number, across: number) => addPoints(scalePoint(dir, along), scalePoint(up, across));
  return [pointAt(left, bottom), pointAt(right, bottom), pointAt(right, top), pointAt(left, top)];
}
