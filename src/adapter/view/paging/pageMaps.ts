import type { PageMoves } from "@app/state/engine-access/operations/paging";
import { markupOnMovedPages } from "@quorvel/annotations/model/markupPages";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { pagesLedTo } from "../../measuring/matchlines/markers";

const MAX_PAGES = 100_000;
const MAX_INSERTED = 1000;

/** The old pages in their new order, when a map only removes or moves pages; null for any other, and for a broken one. */
export function checkRemovalMap(map: PageMoves, pageCount: number): readonly PageIndex[] | null {
  const { length } = map.newToOld;
  if (length < 1 || length > pageCount || !isWholeMap(map, pageCount)) return null;
  return map.newToOld.every((old) => old !== null) ? (map.newToOld as readonly PageIndex[]) : null;
}

/** As `checkRemovalMap`, for a map that keeps every old page; null stands for the pages that are put in. */
export function checkInsertionMap(map: PageMoves, pageCount: number): readonly (PageIndex | null)[] | null {
  const { length } = map.newToOld;
  if (length < pageCount || length > pageCount + MAX_INSERTED || !isWholeMap(map, pageCount)) return null;
  return map.oldToNew.every((index) => index !== null) ? map.newToOld : null;
}

/** Both lists tell the same of every page. */
function isWholeMap({ oldToNew, newToOld }: PageMoves, pageCount: number): boolean {
  if (!Number.isInteger(pageCount) || pageCount < 1 || pageCount > MAX_PAGES || oldToNew.length !== pageCount)
    return false;
  const kept = newToOld.filter((old) => old !== null).length;
  return (
    newToOld.every((old, index) => old === null || oldToNew[old] === index) &&
    kept === oldToNew.filter((index) => index !== null).length
  );
}

export interface SplitMarkups {
  /** The ids of those whose page goes, or the one that they lead to. */
  readonly doomed: readonly string[];
  /** Copies of those that get another page. */
  readonly moved: readonly Annotation[];
  /** All that stay, on their new pages. */
  readonly kept: readonly Annotation[];
}

export function splitByPageMap(markups: readonly Annotation[], oldToNew: PageMoves["oldToNew"]): SplitMarkups {
  const doomed: string[] = [];
  const moved: Annotation[] = [];
  const kept: Annotation[] = [];
  const way = (page: PageIndex) => oldToNew[page] ?? -1;
  const ledTo = pagesLedTo(markups);
  for (const markup of markups) {
    const placed = way(ledTo(markup) ?? markup.page) < 0 ? null : markupOnMovedPages(markup, way);
    if (!placed) {
      doomed.push(markup.id);
      continue;
    }
    if (placed !== markup) moved.push(placed);
    kept.push(placed);
  }
  return { doomed, moved, kept };
}
