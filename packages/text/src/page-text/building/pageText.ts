import type { Quad } from "@quorvel/core/geometry/geometry";

/** A page's text in reading order, with the place of every character. Plain data, never changed after it was built. */
export interface PageText {
  readonly page: number;
  /** Positions in it count UTF-16 units, here and everywhere. */
  readonly text: string;
  /** Eight numbers per unit: start-bottom, end-bottom, end-top and start-top of its box in page space. */
  readonly quads: Float64Array;
  /** Where each unit came from: its index in all runs' texts joined, `INSERTED_SPACE` or `LINE_BREAK`. */
  readonly glyphs: Int32Array;
  /** In reading order. */
  readonly lines: readonly PageTextLine[];
  /** In text order. */
  readonly words: readonly TextWord[];
  /** Only there when some character runs from right to left: 1 for each such unit. */
  readonly rtlChars?: Uint8Array;
}

export const INSERTED_SPACE = -1;
export const LINE_BREAK = -2;

export interface PageTextLine {
  readonly start: number;
  /** Exclusive, as everywhere. */
  readonly end: number;
  readonly quad: Quad;
  /** Degrees. */
  readonly angle: number;
  readonly rtl?: true;
  /** Set on lines that mix both directions. */
  readonly mixed?: true;
  readonly paragraph: number;
  readonly flow: number;
}

export interface TextWord {
  readonly start: number;
  readonly end: number;
  readonly quad: Quad;
  /** Index into `lines`. */
  readonly line: number;
}

export interface TextRange {
  readonly page: number;
  readonly start: number;
  readonly end: number;
}
