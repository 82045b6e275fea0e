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

/** The reference is given for objects of their own. */
export type ObjectVisitor = (value: PDFDict | PDFArray | PDFStream, ref?: PDFRef) => void;

/** The reference is given for objects of their own, the stream for the dictionaries of streams. */
export type DictionaryVisitor = (dict: PDFDict, ref?: PDFRef, stream?: PDFStream) => void;

/**
 * Visits every dictionary of a document, those inside others included. Answers whether it got to see them all: it stops
 * silently at its limits.
 */
export function forEachDictionary(document: PDFDocument, visit: DictionaryVisitor, maxVisits = MAX_VISITS): boolean {
  const visitObject: ObjectVisitor = (value, ref) => {
    if (value instanceof PDFStream) visit(value.dict, ref, value);
    else if (value instanceof PDFDict) visit(value, ref);
  };
  return forEachObject(document, visitObject, maxVisits);
}

/** As `forEachDictionary`, with all lists. */
export function forEachObject(document: PDFDocument, visit: ObjectVisitor, maxVisits = MAX_VISITS): boolean {
  let visits = 0;
  let isWhole = true;
  const walk = (value: PDFObject, depth: number, ref?: PDFRef): void => {
    if (!(value instanceof PDFDict || value instanceof PDFArray || value instanceof PDFStream)) return;
    if (depth >= MAX_DEPTH || visits >= maxVisits) {
      isWhole = false;
      return;
    }
    visits++;
    visit(value, ref);
    const holder = value instanceof PDFStream ? value.dict : value;
    for (const entry of holder instanceof PDFArray ? holder.asArray() : holder.values()) walk(entry, depth + 1);
  };
  for (const [ref, object] of document.context.enumerateIndirectObjects()) walk(object, 0, ref);
  return isWhole;
}
