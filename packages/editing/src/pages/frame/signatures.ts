import { SEAL_KEY } from "@quorvel/annotations/pdf/ownKeys";
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { indexOf } from "@quorvel/pdf/objects/syntax/byteSearch";
import { inheritedEntry } from "./dictionaryEntries";
import { PagesError } from "./pagesError";

/** Whether a signature shows in the bytes of a file. One that stands in an object stream doesn't: see `hasSignatureObjects`. */
export function isSignedPdf(bytes: Uint8Array): boolean {
  return indexOf(bytes, "/ByteRange") >= 0;
}

export function hasSignatureObjects({ context }: PDFDocument): boolean {
  return context.enumerateIndirectObjects().some(([, object]) => object instanceof PDFDict && isSignature(object));
}

/** A signature, or a field that holds one. */
function isSignature(dict: PDFDict): boolean {
  return dict.has(PDFName.of("ByteRange")) || (isSignatureField(dict) && inheritedEntry(dict, "V") instanceof PDFDict);
}

export function isSignatureField(dict: PDFDict): boolean {
  return inheritedEntry(dict, "FT") === PDFName.of("Sig");
}

/**
 * Takes the signatures out of a document whose signatures can't survive, and gives their number; what they show stays on the
 * pages. They are in the file until `collectGarbage`.
 */
export function clearSignatures({ catalog, context }: PDFDocument): number {
  const fields = context.enumerateIndirectObjects().filter(([, object]) => {
    return object instanceof PDFDict && isSignatureField(object) && dictEntry(object, "V") !== null;
  });
  for (const [, field] of fields) (field as PDFDict).delete(PDFName.of("V"));
  catalog.delete(PDFName.of("Perms"));
  dictEntry(catalog, "AcroForm")?.delete(PDFName.of("SigFlags"));
  return fields.length;
}

/**
 * The same for a drawing that goes on as itself: its fields are as empty as before anybody signed. A name and a date that
 * stayed would tell of a signature that nobody made, and the next one would be shown with them.
 */
export function emptySignatureFields(document: PDFDocument): number {
  const { context } = document;
  // Archives allow no field without a picture.
  const nothing = { Type: "XObject", Subtype: "Form", BBox: [0, 0, 1, 1] };
  for (const [, object] of context.enumerateIndirectObjects()) {
    if (!(object instanceof PDFDict) || !isSignatureField(object)) continue;
    if (!(inheritedEntry(object, "V") instanceof PDFDict)) continue;
    for (const key of SEAL_ENTRIES) object.delete(PDFName.of(key));
    if (!object.has(PDFName.of("AP"))) continue;
    object.set(PDFName.of("AP"), context.obj({ N: context.register(context.stream("", nothing)) }));
  }
  return clearSignatures(document);
}

/** What a seal remembers of its page. */
const SEAL_ENTRIES = [SEAL_KEY, "QVSealPage", "QVSealSheet"];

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
