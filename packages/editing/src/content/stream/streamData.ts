/**
 * What reading and changing page content needs of a document's objects. Values may be references, missing, or of any kind:
 * the readers give undefined for what isn't there. Single entries of a dictionary are read with the readers of
 * `pages/frame`.
 */

import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { joinBytes } from "@quorvel/core/bytes";
import type { PageIndex } from "@quorvel/core/pageCounting";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFInvalidObject,
  PDFName,
  PDFNull,
  PDFNumber,
  type PDFObject,
  type PDFPageLeaf,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { decodedStreamBytes, filtersOf } from "../../pages/content/streams/storedStreams";
import { inheritedEntry } from "../../pages/frame/dictionaryEntries";
import { PagesError } from "../../pages/frame/pagesError";
import { contentEntries } from "../../pages/output/pageDrawing";

const MEGABYTE = 1024 * 1024;
const USUAL_BUDGET = 64 * MEGABYTE;
const LARGEST_BUDGET = 512 * MEGABYTE;

/** Pictures are decoded elsewhere, and no content is encrypted once a document is open. */
export const REFUSED_FILTERS: readonly string[] = ["DCTDecode", "JPXDecode", "JBIG2Decode", "CCITTFaxDecode", "Crypt"];

const TIFF_PREDICTOR = 2;
const LINE_FEED = Uint8Array.of(10);
const CONTENTS = PDFName.of("Contents");
const RESOURCES = PDFName.of("Resources");

/** The categories of resources that edits add names to. */
const EDITED_CATEGORIES = ["Font", "XObject", "ExtGState"];

/** A document, or any dictionary of it. */
export type ObjectSource = Pick<PDFDocument, "context">;

export function resolveObject({ context }: ObjectSource, value: PDFObject | undefined): PDFObject | undefined {
  return context.lookup(value);
}

export function lookupEntry(dict: PDFDict | undefined, key: string): PDFObject | undefined {
  return dict?.lookup(PDFName.of(key));
}

/** A dictionary, or that of a stream. */
export function resolveDict(document: PDFDocument, value: PDFObject | undefined): PDFDict | undefined {
  const object = resolveObject(document, value);
  if (object instanceof PDFStream) return object.dict;
  return object instanceof PDFDict ? object : undefined;
}

export function resolveArray(document: ObjectSource, value: PDFObject | undefined): PDFArray | undefined {
  const object = resolveObject(document, value);
  return object instanceof PDFArray ? object : undefined;
}

export function resolveNumber(document: PDFDocument, value: PDFObject | undefined): number | undefined {
  const object = resolveObject(document, value);
  return object instanceof PDFNumber ? object.asNumber() : undefined;
}

/** A name's text, one character a byte, as content has it. */
export function resolveName(document: PDFDocument, value: PDFObject | undefined): string | undefined {
  const object = resolveObject(document, value);
  return object instanceof PDFName ? object.decodeText() : undefined;
}

export function resolveStream(document: PDFDocument, value: PDFObject | undefined): PDFStream | undefined {
  const object = resolveObject(document, value);
  return object instanceof PDFStream ? object : undefined;
}

/** The numbers of an array, 0 for whatever else stands in it. */
export function resolvedNumbers(document: ObjectSource, value: PDFObject | undefined): number[] {
  return resolvedItems(document, value).map((item) => (item instanceof PDFNumber ? item.asNumber() : 0));
}

export function resolvedItems(document: ObjectSource, value: PDFObject | undefined): PDFObject[] {
  const items = resolveArray(document, value)?.asArray() ?? [];
  return items.map((item) => resolveObject(document, item) ?? PDFNull);
}

/** The key under which a name of the content stands in a dictionary. */
export function resourceKey(name: string): PDFName {
  return PDFName.of(name.replaceAll("#", "#23")); // the library would take "#41" for a letter
}

/** A stream's data without its filters; null when it can't be decoded, or holds more bytes than the budget. */
export function readStreamBytes(
  stream: PDFStream,
  refused: readonly string[] = REFUSED_FILTERS,
  budget = USUAL_BUDGET,
): Uint8Array | null {
  if (filtersOf(stream.dict).some((filter) => refused.includes(filter))) return null;
  const limit = Number.isFinite(budget) ? Math.min(Math.max(budget, 0), LARGEST_BUDGET) : USUAL_BUDGET;
  const bytes = decodedStreamBytes(stream, limit);
  return bytes && withoutWidePredictor(stream.dict, bytes);
}

/** Differences between samples of two bytes, which the reader of all streams leaves as they are. */
function withoutWidePredictor(dict: PDFDict, bytes: Uint8Array): Uint8Array {
  const stored = lookupEntry(dict, "DecodeParms");
  const parameters = stored instanceof PDFArray ? stored.lookup(stored.size() - 1) : stored;
  if (!(parameters instanceof PDFDict) || numberEntry(parameters, "Predictor") !== TIFF_PREDICTOR) return bytes;
  if (numberEntry(parameters, "BitsPerComponent") !== 16) return bytes;
  const pixelBytes = 2 * (numberEntry(parameters, "Colors") ?? 1);
  const rowBytes = pixelBytes * (numberEntry(parameters, "Columns") ?? 1);
  const samples = bytes.slice();
  const view = new DataView(samples.buffer);
  for (let at = pixelBytes; at + 1 < samples.length; at += 2) {
    if (at % rowBytes >= pixelBytes) view.setUint16(at, view.getUint16(at) + view.getUint16(at - pixelBytes));
  }
  return samples;
}

export function streamBytesOrEmpty(stream: PDFStream): Uint8Array {
  return readStreamBytes(stream) ?? new Uint8Array();
}

/** Throws a `RangeError` for a page that doesn't exist. */
export function pageByIndex(document: PDFDocument, index: PageIndex): PDFPageLeaf {
  const page = document.getPages()[index];
  if (!page) throw new RangeError(`page ${index} does not exist`);
  return page.node;
}

export interface PageBytes {
  /** The content streams, each with a line feed behind it. */
  readonly bytes: Uint8Array;
  /** Whether all of them could be read. */
  readonly isWhole: boolean;
}

/** The content of a page as far as it can be read, and as far as it fits into a budget. */
export function readPageBytes(page: PDFPageLeaf, budget = Number.POSITIVE_INFINITY): PageBytes {
  const stored = [page.get(CONTENTS), ...contentEntries(page)].map((entry) => page.context.lookup(entry));
  let isWhole = !stored.some((entry) => entry instanceof PDFInvalidObject);
  let left = budget;
  const parts = stored.slice(1).flatMap((entry) => {
    if (!(entry instanceof PDFStream)) return [];
    const part = readStreamBytes(entry, REFUSED_FILTERS, Math.min(left, USUAL_BUDGET));
    if (!part) isWhole = false;
    left -= part?.length ?? 0;
    return [part ?? new Uint8Array()];
  });
  return { bytes: joinBytes(parts.flatMap((part) => [part, LINE_FEED])), isWhole };
}

/** What can't be read is left out: before writing, see `checkContentIsWhole`. */
export function pageContentBytes(page: PDFPageLeaf): Uint8Array {
  return readPageBytes(page).bytes;
}

/**
 * Whether all content of a page can be read. What an edit writes back holds only what was read, so where this is false the
 * rest of the drawing would be lost. Drawing over a page (`drawOver` of `pages/output/pageDrawing`) needs no such check.
 */
export function isContentWhole(page: PDFPageLeaf): boolean {
  return readPageBytes(page).isWhole;
}

/** To be called before an edit changes anything. */
export function checkContentIsWhole(page: PDFPageLeaf): void {
  if (isContentWhole(page)) return;
  throw new PagesError("unreadable", "This page's drawing could not be read whole, so it was not changed.");
}

/** Replaces a page's content. Refuses where some of it can't have been read. */
export function setPageContents(page: PDFPageLeaf, bytes: Uint8Array): void {
  checkContentIsWhole(page);
  page.set(CONTENTS, page.context.register(page.context.flateStream(bytes)));
}

/** The resources of a page, or what it inherits. */
export function pageResources(page: PDFPageLeaf): PDFDict | undefined {
  const resources = inheritedEntry(page, "Resources");
  return resources instanceof PDFDict ? resources : undefined;
}

/** Gives a page resources of its own, so that names can be added without changing the pages that shared them. */
export function editablePageResources(page: PDFPageLeaf): PDFDict {
  const own = pageResources(page)?.clone() ?? page.context.obj({});
  for (const category of EDITED_CATEGORIES) {
    const entries = lookupEntry(own, category);
    if (entries instanceof PDFDict) own.set(PDFName.of(category), entries.clone());
  }
  page.set(RESOURCES, own);
  return own;
}

/** The dictionary under a key, stored in this one alone. */
export function ownSubDictionary(dict: PDFDict, key: string): PDFDict {
  const name = PDFName.of(key);
  const stored = dict.get(name);
  if (stored instanceof PDFDict) return stored;
  const shared = dict.lookup(name);
  const own = shared instanceof PDFDict ? shared.clone() : dict.context.obj({});
  dict.set(name, own);
  return own;
}

/** The first of "QwImg1", "QwImg2" and so on that is still free. */
export function freeResourceName(dict: PDFDict, prefix: string): string {
  let number = 1;
  while (dict.has(PDFName.of(`${prefix}${number}`))) number++;
  return `${prefix}${number}`;
}
