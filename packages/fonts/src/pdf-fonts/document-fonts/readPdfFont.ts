import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isRefValue, type PdfRef, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { DocumentFont } from "./documentFont";
import { loadFont } from "./fontCache";
import { readSimpleFont, readType3Font } from "./simpleFonts";
import { readType0Font } from "./type0Font";

/** Reads an embedded font of a PDF file, each time anew. */
export function readPdfFont(objects: PdfObjects, fontRef: PdfRef): DocumentFont | null {
  const font = objects.dict(fontRef);
  switch (font && objects.name(font.entries.get("Subtype"))) {
    case "Type0":
      return readType0Font(objects, fontRef, font!);
    case "Type3":
      return readType3Font(objects, fontRef, font!);
    case "Type1":
    case "MMType1":
    case "TrueType":
      return readSimpleFont(objects, fontRef, font!);
    default:
      return null;
  }
}

/** The font that an entry of a `Font` resource dictionary refers to; null when it isn't embedded or can't be read. */
export function documentFont(objects: PdfObjects, fontRef: PdfValue | undefined): DocumentFont | null {
  return isRefValue(fontRef) ? loadFont(objects, fontRef, () => readPdfFont(objects, fontRef), sizeOf) : null;
}

function sizeOf(font: DocumentFont | null): number {
  if (!font) return 32;
  return 96 + 8 * font.widths.length + 40 * ((font.codes?.size ?? 0) + (font.codeWidths?.size ?? 0));
}
