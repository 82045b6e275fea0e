/**
 * The PDF object library, for building and changing whole files. Everything else imports it from here.
 *
 * Two traps of the library that callers must know:
 * - It writes literal strings as given, so a bracket or a backslash breaks the file: make strings with `textString`.
 * - It leaves the strings and streams of an encrypted file as ciphertext: hand it a decrypted copy.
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
  PDFRawStream,
  PDFRef,
} from "@cantoo/pdf-lib";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { MAX_OBJECT_NUMBER } from "../objects/syntax/pdfValue";
import { readableCopy, repairedCopy } from "../security/document-security/decryptCopy";
import { refusedStreams } from "./boundedDecoding";
import {
  forgetFormerDamage,
  noteDamagedObjects,
  noteLosses,
  readPackedObjects,
  refuseLosses,
  withStoredDamage,
} from "./damagedObjects";
import { highestReference } from "./looseReferences";
import "./packedWriting";
import "./quickReading";
import { withReader } from "./wholeFileReading";

export {
  PDFArray,
  PDFBool,
  PDFCatalog,
  PDFContentStream,
  type PDFContext,
  PDFDict,
  PDFDocument,
  type PDFEmbeddedPage,
  type PDFFont,
  PDFHexString,
  type PDFImage,
  PDFInvalidObject,
  PDFName,
  PDFNull,
  PDFNumber,
  PDFObject,
  PDFPage,
  PDFPageLeaf,
  PDFPageTree,
  PDFRawStream,
  PDFRef,
  PDFStream,
  PDFString,
  rgb,
  StandardFontEmbedder,
  StandardFonts,
} from "@cantoo/pdf-lib";
export { decodeStream } from "./boundedDecoding";
export { highestReference } from "./looseReferences";
export { refuseLosses };

/** Objects in object streams that the library reads or writes before other work may run: a pause costs up to 4 ms. */
const PACKED_PER_TICK = 2000;

/** As `PACKED_PER_TICK`, of objects that are written by themselves. */
const OBJECTS_PER_TICK = 300;

/** Opens a file as it is: no metadata touched, odd objects tolerated. `reader` is one of the same bytes. */
export async function loadPdfAsIs(bytes: Uint8Array, reader = PdfObjects.open(bytes)): Promise<PDFDocument> {
  const refusedBefore = refusedStreams();
  const open = (file: Uint8Array) => opened(file, PdfObjects.open(file));
  // Our own reader finds its way through damage that stops the library.
  const document = await opened(bytes, reader)
    .catch(() => open(repairedCopy(bytes, reader)))
    .catch(async () => {
      const part = await open(readableCopy(bytes, reader));
      noteLosses(part);
      return part;
    });
  if (refusedStreams() > refusedBefore) throw new Error("The PDF holds objects that are too large to be read");
  return document;
}

async function opened(bytes: Uint8Array, reader: PdfObjects): Promise<PDFDocument> {
  const document = await PDFDocument.load(withReader(bytes, reader), {
    ignoreEncryption: true,
    parseSpeed: PACKED_PER_TICK,
    throwOnInvalidObject: false,
    updateMetadata: false,
  });
  await yieldToLoop(); // of a large file, what follows takes a while too
  forgetFormerDamage(document);
  readPackedObjects(document, reader);
  dropFormerObjects(document, reader, typePages(document));
  reserveReferences(document);
  noteDamagedObjects(document);
  return document;
}

/**
 * Damaged files refer to objects that were never written, or are lost. No new object may take the number of one: it would
 * show where the other is missing.
 */
function reserveReferences({ context }: PDFDocument): void {
  context.largestObjectNumber = Math.max(context.largestObjectNumber, highestReference(context));
}

/**
 * The library takes every object that stands in the file for one of the document's. What somebody deleted, and no other
 * program finds any more, would come back with the next save. Where the file says that of a page, it is damaged. Objects
 * with numbers that no reader takes go as well.
 */
function dropFormerObjects({ context }: PDFDocument, reader: PdfObjects, tree: ReadonlySet<unknown>): void {
  let newest: PDFRef | null = null;
  for (const [ref] of context.enumerateIndirectObjects()) {
    const other: PDFRef | null = newest?.objectNumber === ref.objectNumber ? newest : null;
    const isFreed = reader.isFreed(ref.objectNumber) && !tree.has(ref);
    const isFormer = other !== null && newerOf(reader, other, ref) === other;
    if (isFreed || ref.objectNumber > MAX_OBJECT_NUMBER || isFormer) {
      context.delete(ref);
    } else {
      if (other) context.delete(other);
      newest = ref;
    }
  }
  // New objects are numbered from here.
  if (context.largestObjectNumber > MAX_OBJECT_NUMBER) context.largestObjectNumber = newest?.objectNumber ?? 0;
}

/** Of two generations of an object the one that the file leads to; the higher one where it leads to neither. */
function newerOf(reader: PdfObjects, one: PDFRef, other: PDFRef): PDFRef {
  const current = reader.placeOf(one.objectNumber)?.gen;
  const found = [one, other].find(({ generationNumber }) => generationNumber === current);
  return found ?? (one.generationNumber > other.generationNumber ? one : other);
}

/**
 * The library knows the catalog and the nodes of the page tree by their Type alone, which some files leave out. Gives the
 * references of them all.
 */
function typePages(document: PDFDocument): ReadonlySet<unknown> {
  const { context } = document;
  const root: unknown = document.catalog;
  if (!(root instanceof PDFDict)) throw new Error("The PDF has no catalog");
  const top = root.get(PDFName.of("Pages"));
  if (!(top instanceof PDFRef && context.lookup(top) instanceof PDFDict)) throw new Error("The PDF has no pages");
  const pending = [root.get(PDFName.of("Pages"))];
  const tree = new Set<unknown>([context.trailerInfo.Root]);
  for (let ref = pending.pop(); ref; ref = pending.pop()) {
    const node = context.lookup(ref);
    if (!(ref instanceof PDFRef) || !(node instanceof PDFDict)) continue;
    const kids = node.lookup(PDFName.of("Kids"));
    // Renderers look into the top node whatever it calls itself.
    const isPage = !(kids instanceof PDFArray) || (node instanceof PDFPageLeaf && ref !== top);
    if (!isPage) {
      // The library would follow it again and again.
      if (tree.has(ref)) throw new Error("The page tree of the PDF leads back into itself");
      for (const kid of kids.asArray()) pending.push(kid);
    }
    tree.add(ref);
    if (node instanceof (isPage ? PDFPageLeaf : PDFPageTree)) continue;
    const entries = node.asMap();
    if (!(node instanceof PDFPageTree)) entries.set(PDFName.of("Type"), PDFName.of(isPage ? "Page" : "Pages"));
    context.assign(ref, (isPage ? PDFPageLeaf : PDFPageTree).fromMapWithContext(entries, context));
  }
  if (root instanceof PDFCatalog) return tree;
  const entries = root.asMap().set(PDFName.of("Type"), PDFName.of("Catalog"));
  const catalog = PDFCatalog.fromMapWithContext(entries, context);
  if (context.trailerInfo.Root instanceof PDFRef) context.assign(context.trailerInfo.Root, catalog);
  Object.assign(document, { catalog });
  return tree;
}

/** Writes a whole file without object streams, fields and pages as they stand. */
export async function savePdfAsIs(document: PDFDocument): Promise<Uint8Array> {
  refuseLosses(document);
  await document.flush(); // what is embedded only now has its numbers already
  dropContainers(document);
  return withStoredDamage(document, () =>
    document.save({
      addDefaultPage: false,
      objectsPerTick: OBJECTS_PER_TICK,
      updateFieldAppearances: false,
      useObjectStreams: false,
    }),
  );
}

/** Writes a whole file with its objects in object streams, which makes it smaller, unless its PDF/A part forbids them. */
export async function savePackedPdf(document: PDFDocument): Promise<Uint8Array> {
  refuseLosses(document);
  await document.flush();
  dropContainers(document);
  reserveReferences(document);
  return document.save({
    addDefaultPage: false,
    objectsPerTick: PACKED_PER_TICK,
    rewrite: true,
    updateFieldAppearances: false,
  });
}

/** What the file that was read had to find its objects by: they are written in another way. */
function dropContainers({ context }: PDFDocument): void {
  context.largestObjectNumber = 0;
  for (const [ref, object] of context.enumerateIndirectObjects()) {
    const type = object instanceof PDFRawStream ? object.dict.lookup(PDFName.of("Type")) : undefined;
    if (type === PDFName.of("ObjStm") || type === PDFName.of("XRef")) context.delete(ref);
    else context.largestObjectNumber = ref.objectNumber;
  }
}

/** A text string that holds any character safely. */
export function textString(text: string): PDFHexString {
  return PDFHexString.fromText(text);
}
