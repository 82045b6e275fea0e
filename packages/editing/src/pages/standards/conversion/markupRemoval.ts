import type { PDFDict, PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { severReferences } from "../../frame/collectGarbage";
import { removeAnnotations } from "../../hidden-information/annotations";
import type { Fixes } from "./fixes";

/** Takes markups off their pages, and out of all that refers to them. `fix` says so to people. */
export function removeMarkups(
  document: PDFDocument,
  isRemoved: (markup: PDFDict) => boolean,
  fix: string,
  fixes: Fixes,
): void {
  const removed = new Set<PDFRef>();
  const isTaken = (markup: PDFDict) => {
    const taken = isRemoved(markup);
    if (taken) fixes.note(fix);
    return taken;
  };
  removeAnnotations(document, isTaken, removed);
  severReferences(document, removed);
}
