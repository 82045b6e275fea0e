import { PDFDict, type PDFDocument, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { partEntries } from "../content/rewriting/contentParts";

const [ANNOTS, POPUP] = ["Annots", "Popup"].map((key) => PDFName.of(key));

/**
 * Removes annotations from every page, each with the window that shows its text. Those that are objects of their own are
 * added to `dead`.
 */
export function removeAnnotations(
  document: PDFDocument,
  isRemoved: (annotation: PDFDict) => boolean,
  dead: Set<PDFRef>,
): void {
  for (const { node } of document.getPages()) {
    const entries = partEntries(document, node.get(ANNOTS));
    if (entries.length === 0) continue;
    const removed = new Set(
      entries.filter((entry) => {
        const annotation = document.context.lookup(entry);
        if (!(annotation instanceof PDFDict) || !isRemoved(annotation)) return false;
        const popup = annotation.get(POPUP);
        if (popup instanceof PDFRef) dead.add(popup);
        if (entry instanceof PDFRef) dead.add(entry);
        return true;
      }),
    );
    const kept = entries.filter((entry) => !removed.has(entry) && !(entry instanceof PDFRef && dead.has(entry)));
    if (kept.length === 0) node.delete(ANNOTS);
    else if (kept.length < entries.length) node.set(ANNOTS, document.context.obj(kept));
  }
}

/** The small pictures of the pages may still show what was removed. */
export function removeThumbnails(document: PDFDocument): void {
  for (const { node } of document.getPages()) node.delete(PDFName.of("Thumb"));
}
