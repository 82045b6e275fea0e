import type { FontInfo, VerticalMetrics } from "@quorvel/editing/content/fonts/font-metrics";
import { isFontEmbedded } from "@quorvel/editing/pages/content/fonts";
import { nameEntry } from "@quorvel/editing/pages/frame";
import type { FontFile } from "@quorvel/fonts/programs/glyph-programs";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { CjkFaces } from "../cjk/cjkFaces";
import { refuseVector } from "../limits";
import { vectorCompositeFont } from "./compositeFont";
import { drawnFont } from "./drawnFont";
import { vectorSimpleFont } from "./simpleFont";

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

/** Refuses, with a reason, fonts that can't be drawn as the page has them. */
export function vectorFont(document: PDFDocument, font: PDFDict, info: FontInfo, faces: VectorFaces): VectorFont {
  const subtype = nameEntry(font, "Subtype");
  if (subtype === "Type0") return vectorCompositeFont(document, font, faces);
  if (subtype === "Type3") return drawnFont(font, info);
  if (!["TrueType", "Type1", "MMType1"].includes(subtype ?? "")) refuseVector(`a ${subtype ?? "unknown"} font`);
  return vectorSimpleFont(font, info, isFontEmbedded(font) ? null : faces);
}
