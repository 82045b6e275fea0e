import type { VerticalMetrics } from "@quorvel/editing/pages/content/font-metrics/fontInfo";
import type { FontFile } from "@quorvel/fonts/programs/glyph-programs/fontFiles";
import type { CjkFaces } from "../cjk/cjkFaces";

/** A glyph of a shown string. Lengths are thousandths of the font size. */
export interface ShownGlyph {
  /** 0 draws nothing. */
  readonly id: number;
  readonly width: number;
  /** Whether word spacing widens it. */
  readonly isSpace: boolean;
  /** Only in vertical writing. */
  readonly vertical?: VerticalMetrics;
  /** How much narrower than itself it is drawn, where another font's letters are wider than their places. */
  readonly stretch?: number;
}

/** A font whose text is drawn as outlines. */
export interface VectorFont {
  readonly isVertical: boolean;
  glyphs(bytes: Uint8Array): readonly ShownGlyph[];
  /** PDF path operators in thousandths of the font size. */
  outline(id: number): string;
}

export interface VectorFaceStyle {
  readonly family: "sans" | "serif" | "mono";
  readonly bold: boolean;
  readonly italic: boolean;
}

/** The faces of fonts that aren't in the file. */
export interface VectorFaces {
  /** Null when it could not be loaded. */
  standIn(style: VectorFaceStyle): FontFile | null;
  readonly cjk: CjkFaces;
}
