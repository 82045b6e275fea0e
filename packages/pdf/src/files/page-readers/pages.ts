/*
 * Turns a document's page tree into records of what each page shows: visible area, rotation, unit
 * and reference. The walk starts at the trailer's Root, carries the dictionaries above each node
 * along, and hands that chain to the record builder, so inherited entries come from the path
 * taken. Reading the boxes of a single page climbs the Parent entries instead. Both ways share the
 * helpers that turn a missing, malformed or empty box into null.
 */
import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { writtenRotation } from "@quorvel/core/geometry/page";
import { rectFromArray, rectIntersection } from "@quorvel/core/geometry/rect";
import type { PdfObjects } from "../../objects/reader/pdfObjects";
import { isRefValue, type PdfDict, type PdfRef, type PdfValue } from "../../objects/syntax/pdfValue";
import { nearestValue, type ObjectRef, withAncestors } from "./inheritance";

/** A page's boxes; the media and the crop box may be inherited. */
export interface PageBoxes {
  readonly mediaBox: Rect | null;
  readonly cropBox: Rect | null;
  readonly bleedBox: Rect | null;
  readonly trimBox: Rect | null;
  readonly artBox: Rect | null;
  readonly userUnit: number | null;
}

export interface PageEntry {
  /** The part of the page that is shown: x1, y1, x2, y2. */
  readonly view: readonly [number, number, number, number];
  readonly rotate: PageRotation;
  readonly userUnit: number;
  readonly ref: ObjectRef;
}

const MAX_TREE_DEPTH = 64;
/**
 * Shown when a page has no usable media box, even if it has a crop box.
 */
const US_LETTER: Rect = { x1: 0, y1: 0, x2: 612, y2: 792 };

export function pageBoxesOf(reader: PdfObjects, ref: ObjectRef): PageBoxes | null {
  const page = reader.dict(reader.get(ref.num));
  if (!page) return null;
  // The nearest entry that isn't null decides: if it is malformed the box is null, and no node
  // further up is asked.
  const inherited = (key: string) => readBox(reader, nearestValue(withAncestors(reader, page, ref), key));
  const own = (key: string) => readBox(reader, page.entries.get(key));
  return {
    mediaBox: inherited("MediaBox"),
    cropBox: inherited("CropBox"),
    bleedBox: own("BleedBox"),
    trimBox: own("TrimBox"),
    artBox: own("ArtBox"),
    userUnit: userUnitOf(reader, page),
  };
}

/** The record of the page at the end of `chain`, the dictionaries from the page tree's root down to it. */
export function pageEntryOf(reader: PdfObjects, chain: readonly PdfDict[], { num, gen }: ObjectRef): PageEntry {
  // The chain runs from the root down, but the search for a value stops at the first hit, so the
  // page itself has to come first.
  const nearestFirst = chain.toReversed();
  const media = readBox(reader, nearestValue(nearestFirst, "MediaBox"));
  const crop = readBox(reader, nearestValue(nearestFirst, "CropBox"));
  // A media box 0 0 612 792 with a crop box 100 100 700 900 shows 100 100 612 792. If the two
  // don't overlap, the whole media box is shown.
  const { x1, y1, x2, y2 } = (media && crop && intersectBoxes(crop, media)) ?? media ?? US_LETTER;
  return {
    view: [x1, y1, x2, y2],
    rotate: writtenRotation(reader.number(nearestValue(nearestFirst, "Rotate"))),
    userUnit: userUnitOf(reader, nearestFirst[0]) ?? 1,
    ref: { num, gen },
  };
}

/**
 * Lists the pages in order, or gives null when the page tree is broken or holds another number of pages. The walk
 * pauses whenever `sliceMs` are spent; resume it after `yieldToLoop`, so that a long page tree doesn't block input.
 */
export function* walkPageList(
  reader: PdfObjects,
  expectedPages: number,
  sliceMs: number,
): Generator<void, PageEntry[] | null, void> {
  const root = reader.dict(reader.trailer?.entries.get("Root"))?.entries.get("Pages");
  if (!isRefValue(root)) return null;
  const pages: PageEntry[] = [];
  const seen = new Set<number>();
  const waiting: { readonly ref: PdfRef; readonly ancestors: readonly PdfDict[] }[] = [{ ref: root, ancestors: [] }];
  let sliceEnd = performance.now() + sliceMs;
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    if (performance.now() >= sliceEnd) {
      yield;
      sliceEnd = performance.now() + sliceMs;
    }
    const { ref, ancestors } = next;
    const node = reader.dict(ref);
    // A node met twice, be it a loop or a shared subtree, gives up the whole list, since the
    // positions of the pages would be in doubt.
    if (!node || seen.has(ref.num) || ancestors.length === MAX_TREE_DEPTH) return null;
    seen.add(ref.num);
    const chain = [...ancestors, node];
    if (isPage(reader, node)) {
      // Stops at the first page too many instead of walking the rest of the tree.
      if (pages.length === expectedPages) return null;
      pages.push(pageEntryOf(reader, chain, ref));
      continue;
    }
    const kids = reader.array(node.entries.get("Kids")) ?? [];
    if (!kids.every(isRefValue)) return null;
    // The stack hands out what was pushed last, so kids A, B, C go in as C, B, A; A's whole
    // subtree is then listed before B.
    for (const kid of kids.toReversed()) waiting.push({ ref: kid, ancestors: chain });
  }
  return pages.length === expectedPages ? pages : null;
}

function isPage(reader: PdfObjects, { entries }: PdfDict): boolean {
  // A node typed Page is a leaf even if it has Kids; without Kids any node is one, whatever its
  // type.
  return reader.name(entries.get("Type")) === "Page" || !entries.has("Kids");
}

function readBox(reader: PdfObjects, value: PdfValue | undefined): Rect | null {
  const numbers = (reader.array(value) ?? []).slice(0, 4).map((member) => reader.number(member));
  if (numbers.length < 4 || !numbers.every((number) => number !== undefined)) return null;
  return withArea(rectFromArray(numbers));
}

function intersectBoxes(a: Rect, b: Rect): Rect | null {
  return withArea(rectIntersection(a, b));
}

function withArea(box: Rect | null): Rect | null {
  // A box without width or height counts as none, so callers fall back to another.
  return box && box.x2 > box.x1 && box.y2 > box.y1 ? box : null;
}

function userUnitOf(reader: PdfObjects, page: PdfDict): number | null {
  const unit = reader.number(page.entries.get("UserUnit"));
  return unit !== undefined && unit > 0 ? unit : null;
}
