/**
 * Every change of a document's page sequence is first a plan: plain data that says what each page of the new document is.
 * Its map tells markups, scales, labels, bookmarks and views where each old page went. Pages are counted from 0.
 */
import type { Size } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { checkPageSize } from "../frame/pageSizes";
import { PagesError } from "../frame/pagesError";

export interface PagePlan {
  /** The number of pages of the document that the plan was made for. */
  readonly oldCount: number;
  /** One for each page of the new document. */
  readonly slots: readonly PlanSlot[];
}

export type PlanSlot =
  /** An old page; the same one may stand in several slots. */
  | { readonly kind: "keep"; readonly index: number }
  /** An empty page, its size in points. */
  | { readonly kind: "blank"; readonly width: number; readonly height: number }
  | ImportSlot;

/** A page of another file. */
export interface ImportSlot {
  readonly kind: "import";
  /** An index into the files that are handed over together with the plan. */
  readonly source: number;
  readonly index: number;
  /** The old page whose place this one takes: its label, markups and scale go to it. */
  readonly carries?: number;
}

export interface PageMap {
  readonly oldCount: number;
  readonly newCount: number;
  /** For each old page its first place in the new document, or null when it is gone. */
  readonly oldToNew: readonly (PageIndex | null)[];
  /** For each new page the old one that it is or carries. */
  readonly newToOld: readonly (PageIndex | null)[];
}

const MAX_BLANK_PAGES = 500;

export function identityPlan(pageCount: number): PagePlan {
  return keepPlan(pageCount, pageIndices(pageCount));
}

/** Puts `count` blank pages before each of the positions; the page count stands for the end. */
export function planInsertBlank(pageCount: number, positions: readonly number[], count: number, size: Size): PagePlan {
  checkPageSize(size);
  if (!Number.isInteger(count) || count < 1 || count > MAX_BLANK_PAGES) {
    throw new PagesError("range", `Insert between 1 and ${MAX_BLANK_PAGES} pages at a time.`);
  }
  const places = new Set(positions.map((position) => placeWithin(pageCount, position)));
  if (places.size === 0) throw new PagesError("range", "Choose where to insert the pages.");
  const blanks = Array.from({ length: count }, (): PlanSlot => ({ kind: "blank", ...sizeOf(size) }));
  const slots = pageIndices(pageCount + 1).flatMap((place) => [
    ...(places.has(place) ? blanks : []),
    ...(place < pageCount ? [keep(place)] : []),
  ]);
  return { oldCount: pageCount, slots };
}

/** Puts pages of another file before old page `position`. Whether that file has them shows when the plan is applied. */
export function planInsertFrom(
  pageCount: number,
  position: number,
  source: number,
  pages: readonly number[],
): PagePlan {
  if (pages.length === 0) throw new PagesError("range", "Choose at least one page to insert.");
  const place = placeWithin(pageCount, position);
  const kept = pageIndices(pageCount).map(keep);
  const imported = pages.map((index): PlanSlot => ({ kind: "import", source, index }));
  return { oldCount: pageCount, slots: [...kept.slice(0, place), ...imported, ...kept.slice(place)] };
}

/**
 * As many new pages as old ones take their places one by one; else the new ones stand together where the first old one was.
 * With `carry` the new pages take over, in order, what follows the old ones; a list tells for each of them which old one's.
 */
export function planReplace(
  pageCount: number,
  pages: readonly number[],
  source: number,
  replacement: readonly number[],
  carry: boolean | readonly (PageIndex | null)[],
): PagePlan {
  const replaced = existingPages(pageCount, pages);
  if (replaced.length === 0) throw new PagesError("range", "Choose the pages to replace.");
  if (replacement.length === 0) throw new PagesError("range", "Choose at least one replacement page.");
  const carried = carry === true ? replaced : carry || [];
  const imported = replacement.map((index, place): PlanSlot => {
    const carries = carried[place] ?? null;
    return { kind: "import", source, index, ...(carries !== null && { carries }) };
  });
  const places = new Map(replaced.map((page, place) => [page, place]));
  const isOneForOne = imported.length === replaced.length;
  const slots = pageIndices(pageCount).flatMap((page) => {
    const place = places.get(page);
    if (place === undefined) return [keep(page)];
    if (isOneForOne) return [imported[place]];
    return place === 0 ? imported : [];
  });
  return { oldCount: pageCount, slots };
}

export function planDelete(pageCount: number, pages: readonly number[]): PagePlan {
  const deleted = new Set(chosenPages(pageCount, pages));
  if (deleted.size === pageCount) {
    throw new PagesError("all-pages", "A document needs at least one page, so every page cannot be deleted.");
  }
  return keepPlan(
    pageCount,
    pageIndices(pageCount).filter((page) => !deleted.has(page)),
  );
}

/** Moves pages, in ascending order, before old page `to`. */
export function planMove(pageCount: number, pages: readonly number[], to: number): PagePlan {
  const chosen = chosenPages(pageCount, pages);
  const moved = new Set(chosen);
  let anchor = placeWithin(pageCount, to);
  while (moved.has(anchor)) anchor++;
  const staying = pageIndices(pageCount).filter((page) => !moved.has(page));
  const before = staying.filter((page) => page < anchor);
  return keepPlan(pageCount, [...before, ...chosen, ...staying.slice(before.length)]);
}

/** Only the chosen pages, in the order given and as often as they are given. */
export function planSubset(pageCount: number, pages: readonly number[]): PagePlan {
  if (pages.length === 0) throw noPageChosen();
  checkPagesExist(pageCount, pages);
  return keepPlan(pageCount, pages);
}

export function mapOfPlan({ oldCount, slots }: PagePlan): PageMap {
  const newToOld = slots.map(oldPageOf);
  const oldToNew = Array.from({ length: oldCount }, (): number | null => null);
  for (const [place, page] of newToOld.entries()) {
    if (page !== null && oldToNew[page] === null) oldToNew[page] = place;
  }
  return { oldCount, newCount: slots.length, oldToNew, newToOld };
}

function oldPageOf(slot: PlanSlot): number | null {
  if (slot.kind === "keep") return slot.index;
  return slot.kind === "import" ? (slot.carries ?? null) : null;
}

/** The map of doing one change and then another. */
export function composeMaps(first: PageMap, second: PageMap): PageMap {
  const through = (pages: readonly (number | null)[], next: readonly (number | null)[]) =>
    pages.map((page) => (page === null ? null : (next[page] ?? null)));
  return {
    oldCount: first.oldCount,
    newCount: second.newCount,
    oldToNew: through(first.oldToNew, second.oldToNew),
    newToOld: through(second.newToOld, first.newToOld),
  };
}

/** The page to show after a change: the nearest one that is left, and of two the earlier one. */
export function remapCurrent(page: number, { oldCount, oldToNew }: PageMap): number {
  for (let distance = 0; distance < oldCount; distance++) {
    const place = oldToNew[page - distance] ?? oldToNew[page + distance] ?? null;
    if (place !== null) return place;
  }
  return 0;
}

function pageIndices(count: number): number[] {
  return Array.from({ length: count }, (_, index) => index);
}

function keep(index: number): PlanSlot {
  return { kind: "keep", index };
}

function keepPlan(oldCount: number, pages: readonly number[]): PagePlan {
  return { oldCount, slots: pages.map(keep) };
}

function sizeOf({ width, height }: Size): Size {
  return { width, height };
}

function placeWithin(pageCount: number, position: number): number {
  return Math.min(Math.max(Math.round(position), 0), pageCount);
}

function chosenPages(pageCount: number, pages: readonly number[]): number[] {
  const chosen = existingPages(pageCount, pages);
  if (chosen.length === 0) throw noPageChosen();
  return chosen;
}

/** Ascending, each once. */
function existingPages(pageCount: number, pages: readonly number[]): number[] {
  const sorted = [...new Set(pages)].sort((a, b) => a - b);
  checkPagesExist(pageCount, sorted);
  return sorted;
}

function checkPagesExist(pageCount: number, pages: readonly number[]): void {
  const missing = pages.find((page) => !Number.isInteger(page) || page < 0 || page >= pageCount);
  if (missing === undefined) return;
  throw new PagesError("range", `Page ${missing + 1} is not in this document (it has ${pageCount}).`);
}

function noPageChosen(): PagesError {
  return new PagesError("range", "Choose at least one page.");
}
