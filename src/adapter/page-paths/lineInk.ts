import { luminance } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";

/** The edge of a filled body counts as a line of this width in its colour. */
const BODY_WIDTH = 1;
/** In points: lines without a width are drawn as thin as can be seen. */
const HAIRLINE = 0.05;

/** How heavily a line is drawn, by its width in points. */
export function lineInk(width: number, darkness: number): number {
  return Math.max(width, HAIRLINE) * darkness;
}

export function bodyInk(darkness: number): number {
  return BODY_WIDTH * darkness;
}

/** From 0 for white to 1 for black. */
export function darknessOf({ r, g, b }: Pick<Colour, "r" | "g" | "b">): number {
  return 1 - luminance(r, g, b) / 255;
}
