import { clamp } from "@quorvel/core/geometry/numbers";

/** Colours are "#rrggbb". */

type Channels = readonly [red: number, green: number, blue: number];

export function hexToRgb(colour: string): Channels {
  const value = Number.parseInt(colour.slice(1), 16);
  return [value >> 16, (value >> 8) & 0xff, value & 0xff];
}

/** Fractions are rounded; what lies outside 0 to 255 is the nearest end. */
export function rgbToHex(red: number, green: number, blue: number): string {
  const digits = [red, green, blue].map((channel) =>
    Math.round(clamp(channel, 0, 255))
      .toString(16)
      .padStart(2, "0"),
  );
  return `#${digits.join("")}`;
}

/** Goes the fraction `t` of the way from one colour to another. */
export function mixColours(from: string, to: string, t: number): string {
  const end = hexToRgb(to);
  const [red, green, blue] = hexToRgb(from).map((channel, at) => channel + (end[at]! - channel) * t);
  return rgbToHex(red!, green!, blue!);
}

/** As the accessibility guidelines of the web (WCAG 2) define it. */
function relativeLuminance(colour: string): number {
  const [red, green, blue] = hexToRgb(colour).map((channel) => {
    const share = channel / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

/** From 1, no difference, to 21, black on white. */
export function contrastRatio(one: string, other: string): number {
  const [darker, lighter] = [relativeLuminance(one), relativeLuminance(other)].sort((a, b) => a - b);
  return (lighter! + 0.05) / (darker! + 0.05);
}

/** Cut, not rounded: a ratio that fails never reads as one that passes. */
export function contrastText(ratio: number): string {
  return `${Math.floor(ratio * 10) / 10}:1`;
}

interface Contrast {
  readonly against: string;
  readonly need: number;
}

/** The colour as near to the ground as readability allows, fading from the fraction `start` on. */
export function fadeUntilContrast(colour: string, ground: string, start: number, { against, need }: Contrast): string {
  // Steps are counted in hundredths: summed fractions would drift.
  for (let hundredths = Math.round(start * 100); hundredths > 0; hundredths -= 2) {
    const faded = mixColours(colour, ground, hundredths / 100);
    if (contrastRatio(faded, against) >= need) return faded;
  }
  return colour;
}

/** The first colour on the way from start to end that is readable. */
export function blendUntilContrast(start: string, end: string, { against, need }: Contrast): string {
  for (let step = 0; step <= 20; step++) {
    const blended = mixColours(start, end, step / 20);
    if (contrastRatio(blended, against) >= need) return blended;
  }
  return end;
}
