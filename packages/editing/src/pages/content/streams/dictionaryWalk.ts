import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  type PDFObject,
  type PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";

const MAX_VISITS = 2_000_000;
const MAX_DEPTH = 64;

/** The reference is given for objects of their own, the stream for the dictionaries of streams. */
export type DictionaryVisitor = (dict: PDFDict, ref?: PDFRef, stream?: PDFStream) => void;

/**
 * Visits every dictionary of a document, those inside others included. Answers whether it got to see them all: it stops
 * silently at its limits.
 */
export function forEachDictionary(document: PDFDocument, visit: DictionaryVisitor, maxVisits = MAX_VISITS): boolean {
  let visits = 0;
  let isWhole = true;
  const walk = (value: PDFObject, depth: number, ref?: PDFRef): void => {
    if (!(value instanceof PDFDict || value instanceof PDFArray || value instanceof PDFStream)) return;
    if (depth >= MAX_DEPTH || visits >= maxVisits) {
      isWhole = false;
      return;
    }
    visits++;
    if (value instanceof PDFArray) {
      for (const item of value.asArray()) walk(item, depth + 1);
      return;
    }
    const stream = value instanceof PDFStream ? value : undefined;
    const dict = value instanceof PDFStream ? value.dict : value;
    visit(dict, ref, stream);
    for (const entry of dict.values()) walk(entry, depth + 1);
  };
  for (const [ref, object] of document.context.enumerateIndirectObjects()) walk(object, 0, ref);
  return isWhole;
}
