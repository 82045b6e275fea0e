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
    return dict && !dict.stream ? [{ ref: refValue(num, gen), dict }] : [];
  });
  const free = firstFree();
  const trunk = largestTree(objects, found);
  const tree = trunk ? { items: [], trunk } : newTree(objects, found, refValue(free));
  if (!tree) return null;
  const former = formerCatalogue(objects, found, root);
  const newRoot = former?.ref ?? refValue(free + 1);
  const entries = new Map(former?.dict.entries).set("Type", nameValue("Catalog")).set("Pages", tree.trunk);
  return { items: [...tree.items, itemOf(newRoot, entries)], root: newRoot };
}

function isOfType(objects: PdfObjects, { dict }: Found, type: string): boolean {
  return objects.name(dict.entries.get("Type")) === type;
}

/** Whatever it says that it is. */
function isCatalogue({ dict }: Found): boolean {
  return dict.entries.has("Pages");
}

function formerCatalogue(objects: PdfObjects, found: readonly Found[], root: PdfValue | undefined): Found | undefined {
  const all = [...found.filter((one) => isOfType(objects, one, "Catalog")), ...found.filter(isCatalogue)];
  return all.find(({ ref }) => isRefValue(root) && ref.num === root.num) ?? all.at(-1);
}

/** Null where no tree leads to a page. */
function largestTree(objects: PdfObjects, found: readonly Found[]): PdfRef | null {
  let largest = { ref: null as PdfRef | null, size: 0 };
  for (const one of found) {
    const size = isOfType(objects, one, "Pages") ? countPages(objects, one.ref) : 0;
    if (size > largest.size) largest = { ref: one.ref, size };
  }
  return largest.ref;
}

/** The entries of a page for another place in the tree, with all that it has from those above it. */
export function pageEntriesBelow(
  parent: PdfRef,
  objects: PdfObjects,
  page: PdfDict,
  ref: PdfRef,
): Map<string, PdfValue> {
  const entries = new Map(page.entries).set("Parent", parent);
  for (const key of INHERITED_KEYS) {
    const value = nearestValue(withAncestors(objects, page, ref), key);
    if (value !== undefined) entries.set(key, value);
  }
  return entries;
}

/** Of all pages, in the order of their numbers; null where there are none. */
function newTree(objects: PdfObjects, found: readonly Found[], trunk: PdfRef) {
  const certain = found.filter((one) => isOfType(objects, one, "Page") && !isCatalogue(one));
  // Of a page that was damaged itself, what it is may be lost.
  const pages = certain.length > 0 ? certain : found.filter(({ dict }) => looksLikePage(dict));
  if (pages.length === 0) return null;
  const leaves = pages.map(({ ref, dict }) => itemOf(ref, pageEntriesBelow(trunk, objects, dict, ref)));
  const entries: [string, PdfValue][] = [
    ["Type", nameValue("Pages")],
    ["Kids", pages.map(({ ref }) => ref)],
    ["Count", pages.length],
  ];
  return { items: [...leaves, itemOf(trunk, new Map(entries))], trunk };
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
export function isOtherThing(objects: PdfObjects, { entries, stream }: PdfDict): boolean {
  if (stream) return true;
  const type = objects.name(entries.get("Type"));
  if (type === undefined || type === "Page") return false;
  return type === "Catalog" || !(entries.has("Contents") || entries.has("MediaBox"));
}

function looksLikePage({ entries }: PdfDict): boolean {
  return !entries.has("Type") && !entries.has("Kids") && entries.has("MediaBox") && entries.has("Contents");
}

export function hasPages(objects: PdfObjects): boolean {
  return leadsToPage(objects, objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages"));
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
