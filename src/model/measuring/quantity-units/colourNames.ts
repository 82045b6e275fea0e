import { parseHexColour } from "@quorvel/core/geometry/colour";

const namedColours = [
  ["Red", 208, 49, 45],
  ["Orange", 224, 118, 27],
  ["Yellow", 201, 154, 6],
  ["Yellow", 255, 205, 69],
  ["Green", 47, 143, 78],
  ["Blue", 15, 103, 224],
  ["Purple", 106, 63, 181],
  ["Magenta", 194, 24, 122],
  ["Pink", 236, 112, 160],
  ["Brown", 121, 85, 61],
  ["Teal", 0, 128, 128],
  ["Navy", 29, 43, 63],
] as const;

/** Channels that lie closer together than this have no colour to speak of. */
const GREY_SPREAD = 24;

/** A plain name for "#rrggbb"; any other text stands for itself. */
export function colourName(text: string): string {
  const colour = parseHexColour(text.startsWith("#") ? text : `#${text}`);
  if (!colour) return text;
  const { r, g, b } = colour;
  const lightest = Math.max(r, g, b);
  if (lightest - Math.min(r, g, b) < GREY_SPREAD) {
    if (lightest < 60) return "Black";
    return lightest > 220 ? "White" : "Grey";
  }
  const distances = namedColours.map(([, red, green, blue]) => (r - red) ** 2 + (g - green) ** 2 + (b - blue) ** 2);
  return namedColours[distances.indexOf(Math.min(...distances))][0];
}
