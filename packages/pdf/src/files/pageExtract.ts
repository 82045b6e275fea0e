import { joinBytes } from "@quorvel/core/bytes";
import {
  dictValue,
  isDictValue,
  isRefValue,
  nameValue,
  type PdfDict,
  type PdfValue,
  refValue,
} from "../objects/syntax/pdfValue";
import { pdfValueText } from "../security/document-security/pdfValueText";
import { blobByteReader } from "./byte-ranges/blobs";
import type { BlobLike } from "./byte-ranges/ranges";
import { EMPTY_APPEARANCE, MarkupCollection } from "./page-extract/markupCollection";
import { type ObjectSpan, writeMinimalPdf } from "./page-extract/minimalPdf";
import { PageWalk, type WalkedPage } from "./page-extract/pageWalk";
import { ObjectLookup } from "./ranged-reader/lookup";
import { openRangedState } from "./ranged-reader/open";
import { MARKUP_FILE_LIMITS } from "./ranged-reader/rangedReaderLimits";
import type { RangedReaderState } from "./ranged-reader/rangedReaderState";
import { highestNumber, openSmallFile } from "./ranged-reader/smallFile";

/** The catalog's entry for the XFDF elements of a drawing that are no markups: they are read with the markups. */
export const OTHER_XFDF_KEY = "QuorvelXFDFOther";

const MAX_PAGES = 50_000;
const BLANK_PAGE_BOX = [0, 0, 612, 792];

/** Page indexes; `to` is excluded. */
export interface PageRange {
  readonly from: number;
  readonly to: number;
}

export interface MarkupFileOptions {
  /** Entries of the catalogue to take over. */
  readonly catalogKeys?: readonly string[];
  /** For whoever asks for the catalogue alone: a page may have thousands of annotations. */
  readonly leavesMarkups?: boolean;
}

/** A small stand-alone PDF of some pages' annotations. */
export interface MarkupFile {
  readonly bytes: Uint8Array;
  /** Its page count: the pages before the range are in it too, blank. */
  readonly pages: number;
  readonly annotations: number;
  /** Bytes newly fetched for it. */
  readonly fetched: number;
  /** False when something was left out. */
  readonly complete: boolean;
}

/** Null for an empty range, and for a file whose pages can't be found. */
export async function markupFile(
  state: RangedReaderState,
  { from, to }: PageRange,
  { catalogKeys = [], leavesMarkups = false }: MarkupFileOptions = {},
): Promise<MarkupFile | null> {
  const first = Math.max(0, Math.floor(from));
  const end = Math.min(Math.floor(to), first + state.limits.maxMarkupPages);
  if (!(first < end && end <= MAX_PAGES)) return null;
  const lookup = new ObjectLookup(state);
  const markups = new MarkupCollection(state, lookup);
  const root = state.trailer?.entries.get("Root");
  const catalog = isRefValue(root) ? await lookup.get(root.num) : undefined;
  const tree = isDictValue(catalog) ? catalog.entries.get("Pages") : undefined;
  if (!isDictValue(catalog) || !isRefValue(tree)) return null;
  const walk = new PageWalk(state, lookup, first, end);
  await walk.visit(tree);
  if (walk.pages.length === 0) return null;

  const pages: NewPage[] = [];
  for (const page of walk.pages) {
    pages.push({ ...page, annotations: leavesMarkups ? [] : await markups.takeAnnotations(page.dict) });
  }
  for (const { dict } of pages) {
    await markups.takeValue(dict.entries.get("VP") ?? null, state.limits.maxBytesPerMarkup);
  }
  const kept = new Map<string, PdfValue>();
  for (const key of catalogKeys) {
    const value = /^[A-Za-z0-9]{1,64}$/.test(key) ? catalog.entries.get(key) : undefined;
    if (value === undefined) continue;
    kept.set(key, value);
    await markups.takeValue(value, state.limits.maxMarkupBytes);
    if (key === "PageLabels") await markups.takePageLabels(value);
  }
  await markups.addPlaceholders();
  const info = await lookup.resolve(state.trailer?.entries.get("Info"));
  const producer = isDictValue(info) ? await lookup.resolve(info.entries.get("Producer")) : undefined;

  const collected = state.security ? plainObjects(state, markups.objects) : markups.objects;
  const objects = new Map([...collected, ...markups.placeholders]);
  return {
    bytes: assemble(objects, highestNumber([...objects.keys(), ...state.entries.keys()]) + 1, pages, kept, producer),
    pages: pages.at(-1)!.index + 1,
    annotations: markups.annotations,
    fetched: markups.fetchedBytes,
    complete: markups.isComplete && walk.isWhole,
  };
}

interface NewPage extends WalkedPage {
  readonly annotations: PdfValue[];
}

/**
 * Numbers the new objects from `next` on: the catalogue, the page tree's only node, the file's information and the pages.
 * What some annotations mean depends on the program that wrote them.
 */
function assemble(
  objects: Map<number, ObjectSpan>,
  next: number,
  pages: readonly NewPage[],
  catalogEntries: ReadonlyMap<string, PdfValue>,
  producer: PdfValue = null,
): Uint8Array {
  const add = (num: number, entries: Iterable<readonly [string, PdfValue]>) => {
    const text = pdfValueText(dictValue(new Map(entries)));
    objects.set(num, { gen: 0, bytes: new TextEncoder().encode(text), wrapped: false });
  };
  const [tree, info, firstPage] = [next + 1, next + 2, next + 3];
  const found = new Map(pages.map((page) => [page.index, page]));
  const refs: PdfValue[] = [];
  for (let index = 0; index <= pages.at(-1)!.index; index++) {
    refs.push(refValue(firstPage + index));
    add(firstPage + index, [["Type", nameValue("Page")], ["Parent", refValue(tree)], ...pageEntries(found.get(index))]);
  }
  add(tree, [
    ["Type", nameValue("Pages")],
    ["Count", refs.length],
    ["Kids", refs],
  ]);
  add(info, [["Producer", producer]]);
  add(next, [["Type", nameValue("Catalog")], ["Pages", refValue(tree)], ...catalogEntries]);
  return writeMinimalPdf(objects, `/Size ${firstPage + refs.length} /Root ${next} 0 R /Info ${info} 0 R`);
}

function pageEntries(page: NewPage | undefined): [string, PdfValue][] {
  if (!page) return [["MediaBox", BLANK_PAGE_BOX]];
  const entries: [string, PdfValue][] = Object.entries(page.geometry);
  const userUnit = page.dict.entries.get("UserUnit");
  const viewports = page.dict.entries.get("VP");
  if (typeof userUnit === "number" && Number.isFinite(userUnit)) entries.push(["UserUnit", userUnit]);
  if (viewports !== undefined) entries.push(["VP", viewports]);
  entries.push(["Annots", page.annotations]);
  return entries;
}

/** Objects of an encrypted file as a plain file holds them. */
function plainObjects(
  state: RangedReaderState,
  objects: ReadonlyMap<number, ObjectSpan>,
): ReadonlyMap<number, ObjectSpan> {
  const plain = new Map<number, ObjectSpan>();
  for (const [num, span] of objects) {
    const file = openSmallFile(state, new Map([[num, span]]));
    const value = file.get(num);
    if (value === undefined) continue;
    const bytes = isDictValue(value) && value.stream ? streamText(value, file.rawStreamData(value)) : valueBytes(value);
    plain.set(num, { gen: span.gen, bytes, wrapped: false });
  }
  return plain;
}

function streamText({ entries }: PdfDict, data: Uint8Array | null): Uint8Array {
  if (!data) return EMPTY_APPEARANCE;
  const head = valueBytes(dictValue(new Map(entries).set("Length", data.length)));
  const encoder = new TextEncoder();
  return joinBytes([head, encoder.encode("\nstream\n"), data, encoder.encode("\nendstream")]);
}

function valueBytes(value: PdfValue): Uint8Array {
  return new TextEncoder().encode(pdfValueText(value));
}

export interface MarkupFileBytes {
  readonly bytes: Uint8Array;
  /** They are a small file of the markups alone. */
  readonly ranged: boolean;
}

/**
 * The bytes to read a drawing's markups from. A file is read by ranges, and whole unless every markup of every page
 * came that way: a markup missing here would be deleted by the next save.
 */
export async function markupFileBytes(
  drawing: Uint8Array | BlobLike,
  pageCount: number,
  readWhole: () => Promise<Uint8Array>,
): Promise<MarkupFileBytes> {
  if (drawing instanceof Uint8Array) return { bytes: drawing, ranged: false };
  const file = pageCount <= MAX_PAGES ? await allMarkups(drawing, pageCount) : null;
  if (file?.complete && file.pages === pageCount) return { bytes: file.bytes, ranged: true };
  return { bytes: await readWhole(), ranged: false };
}

async function allMarkups(drawing: BlobLike, pageCount: number): Promise<MarkupFile | null> {
  try {
    const state = await openRangedState(blobByteReader(drawing), MARKUP_FILE_LIMITS);
    return state && (await markupFile(state, { from: 0, to: pageCount }, { catalogKeys: [OTHER_XFDF_KEY] }));
  } catch {
    return null; // a range that can't be read: reading the whole file tells why
  }
}
