import type { PdfObjects } from "../objects/reader/pdfObjects";
import {
  dictValue,
  isDictValue,
  isRefValue,
  nameValue,
  type PdfDict,
  type PdfRef,
  type PdfValue,
  refValue,
} from "../objects/syntax/pdfValue";
import type { CopyItem } from "../security/document-security/fileWriter";
import { nearestValue, withAncestors } from "./page-readers/inheritance";

/** What pages can have from the tree above them. */
export const INHERITED_KEYS = ["Resources", "MediaBox", "CropBox", "Rotate"];

/** What an update writes to give a file its pages back. */
export interface FoundTree {
  readonly items: readonly CopyItem[];
  readonly root: PdfRef;
}

interface Found {
  readonly ref: PdfRef;
  readonly dict: PdfDict;
}

/**
 * A page tree for a file whose own leads to no page, as references that were exchanged do: the largest tree that stands in
 * the file, or a new one of all pages. Also for one whose catalogue or trunk is no object of its own, where nothing could
 * be saved. Null for any other file, and for one that has no pages.
 */
export function lostPageTree(objects: PdfObjects, firstFree: () => number): FoundTree | null {
  const root = objects.trailer?.entries.get("Root");
  const catalogue = objects.dict(root);
  const pages = catalogue?.entries.get("Pages");
  const isSound = isRefValue(root) && isRefValue(pages);
  if (leadsToPage(objects, pages)) return isSound ? null : ownTree(catalogue!, root!, firstFree());

  const found = objects.objectNumbers().flatMap(({ num, gen }): Found[] => {
    const dict = objects.dict(objects.get(num));
    return dict ? [{ ref: refValue(num, gen), dict }] : [];
  });
  const ofType = (type: string) => found.filter(({ dict }) => objects.name(dict.entries.get("Type")) === type);
  const catalogues = ofType("Catalog");
  const stored = catalogues.find(({ ref }) => isRefValue(root) && ref.num === root.num) ?? catalogues.at(-1);
  const free = firstFree();
  const newRoot = stored?.ref ?? refValue(free + 1);
  const withTrunk = (trunk: PdfRef, items: readonly CopyItem[]): FoundTree => {
    const entries = new Map(stored?.dict.entries ?? [["Type", nameValue("Catalog")]]);
    return { items: [...items, itemOf(newRoot, entries.set("Pages", trunk))], root: newRoot };
  };

  const sizes = ofType("Pages").map(({ ref }) => ({ ref, size: countPages(objects, ref) }));
  const largest = sizes.reduce((one, other) => (other.size > one.size ? other : one), { ref: newRoot, size: 0 });
  if (largest.size > 0) return withTrunk(largest.ref, []);
  const pagesOfAll = ofType("Page");
  // Of a page that was damaged itself, what it is may be lost.
  const lost = pagesOfAll.length > 0 ? pagesOfAll : found.filter(({ dict }) => looksLikePage(dict));
  if (lost.length === 0) return null;
  const trunk = refValue(free);
  const leaves = lost.map(({ ref, dict }) => {
    const entries = new Map(dict.entries).set("Parent", trunk);
    for (const key of INHERITED_KEYS) {
      const value = nearestValue(withAncestors(objects, dict, ref), key);
      if (value !== undefined) entries.set(key, value);
    }
    return itemOf(ref, entries);
  });
  const tree: [string, PdfValue][] = [
    ["Type", nameValue("Pages")],
    ["Kids", lost.map(({ ref }) => ref)],
    ["Count", lost.length],
  ];
  return withTrunk(trunk, [...leaves, itemOf(trunk, new Map(tree))]);
}

function itemOf({ num, gen }: PdfRef, entries: ReadonlyMap<string, PdfValue>): CopyItem {
  return { num, gen, value: dictValue(new Map(entries)) };
}

/** The catalogue and the trunk as objects of their own. */
function ownTree(catalogue: PdfDict, root: PdfValue, free: number): FoundTree {
  const pages = catalogue.entries.get("Pages")!;
  const trunk = isRefValue(pages) ? pages : refValue(free);
  const newRoot = isRefValue(root) ? root : refValue(free + 1);
  const items = [itemOf(newRoot, new Map(catalogue.entries).set("Pages", trunk))];
  return { items: isDictValue(pages) ? [...items, itemOf(trunk, pages.entries)] : items, root: newRoot };
}

/** Whether the renderer would show something else as a page: it takes any object that it is led to. */
function isOtherThing(objects: PdfObjects, { entries, stream }: PdfDict): boolean {
  if (stream) return true;
  const type = objects.name(entries.get("Type"));
  if (type === undefined || type === "Page") return false;
  return type === "Catalog" || !(entries.has("Contents") || entries.has("MediaBox"));
}

function looksLikePage({ entries, stream }: PdfDict): boolean {
  return !stream && !entries.has("Type") && !entries.has("Kids") && entries.has("MediaBox") && entries.has("Contents");
}

function leadsToPage(objects: PdfObjects, trunk: PdfValue | undefined): boolean {
  return countPages(objects, trunk, 1) > 0;
}

/** The pages of a tree, up to so many. */
function countPages(objects: PdfObjects, trunk: PdfValue | undefined, most = Number.POSITIVE_INFINITY): number {
  const pending = [trunk];
  const seen = new Set<number>();
  let count = 0;
  while (pending.length > 0 && count < most) {
    const node = pending.pop();
    const dict = objects.dict(node);
    if (!dict || (isRefValue(node) && seen.has(node.num))) continue;
    if (isRefValue(node)) seen.add(node.num);
    const kids = objects.array(dict.entries.get("Kids"));
    if (kids) for (const kid of kids.toReversed()) pending.push(kid);
    else if (!isOtherThing(objects, dict)) count++;
  }
  return count;
}
