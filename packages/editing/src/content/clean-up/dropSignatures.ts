import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { collectGarbage } from "../../pages/frame/collectGarbage";
import { emptySignatureFields, hasSignatureObjects } from "../../pages/frame/signatures";

/** For a file that is written anew: no signature of the old one holds for it, and it must not look as if one did. */
export function dropSignatures(document: PDFDocument): void {
  if (!hasSignatureObjects(document)) return;
  emptySignatureFields(document);
  collectGarbage(document);
}
