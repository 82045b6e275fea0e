/** What is needed to measure and draw text with a font that a PDF file carries. Widths are thousandths of the size. */
export interface DocumentFont {
  /** The font dictionary: content that is written into the file points to this same object. */
  readonly ref: { readonly num: number; readonly gen: number };
  /** The code of the first of `widths`. */
  readonly firstChar: number;
  readonly widths: readonly number[];
  /** The width of a code outside `widths`. */
  readonly missing: number;
  /**
   * The code that draws each character. A simple font that doesn't tell has none: its characters are drawn with the
   * one-byte codes of the same number.
   */
  readonly codes?: ReadonlyMap<number, number>;
  /** By code, wherever there are `codes`. */
  readonly codeWidths?: ReadonlyMap<number, number>;
  /** How many bytes a code takes. A code above 65535 is a `surrogatePairCode` and takes four. */
  readonly codeBytes?: 1 | 2;
  /** A code up to 255 takes one byte, a larger one two. */
  readonly mixedCodes?: true;
  /** How far each code moves down, in vertical writing only. */
  readonly verticalAdvances?: ReadonlyMap<number, number>;
}

/** The width of a character; 0 when the font has no code for it. */
export function fontCharWidth(font: DocumentFont, codePoint: number): number {
  if (!font.codes) return font.widths[codePoint - font.firstChar] ?? font.missing;
  const code = font.codes.get(codePoint);
  return code === undefined ? 0 : (font.codeWidths?.get(code) ?? 0);
}

/** The code of a character above U+FFFF in UTF-16 encodings: its two units, the high one first. */
export function surrogatePairCode(codePoint: number): number {
  const units = String.fromCodePoint(codePoint);
  return units.charCodeAt(0) * 0x10000 + units.charCodeAt(1);
}
