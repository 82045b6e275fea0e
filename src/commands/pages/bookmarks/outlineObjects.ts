/** The bookmarks of a file that is changed object by object, because it is too big to be read whole. */

import { itemDestinationPage, type NamedDestinations, readNamedDests } from "@quorvel/pdf/files/page-copy/destinations";
import { type PageCopySource, resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { pdfTextString } from "@quorvel/pdf/files/page-copy/textStrings";
import type { PdfDict, PdfRef, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import {
  dictValue,
  isDictValue as isDict,
  isRefValue as isRef,
  nameValue,
  refValue,
} from "@quorvel/pdf/objects/syntax/pdfValue";

const OUTLINE_LIMITS = { items: 20_000, depth: 32 } as const;

/** These entries say where a bookmark stands among the others. */
const PLACE_KEYS: ReadonlySet<string> = new Set(["Parent", "Prev", "Next", "First", "Last", "Count"]);
/** What a brought bookmark keeps beside its title: its colour and style. */
const LOOK_KEYS = ["Title", "C", "F"];

/** An object as it is to be written. */
export interface ObjectValue extends Pick<PdfRef, "num" | "gen"> {
  readonly value: PdfValue;
}

interface Bookmark {
  readonly ref: PdfRef;
  readonly entries: ReadonlyMap<string, PdfValue>;
  /** The object of the page that it leads to. */
  readonly page: number | null;
  readonly kids: readonly Bookmark[];
}

/**
 * What to write once pages are gone: their bookmarks go too, and those below them move up. Nothing when all stay, and when
 * the bookmarks can't be followed.
 */
export async function pruneBookmarks(
  source: PageCopySource,
  catalog: PdfDict,
  removed: ReadonlySet<number>,
  named: NamedDestinations | null,
): Promise<{ readonly objects: readonly ObjectValue[]; readonly dropped: number }> {
  const root = catalog.entries.get("Outlines");
  const outline = await resolveValue(source, root);
  const items = isRef(root) && isDict(outline) ? await readBookmarks(source, outline, named) : null;
  const isGone = ({ page }: Bookmark) => page !== null && removed.has(page);
  const kept = items?.flatMap((item) => withoutBookmarks(item, isGone)) ?? [];
  const dropped = countOf(items ?? []) - countOf(kept);
  if (!isRef(root) || !isDict(outline) || dropped === 0) return { objects: [], dropped: 0 };
  const entries = new Map([...outline.entries].filter(([key]) => !PLACE_KEYS.has(key)));
  if (!entries.has("Type")) entries.set("Type", nameValue("Outlines"));
  addKids(entries, kept, visibleCount(kept));
  return { objects: [...placed(kept, root), { ...root, value: dictValue(entries) }], dropped };
}

export interface BroughtBookmarks {
  readonly objects: readonly ObjectValue[];
  /** What they hang on: a bookmark with the title given, or an outline of their own. Null when there are none. */
  readonly top: ObjectValue | null;
  /** The next free number. */
  readonly next: number;
}

export interface BringOptions {
  /** The new number of each page that was copied, by its old one. */
  readonly pages: ReadonlyMap<number, number>;
  /** Of the bookmark that gathers the others; without one they make an outline. */
  readonly title: string | null;
  readonly firstPage: number;
  readonly next: number;
}

/** Copies the bookmarks that lead to copied pages. */
export async function bringBookmarks(
  source: PageCopySource,
  catalog: PdfDict,
  { pages, title, firstPage, next }: BringOptions,
): Promise<BroughtBookmarks> {
  const outline = await resolveValue(source, catalog.entries.get("Outlines"));
  const hasNames = ["Dests", "Names"].some((key) => catalog.entries.has(key));
  const items = isDict(outline)
    ? await readBookmarks(source, outline, hasNames ? await readNamedDests(source, catalog) : null)
    : null;
  const isLeft = ({ page }: Bookmark) => page === null || !pages.has(page);
  const kept = items?.flatMap((item) => withoutBookmarks(item, isLeft)) ?? [];
  if (kept.length === 0) return { objects: [], top: null, next };

  let free = next;
  const top = refValue(free++);
  const renumbered = (item: Bookmark): Bookmark => {
    const ref = refValue(free++);
    const look = LOOK_KEYS.flatMap((key): [string, PdfValue][] => {
      const value = item.entries.get(key);
      return value === undefined || isRef(value) ? [] : [[key, value]];
    });
    const count = item.entries.get("Count") ?? 0;
    const entries = new Map([...look, ["Dest", wholePage(pages.get(item.page!)!)] as const, ["Count", count] as const]);
    return { ...item, ref, entries, kids: item.kids.map(renumbered) };
  };
  const brought = kept.map(renumbered);
  const entries = new Map<string, PdfValue>(
    title === null
      ? [["Type", nameValue("Outlines")]]
      : [
          ["Title", pdfTextString(title)],
          ["Dest", wholePage(firstPage)],
        ],
  );
  const count = visibleCount(brought);
  addKids(entries, brought, title === null ? count : -count);
  return {
    objects: placed(brought, top),
    top: { ...top, value: dictValue(entries) },
    next: free,
  };
}

/** The bookmarks of an outline that was brought without a title, to be linked one after the other. */
export function bookmarksApart({ objects, top, next }: BroughtBookmarks): BroughtBookmarks[] {
  const isFirstLevel = ({ value }: ObjectValue) => {
    const parent = isDict(value) ? value.entries.get("Parent") : null;
    return isRef(parent) && parent.num === top?.num;
  };
  const below = objects.filter((object) => !isFirstLevel(object));
  return objects.filter(isFirstLevel).map((item, index) => ({ objects: index === 0 ? below : [], top: item, next }));
}

/** What to write for a gathering bookmark to stand behind the last one. Changes the catalog of a drawing without any. */
export async function linkBroughtBookmarks(
  source: PageCopySource,
  catalog: Map<string, PdfValue>,
  { objects, top }: BroughtBookmarks,
  newRef: () => PdfRef,
): Promise<ObjectValue[]> {
  if (!top || !isDict(top.value)) return [];
  const topRef = refValue(top.num, top.gen);
  const stored = catalog.get("Outlines");
  const outline = await resolveValue(source, stored);
  const root = isRef(stored) && isDict(outline) ? stored : newRef();
  const entries = new Map(isDict(outline) ? outline.entries : []);
  const gathering = new Map(top.value.entries).set("Parent", root);
  const written = [...objects];

  const last = entries.get("Last");
  const before = await resolveValue(source, last);
  if (isRef(last) && isDict(before)) {
    gathering.set("Prev", last);
    written.push({ ...last, value: dictValue(new Map(before.entries).set("Next", topRef)) });
  }
  const count = entries.get("Count");
  if (!entries.has("Type")) entries.set("Type", nameValue("Outlines"));
  if (!isRef(entries.get("First"))) entries.set("First", topRef);
  entries.set("Last", topRef);
  const shown = [count, gathering.get("Count")].map((value) => (typeof value === "number" ? Math.max(value, 0) : 0));
  entries.set("Count", shown[0] + shown[1] + 1);
  catalog.set("Outlines", root);
  return [...written, { ...topRef, value: dictValue(gathering) }, { ...root, value: dictValue(entries) }];
}

/** Null for bookmarks that go in a circle, and for too many of them. */
async function readBookmarks(
  source: PageCopySource,
  outline: PdfDict,
  named: NamedDestinations | null,
): Promise<Bookmark[] | null> {
  const seen = new Set<number>();
  const readLevel = async (first: PdfValue | undefined, depth: number): Promise<Bookmark[] | null> => {
    const items: Bookmark[] = [];
    for (let ref = first; isRef(ref); ) {
      if (seen.has(ref.num) || seen.size === OUTLINE_LIMITS.items || depth > OUTLINE_LIMITS.depth) return null;
      seen.add(ref.num);
      const item = await resolveValue(source, ref);
      const kids = isDict(item) ? await readLevel(item.entries.get("First"), depth + 1) : null;
      if (!isDict(item) || !kids) return null;
      const entries = new Map(item.entries);
      for (const key of LOOK_KEYS) {
        const look = isRef(entries.get(key)) ? await resolveValue(source, entries.get(key)) : undefined;
        if (look !== undefined) entries.set(key, look);
      }
      items.push({ ref, entries, page: await itemDestinationPage(source, item, named), kids });
      ref = item.entries.get("Next");
    }
    return items;
  };
  return readLevel(outline.entries.get("First"), 0);
}

/** The bookmark, or in its place what is left of those below it. */
function withoutBookmarks(item: Bookmark, isGone: (item: Bookmark) => boolean): Bookmark[] {
  const kids = item.kids.flatMap((kid) => withoutBookmarks(kid, isGone));
  return isGone(item) ? kids : [{ ...item, kids }];
}

function countOf(items: readonly Bookmark[]): number {
  return items.reduce((sum, { kids }) => sum + 1 + countOf(kids), 0);
}

function isOpen({ entries }: Bookmark): boolean {
  const count = entries.get("Count");
  return typeof count === "number" && count > 0;
}

function visibleCount(items: readonly Bookmark[]): number {
  return items.reduce((sum, item) => sum + 1 + (isOpen(item) ? visibleCount(item.kids) : 0), 0);
}

function placed(items: readonly Bookmark[], parent: PdfRef): ObjectValue[] {
  return items.flatMap((item, index) => {
    const entries = new Map([...item.entries].filter(([key]) => !PLACE_KEYS.has(key)));
    entries.set("Parent", parent);
    if (index > 0) entries.set("Prev", items[index - 1].ref);
    if (index < items.length - 1) entries.set("Next", items[index + 1].ref);
    const count = visibleCount(item.kids);
    addKids(entries, item.kids, isOpen(item) ? count : -count);
    return [{ ...item.ref, value: dictValue(entries) }, ...placed(item.kids, item.ref)];
  });
}

function addKids(entries: Map<string, PdfValue>, kids: readonly Bookmark[], count: number): void {
  if (kids.length === 0) return;
  entries.set("First", kids[0].ref);
  entries.set("Last", kids.at(-1)!.ref);
  entries.set("Count", count);
}

function wholePage(page: number): PdfValue {
  return [refValue(page), nameValue("Fit")];
}
