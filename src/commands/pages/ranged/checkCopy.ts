import { blobByteReader } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { type CopiedObject, ValueCopier } from "@quorvel/pdf/files/page-copy/objectCopier";
import { openRangedSource } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { type PageLeaf, pageTreeLeaves } from "@quorvel/pdf/files/page-copy/pageTree";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { MARKUP_FILE_LIMITS, type RangedReaderLimits } from "@quorvel/pdf/files/ranged-reader/rangedReaderLimits";
import type { PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import {
  dictValue,
  isDictValue as isDict,
  isRefValue as isRef,
  nameValue,
  refValue,
} from "@quorvel/pdf/objects/syntax/pdfValue";
import { CATALOG, FIRST_PAGE, joinedParts, NewFile, PAGE_TREE } from "./newFile";

/** These lead to other pages, or to what isn't looked through. */
const LEFT_BEHIND: ReadonlySet<string> = new Set(["Parent", "StructParents", "B", "Thumb"]);
/** What the copy keeps of the pages that nobody asked for. */
const SKELETON: ReadonlySet<string> = new Set(["Annots", "MediaBox", "CropBox", "Rotate", "Type"]);
/** Pictures and embedded fonts have no text that anybody could read. */
const EMPTIED = /\/Subtype \/(?:Image|Type1C|CIDFontType0C|OpenType)\b|\/Length[123] /;

/** A drawing with an update laid over it. */
export interface UpdatedFile extends BlobLike {
  /** The size of the file that was there before. */
  readonly baseSize?: number;
}

export interface CheckCopy {
  readonly bytes: Uint8Array;
  /** The number that an object of the copy has in the drawing. */
  readonly realNumber: (num: number) => number;
}

/**
 * Copies all text that a big drawing holds on chosen pages and beside its pages, so that it can be looked through without
 * reading the rest. Null when older states of the drawing are still in the file, and when it can't be read like this.
 */
export async function rangedPageCopy(file: UpdatedFile, pages: readonly number[]): Promise<CheckCopy | null> {
  try {
    return await copyForCheck(file, new Set(pages), MARKUP_FILE_LIMITS);
  } catch {
    return null; // whoever asked reads the whole file, and hears there what is wrong with it
  }
}

async function copyForCheck(
  file: UpdatedFile,
  chosen: ReadonlySet<number>,
  limits: Partial<RangedReaderLimits>,
): Promise<CheckCopy | null> {
  const opened = await openRangedSource(file, limits);
  const trailer = opened?.rf.isIndexWhole ? opened.rf.trailer : null;
  const root = trailer?.entries.get("Root");
  if (!opened || !trailer || !isRef(root) || !(await isFirstState(file, limits))) return null;
  const { source } = opened;
  const catalog = (await source.get(root.num))?.value;
  const top = isDict(catalog) ? catalog.entries.get("Pages") : null;
  if (!isDict(catalog) || !isRef(top)) return null;
  const { leaves, tree } = await pageTreeLeaves(source, top);
  if (leaves.length === 0) return null;

  const targets = new Map(leaves.map(({ num }, index) => [num, refValue(FIRST_PAGE + index)]));
  const copier = new ValueCopier(source, FIRST_PAGE + leaves.length, targets, new Set([...tree, root.num]));
  const copied = leaves.map((leaf, index) => copier.rewrite(pageEntries(leaf, chosen.has(index))));
  const kept = [...catalog.entries].filter(([key]) => !["Type", "Pages", "StructTreeRoot"].includes(key));
  const rest = copier.rewrite(dictValue(new Map(kept)));
  const info = trailer.entries.get("Info");
  const infoNum = isRef(info) ? copier.alloc(info.num) : null;
  await copier.drain();

  const written = new NewFile();
  const entriesOf = (value: PdfValue) => (isDict(value) ? value.entries : []);
  const node = (type: string, entries: Iterable<readonly [string, PdfValue]>) =>
    dictValue(new Map<string, PdfValue>([["Type", nameValue(type)], ...entries]));
  written.value(CATALOG, node("Catalog", [["Pages", refValue(PAGE_TREE)], ...entriesOf(rest)]));
  const kids = [...targets.values()];
  written.value(
    PAGE_TREE,
    node("Pages", [
      ["Kids", kids],
      ["Count", kids.length],
    ]),
  );
  for (const [index, page] of copied.entries()) {
    written.value(FIRST_PAGE + index, node("Page", [...entriesOf(page), ["Parent", refValue(PAGE_TREE)]]));
  }
  for (const object of copier.objects) {
    const isEmptied = object.stream !== undefined && EMPTIED.test(object.text);
    written.object(isEmptied ? emptied(object) : object);
  }
  const parts = written.finish(copier.next, infoNum === null ? "" : ` /Info ${infoNum} 0 R`);
  const real = new Map([...copier.map].map(([old, num]) => [num, old]));
  for (const [old, { num }] of targets) real.set(num, old);
  return { bytes: await joinedParts(parts), realNumber: (num) => real.get(num) ?? num };
}

/** Of a file with an update over it, the one before has to be as it was first written. */
async function isFirstState(file: UpdatedFile, limits: Partial<RangedReaderLimits>): Promise<boolean> {
  const { baseSize = file.size } = file;
  const before = { size: baseSize, slice: (start: number, end: number) => file.slice(start, Math.min(end, baseSize)) };
  const reader = await RangedPdfReader.open(blobByteReader(before), limits);
  return reader?.trailer?.entries.has("Prev") === false;
}

function pageEntries({ dict, inherited }: PageLeaf, isChosen: boolean): PdfValue {
  const entries = [...inherited, ...dict.entries].filter(
    ([key]) => !LEFT_BEHIND.has(key) && (isChosen || SKELETON.has(key)),
  );
  return dictValue(new Map(entries));
}

function emptied({ num, text }: CopiedObject): CopiedObject {
  return { num, text: text.replace(/\/Length \d+/, "/Length 0"), stream: { parts: [], length: 0 } };
}
