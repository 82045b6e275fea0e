/*
 * Sorts a page's font by its Subtype entry and hands it to the function that can draw that sort:
 * composite fonts, fonts whose glyphs are content streams, or simple fonts.
 */
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { FontInfo } from "@quorvel/editing/pages/content/font-metrics/fontInfo";
import { isFontEmbedded } from "@quorvel/editing/pages/content/fonts/fontPrograms";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { refuseVector } from "../vectorLimits";
import { vectorCompositeFont } from "./compositeFont";
import { drawnFont } from "./drawnFont";
import { vectorSimpleFont } from "./simpleFont";
import type { VectorFaces, VectorFont } from "./vectorFaces";

/** Refuses, with a reason, fonts that can't be drawn as the page has them. */
export function vectorFont(document: PDFDocument, font: PDFDict, info: FontInfo, faces: VectorFaces): VectorFont {
  const subtype = nameEntry(font, "Subtype");
  if (subtype === "Type0") return vectorCompositeFont(document, font, faces);
  if (subtype === "Type3") return drawnFont(font, info);
  // A font with no subtype ends here too, with "unknown" in the reason.
  if (!["TrueType", "Type1", "MMType1"].includes(subtype ?? "")) refuseVector(`a ${subtype ?? "unknown"} font`);
  return vectorSimpleFont(font, info, isFontEmbedded(font) ? null : faces);
}
