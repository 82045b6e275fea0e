import type { Matrix } from "@quorvel/core/geometry";

/** A stretch of a page's text as the renderer found it. Text space runs along the text. */
export interface TextRun {
  /** Never empty. */
  readonly text: string;
  /** From text space to page space. */
  readonly matrix: Matrix;
  /** Along the text; for a vertical run this is the column's length. */
  readonly width: number;
  readonly height: number;
  /** The renderer's font id, or the empty text. */
  readonly fontName: string;
  readonly direction: "ltr" | "rtl" | "ttb";
  readonly endOfLine: boolean;
  /** Fractions of the font size; horizontal runs only. */
  readonly ascent?: number;
  readonly descent?: number;
  /** One advance per code point in text space; they add up to `width`. */
  readonly advances?: readonly number[];
}
