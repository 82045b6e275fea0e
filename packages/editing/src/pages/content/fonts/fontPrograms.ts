import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../../frame/dictionaryEntries";

/** The description of a font: that of its descendant, for a font that is made up of another. */
export function fontDescriptor(font: PDFDict): PDFDict | null {
  const described = nameEntry(font, "Subtype") === "Type0" ? arrayEntry(font, "DescendantFonts")?.lookup(0) : font;
  return described instanceof PDFDict ? dictEntry(described, "FontDescriptor") : null;
}

/** Whether the letters of a font are in the file, so that they look the same everywhere. */
export function isFontEmbedded(font: PDFDict): boolean {
  if (nameEntry(font, "Subtype") === "Type3") return true;
  const descriptor = fontDescriptor(font);
  return ["FontFile", "FontFile2", "FontFile3"].some(
    (key) => descriptor && entryOf(descriptor, key) instanceof PDFStream,
  );
}
