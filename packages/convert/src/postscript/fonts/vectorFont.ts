import type { FontInfo } from "@quorvel/editing/content/fonts/font-metrics";
import { isFontEmbedded } from "@quorvel/editing/pages/content/fonts";
import { nameEntry } from "@quorvel/editing/pages/frame";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { refuseVector } from "../limits";
import { vectorCompositeFont } from "./compositeFont";
import { drawnFont } from "./drawnFont";
import { vectorSimpleFont } from "./simpleFont";
import type { VectorFaces, VectorFont } from "./types";

/** Refuses, with a reason, fonts that can't be drawn as the page has them. */
export function vectorFont(document: PDFDocument, font: PDFDict, info: FontInfo, faces: VectorFaces): VectorFont {
  const subtype = nameEntry(font, "Subtype");
  if (subtype === "Type0") return vectorCompositeFont(document, font, faces);
  if (subtype === "Type3") return drawnFont(font, info);
  if (!["TrueType", "Type1", "MMType1"].includes(subtype ?? "")) refuseVector(`a ${subtype ?? "unknown"} font`);
  return vectorSimpleFont(font, info, isFontEmbedded(font) ? null : faces);
}
