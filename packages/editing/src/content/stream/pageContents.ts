/** The content and the resources of a page, as edits read and write them. */

import { joinBytes } from "@quorvel/core/bytes";
import type { PageIndex } from "@quorvel/core/pageCounting";
import {
  PDFDict,
  type PDFDocument,
  PDFInvalidObject,
  PDFName,
  type PDFPageLeaf,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { readStreamBytes, USUAL_BUDGET } from "../../pages/content/streams/streamBytes";
import { inheritedEntry } from "../../pages/frame/dictionaryEntries";
import { PagesError } from "../../pages/frame/pagesError";
import { lookupEntry } from "../../pages/frame/resolvedValues";
import { contentEntries } from "../../pages/output/pageDrawing";

const LINE_FEED = Uint8Array.of(10);
const CONTENTS = PDFName.of("Contents");
const RESOURCES = PDFName.of("Resources");

/** The categories of resources that edits add names to. */
const EDITED_CATEGORIES = ["Font", "XObject", "ExtGState"];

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
    const part = readStreamBytes(entry, Math.min(left, USUAL_BUDGET));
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
