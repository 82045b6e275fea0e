import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { compositeFont } from "./compositeFont";
import type { FontInfo } from "./fontInfo";
import { embeddedCMap } from "./fontSource";
import { simpleFont } from "./simpleFont";

/** Throws for a font that can't be read: `FontCache` gives the fallback font in its place. */
export function fontFromDict(document: PDFDocument, font: PDFDict): FontInfo {
  const subtype = nameEntry(font, "Subtype") ?? "Type1";
  const baseFont = nameEntry(font, "BaseFont") ?? "";
  const source = { document, font, subtype, baseFont, toUnicode: embeddedCMap(document, font, "ToUnicode") };
  return subtype === "Type0" ? compositeFont(source) : simpleFont(source);
}
