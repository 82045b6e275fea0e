/**
 * The PDF object library, for building and changing whole files. Everything else imports it from here.
 *
 * Three traps of the library that callers must know:
 * - It writes literal strings as given, so a bracket or a backslash breaks the file: make strings with `textString`.
 * - It leaves the strings and streams of an encrypted file as ciphertext: hand it a decrypted copy.
 * - It reads every object that stands in the file, also those that a later revision freed.
 */
import { PDFDocument, PDFHexString } from "@cantoo/pdf-lib";

export {
  PDFArray,
  PDFBool,
  type PDFContext,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  PDFNull,
  PDFNumber,
  PDFObject,
  type PDFPage,
  PDFRawStream,
  PDFRef,
  PDFStream,
  PDFString,
  rgb,
  StandardFonts,
} from "@cantoo/pdf-lib";

/** Objects read or written before the library lets other work run. */
export const OBJECTS_PER_TICK = 300;

/** Opens a file as it is: no metadata touched, odd objects tolerated. */
export function loadPdf(bytes: Uint8Array): Promise<PDFDocument> {
  return PDFDocument.load(bytes, {
    ignoreEncryption: true,
    parseSpeed: OBJECTS_PER_TICK,
    throwOnInvalidObject: false,
    updateMetadata: false,
  });
}

/** Writes a whole file without object streams, fields and pages as they stand. */
export function savePdf(document: PDFDocument): Promise<Uint8Array> {
  return document.save({
    addDefaultPage: false,
    objectsPerTick: OBJECTS_PER_TICK,
    updateFieldAppearances: false,
    useObjectStreams: false,
  });
}

/** A text string that holds any character safely. */
export function textString(text: string): PDFHexString {
  return PDFHexString.fromText(text);
}
