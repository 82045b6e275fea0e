import { messageOf } from "@quorvel/core/messageOf";
import { refuseLosses } from "@quorvel/pdf/library/damagedObjects";
import { type PDFDocument, loadPdfAsIs as readPdf, savePackedPdf } from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { PagesError } from "./pagesError";
import { setParents } from "./pageTree";
import {
  hasSignatureObjects,
  isSignedPdf,
  lacksSignatureObjects,
  refuseSignedBytes,
  refuseSignedDoc,
} from "./signatures";

/** The largest files, in bytes, that are converted and that are checked. */
export const MAX_INPUT_BYTES = 1024 ** 3;
export const MAX_CHECK_BYTES = 1024 ** 3;

/**
 * Opens a file for a page operation, with nothing in it changed but what damage would trip the object library. The
 * document reads its streams out of these very bytes: leave them as they are while it is in use.
 */
export async function loadPdf(bytes: Uint8Array): Promise<PDFDocument> {
  const reader = PdfObjects.open(bytes);
  if (reader.encrypted) throw encrypted();
  const document = await opened(bytes, reader).catch((error: unknown) => {
    const reason = messageOf(error);
    throw new PagesError("unreadable", `The PDF could not be read: ${reason}`, { cause: error });
  });
  if (document.isEncrypted) throw encrypted();
  return document;
}

async function opened(bytes: Uint8Array, reader: PdfObjects): Promise<PDFDocument> {
  const document = await readPdf(bytes, reader);
  setParents(document);
  return document;
}

/** Opens a file that is about to be changed: a signed one is refused unless the user has allowed it. */
export async function loadPdfToChange(bytes: Uint8Array, allowSigned = false): Promise<PDFDocument> {
  refuseSignedBytes(bytes, allowSigned);
  const document = await loadPdf(bytes);
  refuseSignedDoc(document, allowSigned);
  return document;
}

/** Of a file that could only be read in part nothing new is made: it would lack the rest. */
export function refuseDamaged(document: PDFDocument): void {
  try {
    refuseLosses(document);
  } catch (error) {
    throw new PagesError("unreadable", `${(error as Error).message}.`, { cause: error });
  }
}

/** How every operation of this module writes its result. */
export async function savePdf(document: PDFDocument): Promise<Uint8Array> {
  refuseDamaged(document);
  return savePackedPdf(document);
}

/** For operations that work on the whole content of a file. */
export function refuseLargeInput(bytes: Uint8Array, maxBytes = MAX_INPUT_BYTES): void {
  if (bytes.length > maxBytes) throw new PagesError("size", "The file is larger than 1 GB.");
}

function encrypted(): PagesError {
  return new PagesError(
    "encrypted",
    "The PDF is password protected or encrypted, so its pages cannot be changed. Use an unprotected copy.",
  );
}

/** Whether changing a file takes the user's leave: what dialogs ask, by the same test as `loadPdfToChange`. */
export async function isSignedFile(bytes: Uint8Array): Promise<boolean> {
  if (lacksSignatureObjects(bytes)) return false;
  return isSignedPdf(bytes) || hasSignatureObjects(await loadPdf(bytes));
}
