import type { Matrix } from "@quorvel/core/geometry/geometry";
import type { CharCode } from "./cmaps";

/** Of a glyph in vertical writing: how far it moves the text down (negative), and where it hangs. */
export interface VerticalMetrics {
  readonly w1: number;
  readonly vx: number;
  readonly vy: number;
}

/** What a font of the file gives for placing and writing text. Lengths are shares of the font size. */
export interface FontInfo {
  readonly subtype: string;
  readonly baseFont: string;
  readonly vertical: boolean;
  /** From the units that the font's glyphs are drawn in. */
  readonly glyphScale: number;
  /** Only for a font whose glyphs are content streams. */
  readonly fontMatrix: Matrix | null;
  /** How large letters are at size 1, for fonts that don't follow the usual measure: their glyphs are content streams. */
  readonly letterSize?: number;
  readonly ascent: number;
  /** Negative below the baseline. */
  readonly descent: number;
  /** One of the 14 standard fonts, without a font program in the file. */
  readonly standard: boolean;
  codes(bytes: Uint8Array): CharCode[];
  width(code: number): number;
  unicode(code: number): string | null;
  /** Only for fonts in vertical writing. */
  verticalMetrics?(code: number): VerticalMetrics;
  /** The bytes that show a text; null when the font can't show all of it. */
  encode(text: string): Uint8Array | null;
}
