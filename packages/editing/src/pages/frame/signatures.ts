import { PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { indexOf } from "@quorvel/pdf/objects/syntax";
import { PagesError } from "./pagesError";
import { inheritedEntry } from "./values";

/** Whether a signature shows in the bytes of a file. One that stands in an object stream doesn't: see `hasSignatureObjects`. */
export function isSignedPdf(bytes: Uint8Array): boolean {
  return indexOf(bytes, "/ByteRange") >= 0;
}

export function hasSignatureObjects({ context }: PDFDocument): boolean {
  return context.enumerateIndirectObjects().some(([, object]) => object instanceof PDFDict && isSignature(object));
}

/** A signature, or a field that holds one. */
function isSignature(dict: PDFDict): boolean {
  if (dict.has(PDFName.of("ByteRange"))) return true;
  return inheritedEntry(dict, "FT") === PDFName.of("Sig") && inheritedEntry(dict, "V") instanceof PDFDict;
}

/** Whether a file can't hold signature objects at all, so that nobody needs to read it for them. */
export function lacksSignatureObjects(bytes: Uint8Array): boolean {
  return ["/ByteRange", "/Sig", "/ObjStm"].every((name) => indexOf(bytes, name) < 0);
}

export function refuseSignedBytes(bytes: Uint8Array, allowSigned = false): void {
  if (!allowSigned && isSignedPdf(bytes)) throw signed();
}

export function refuseSignedDoc(document: PDFDocument, allowSigned = false): void {
  if (!allowSigned && hasSignatureObjects(document)) throw signed();
}

function signed(): PagesError {
  return new PagesError(
    "signed",
    "This drawing is signed. Changing it would invalidate the signature, so it was left as it is.",
  );
}
