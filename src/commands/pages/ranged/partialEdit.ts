import { DocumentChanges } from "@quorvel/annotations/pdf/save-update/documentChanges";
import { PartialCopy } from "@quorvel/annotations/pdf/save-update/partialCopy";
import { updateBytes, updateTarget } from "@quorvel/annotations/pdf/writing/fileUpdate";
import { type BlobLike, blobByteReader } from "@quorvel/pdf/files/byteRangeSources";
import { isDict, isRef, type PageLeaf, pageTreeLeaves, resolveValue } from "@quorvel/pdf/files/page-copy";
import { MARKUP_FILE_LIMITS, RangedPdfReader } from "@quorvel/pdf/files/ranged-reader";
import { loadPdfAsIs, type PDFDocument } from "@quorvel/pdf/library/pdfLibrary";

/** Pages may have these as objects of their own. */
const PAGE_FACTS = ["MediaBox", "CropBox", "Rotate"];

/** The pages and the catalog of a file, without what is drawn there. */
export interface DocumentPart {
  /** Gives the update to put behind the file; empty when nothing was changed. */
  change(change: (document: PDFDocument) => void): Promise<Uint8Array>;
}

/** Null for a file that can't be changed by an update. */
export async function openPart(file: BlobLike, pageCount: number): Promise<DocumentPart | null> {
  const reader = await RangedPdfReader.open(blobByteReader(file), MARKUP_FILE_LIMITS);
  const end = reader?.isIndexWhole && !reader.encrypted ? await updateTarget(file, reader) : null;
  if (!reader || !end) return null;
  const copy = new PartialCopy(reader);
  const catalog = (await copy.get(end.root.num))?.value;
  const tree = isDict(catalog) ? catalog.entries.get("Pages") : null;
  if (!isRef(tree)) return null;
  const { leaves } = await pageTreeLeaves(copy, tree);
  for (const leaf of leaves) await takeFacts(copy, leaf);
  const document = await loadPdfAsIs(copy.bytes(end.root, end.size));
  if (leaves.length !== pageCount || document.getPageCount() !== pageCount) return null;
  return {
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
