import { hexText } from "../hexText";
import type { Colour, Modifiers } from "./geometry";
import { clamp } from "./numbers";

export const TRANSPARENT: Colour = Object.freeze({ r: 0, g: 0, b: 0, a: 0 });
export const BLACK: Colour = Object.freeze({ r: 0, g: 0, b: 0, a: 1 });
export const WHITE: Colour = Object.freeze({ r: 255, g: 255, b: 255, a: 1 });
export const RED: Colour = Object.freeze({ r: 255, g: 0, b: 0, a: 1 });
export const YELLOW: Colour = Object.freeze({ r: 255, g: 255, b: 0, a: 1 });
export const BLUE: Colour = Object.freeze({ r: 0, g: 0, b: 255, a: 1 });

/** A checked colour: channels rounded and clamped, alpha clamped. */
export function makeColour(r: number, g: number, b: number, a = 1): Colour {
  if (!Number.isFinite(a)) throw new RangeError(`colour alpha must be finite, got ${a}`);
  return { r: channel("r", r), g: channel("g", g), b: channel("b", b), a: clamp(a, 0, 1) };
}

function channel(name: string, value: number): number {
  if (!Number.isFinite(value)) throw new RangeError(`colour ${name} must be finite, got ${value}`);
  return clamp(Math.round(value), 0, 255);
}

export function isTransparent(colour: Colour | null | undefined): boolean {
  return !colour || colour.a === 0;
}

export function withAlpha(colour: Colour, alpha: number): Colour {
  return makeColour(colour.r, colour.g, colour.b, alpha);
}

/** How light a colour is to the eye, on the scale of its channels and not rounded. */
export function luminance(red: number, green: number, blue: number): number {
  return 0.299 * red + 0.587 * green + 0.114 * blue;
}

/** Reads exactly "#rrggbb"; every other text gives null. */
export function parseHexColour(text: string): Colour | null {
  if (!/^#[0-9a-f]{6}$/i.test(text)) return null;
  const value = Number.parseInt(text.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 0xff, b: value & 0xff, a: 1 };
}

export function toHexColour({ r, g, b }: Colour): string {
  return `#${hexText([r, g, b]).toUpperCase()}`;
}

/** Reads a PDF colour array: no components is transparent, 1 is grey, 3 are RGB, 4 are CMYK. */
export function colourFromPdf(components: readonly number[]): Colour {
  const part = (index: number) => clamp(components[index] ?? 0, 0, 1);
  switch (components.length) {
    case 0:
      return TRANSPARENT;
    case 1: {
      const grey = Math.round(255 * part(0));
      return { r: grey, g: grey, b: grey, a: 1 };
    }
    case 3:
      return { r: Math.round(255 * part(0)), g: Math.round(255 * part(1)), b: Math.round(255 * part(2)), a: 1 };
    case 4: {
      const ink = (index: number) => Math.round(255 * (1 - part(index)) * (1 - part(3)));
      return { r: ink(0), g: ink(1), b: ink(2), a: 1 };
    }
    default:
      throw new RangeError(`PDF colour must have 0, 1, 3 or 4 components, got ${components.length}`);
  }
}

/** The RGB components of a PDF colour array; a transparent colour has none. */
export function colourToPdf(colour: Colour): number[] {
  return colour.a === 0 ? [] : [colour.r / 255, colour.g / 255, colour.b / 255];
}

export function cssColour({ r, g, b, a }: Colour): string {
  return a === 1 ? `rgb(${r} ${g} ${b})` : `rgb(${r} ${g} ${b} / ${a})`;
}

export function isCommandModifier(modifiers: Pick<Modifiers, "ctrl" | "meta">): boolean {
  return modifiers.ctrl || modifiers.meta;
}
