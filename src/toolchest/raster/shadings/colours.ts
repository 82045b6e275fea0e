import { colourFromPdf } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";

/** The colour of what a function or a vertex gives: grey, CMYK, or else RGB whose missing parts are 0. */
export function shadedColour(components: readonly number[]): Colour {
  const sound = components.map((component) => (Number.isFinite(component) ? component : 0));
  if (sound.length === 1 || sound.length === 4) return colourFromPdf(sound);
  const [red = 0, green = 0, blue = 0] = sound;
  return colourFromPdf([red, green, blue]);
}
