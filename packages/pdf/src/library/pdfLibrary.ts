/**
 * The PDF object library, for building and changing whole files. Everything else imports it from here.
 *
 * Three traps of the library that callers must know:
 * - It writes literal strings as given, so a bracket or a backslash breaks the file: make strings with `textString`.
 * - It leaves the strings and streams of an encrypted file as ciphertext: hand it a decrypted copy.
 * - It reads every object that stands in the file, also those that a later revision freed.
 */
import {
  PDFArray,
  PDFCatalog,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  PDFPageLeaf,
  PDFPageTree,
  PDFRef,
} from "@cantoo/pdf-lib";
import { refusedStreams } from "./boundedDecoding";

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
export async function loadPdf(bytes: Uint8Array): Promise<PDFDocument> {
  const refusedBefore = refusedStreams();
  const document = await PDFDocument.load(bytes, {
    ignoreEncryption: true,
    parseSpeed: OBJECTS_PER_TICK,
    throwOnInvalidObject: false,
    updateMetadata: false,
  });
  if (refusedStreams() > refusedBefore) throw new Error("The PDF holds objects that are too large to be read");
  typePages(document);
  return document;
}

/** The library knows the catalog and the nodes of the page tree by their Type alone, which some files leave out. */
function typePages(document: PDFDocument): void {
  const { context } = document;
  const root: unknown = document.catalog;
  if (!(root instanceof PDFDict)) throw new Error("The PDF has no catalog");
  const pending = [root.get(PDFName.of("Pages"))];
  const seen = new Set<unknown>();
  for (let ref = pending.pop(); ref; ref = pending.pop()) {
    const node = context.lookup(ref);
    if (!(ref instanceof PDFRef) || !(node instanceof PDFDict)) continue;
    const kids = node.lookup(PDFName.of("Kids"));
    const isPage = node instanceof PDFPageLeaf || !(kids instanceof PDFArray);
    if (!isPage) {
      // The library would follow it again and again.
      if (seen.has(ref)) throw new Error("The page tree of the PDF leads back into itself");
      seen.add(ref);
      for (const kid of kids.asArray()) pending.push(kid);
    }
    if (node instanceof PDFPageLeaf || node instanceof PDFPageTree) continue;
    const entries = node.asMap().set(PDFName.of("Type"), PDFName.of(isPage ? "Page" : "Pages"));
    context.assign(ref, (isPage ? PDFPageLeaf : PDFPageTree).fromMapWithContext(entries, context));
  }
  if (root instanceof PDFCatalog) return;
  const entries = root.asMap().set(PDFName.of("Type"), PDFName.of("Catalog"));
  const catalog = PDFCatalog.fromMapWithContext(entries, context);
  if (context.trailerInfo.Root instanceof PDFRef) context.assign(context.trailerInfo.Root, catalog);
  Object.assign(document, { catalog });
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
