import { DocumentChanges } from "@quorvel/annotations/pdf/save-update/documentChanges";
import { PartialCopy } from "@quorvel/annotations/pdf/save-update/partialCopy";
import { updateBytes, updateTarget } from "@quorvel/annotations/pdf/writing/fileUpdate";
import { blobByteReader } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { type PageLeaf, pageTreeLeaves } from "@quorvel/pdf/files/page-copy/pageTree";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { MARKUP_FILE_LIMITS } from "@quorvel/pdf/files/ranged-reader/rangedReaderLimits";
import { loadPdfAsIs, type PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { isDictValue as isDict, isRefValue as isRef } from "@quorvel/pdf/objects/syntax/pdfValue";

/** Pages may have these as objects of their own. */
const PAGE_FACTS = ["MediaBox", "CropBox", "Rotate"];

/** What leads to bookmarks, and from them to their places. */
const BOOKMARK_KEYS = ["Outlines", "First", "Next", "A", "D", "Dest", "Names", "Kids"];

/** The pages and the catalog of a file, without what is drawn there. */
export interface DocumentPart {
  readonly document: PDFDocument;
  /** Gives the update to put behind the file; empty when nothing was changed. */
  change(change: (document: PDFDocument) => void): Promise<Uint8Array>;
}

/** Null for a file that can't be changed by an update. */
export async function openPart(
  file: BlobLike,
  pageCount: number,
  { bookmarks = false } = {},
): Promise<DocumentPart | null> {
  const reader = await RangedPdfReader.open(blobByteReader(file), MARKUP_FILE_LIMITS);
  const end = reader?.isIndexWhole && !reader.encrypted ? await updateTarget(file, reader) : null;
  if (!reader || !end) return null;
  const copy = new PartialCopy(reader);
  const catalog = (await copy.get(end.root.num))?.value;
  const tree = isDict(catalog) ? catalog.entries.get("Pages") : null;
  if (!isRef(tree)) return null;
  const { leaves } = await pageTreeLeaves(copy, tree);
  for (const leaf of leaves) await takeFacts(copy, leaf);
  if (bookmarks) await takeBookmarks(copy, catalog!, new Set(leaves.map(({ num }) => num)));
  const document = await loadPdfAsIs(copy.bytes(end.root, end.size));
  if (leaves.length !== pageCount || document.getPageCount() !== pageCount) return null;
  return {
    document,
    async change(change) {
      const changes = new DocumentChanges(document);
      change(document);
      const { objects, next } = await changes.collect(Math.max(end.size, 1), (num) => reader.locate(num) === null);
      return objects.length > 0 ? updateBytes(end, objects, next) : new Uint8Array();
    },
  };
}

async function takeFacts(copy: PartialCopy, { dict, inherited }: PageLeaf): Promise<void> {
  for (const key of PAGE_FACTS) {
    const value = await resolveValue(copy, dict.entries.get(key) ?? inherited.get(key));
    for (const part of Array.isArray(value) ? value : []) await resolveValue(copy, part);
  }
}

/** `seen` has the numbers of the objects that are there already. */
async function takeBookmarks(copy: PartialCopy, catalog: PdfValue, seen: Set<number>): Promise<void> {
  const pending: PdfValue[] = [catalog];
  const follow = (values: Iterable<PdfValue | undefined>) => {
    for (const value of values) if (value !== undefined) pending.push(value);
  };
  for (let value = pending.pop(); value !== undefined; value = pending.pop()) {
    if (Array.isArray(value)) follow(value);
    else if (isRef(value) && !seen.has(value.num)) {
      seen.add(value.num);
      follow([(await copy.get(value.num))?.value]);
    } else if (isDict(value)) {
      const { entries } = value;
      follow(BOOKMARK_KEYS.map((key) => entries.get(key)));
      // Its keys are the names of places, or those of a tree of them.
      const places = await resolveValue(copy, entries.get("Dests"));
      if (isDict(places)) follow(places.entries.values());
    }
  }
}
