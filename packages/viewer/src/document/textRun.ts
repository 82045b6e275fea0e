import type { Matrix } from "@quorvel/core/geometry/geometry";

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

/** Marks the text of this program's own stamps within a page's content. */
export const STAMP_TEXT_TAG = "QuorvelStampText";

export interface TextRunOptions {
  /** Leaves out what this program stamped on the page, as Bates numbers are: it says nothing about the sheet. */
  readonly withoutStamps?: boolean;
  /** Leaves out what lies on layers that the drawing's `optionalContentConfig` hides. */
  readonly onlySeen?: boolean;
  /** Leaves out the advances. Only they may need the drawing list, which takes many times as long as the text. */
  readonly withoutAdvances?: boolean;
}

/** How far a font reaches above and below the baseline, in fractions of its size. */
export interface FontMetrics {
  readonly ascent: number;
  readonly descent: number;
}

/** Null when the figures are missing or can't be those of a font. */
export function fontMetricsOf(ascent: number | undefined, descent: number | undefined): FontMetrics | null {
  if (ascent === undefined || descent === undefined) return null;
  const isPlausible = ascent > 0 && ascent <= 2 && descent >= -1 && descent <= 0 && ascent - descent >= 0.5;
  return isPlausible ? { ascent, descent } : null;
}
