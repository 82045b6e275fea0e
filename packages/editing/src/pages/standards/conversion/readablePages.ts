import { mendDamagedObjects } from "@quorvel/pdf/library/damagedObjects";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { PagesError } from "../../frame/pagesError";
import { pageTreeFaults, setPages } from "../../frame/pageTree";

/** Makes sure that every reader finds all pages. A file of which some can't be read isn't converted: it would lack them. */
export function settlePages(document: PDFDocument): void {
  mendDamagedObjects(document);
  const { lost, isMiscounted } = pageTreeFaults(document);
  if (lost > 0)
    throw new PagesError("unreadable", "Some pages of the drawing cannot be read, so it was not converted.");
  if (isMiscounted)
    setPages(
      document,
      document.getPages().map(({ ref }) => ref),
    );
}
