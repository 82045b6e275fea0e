import { makeOutlineItem, type OutlineItem } from "./outlineItem";
import { OUTLINE_LIMITS } from "./readOutline";

export interface BroughtOutline {
  /** One bookmark for the file with its own ones below it, or none. Without a title its own ones. */
  readonly items: readonly OutlineItem[];
  readonly added: number;
  readonly dropped: number;
}

/**
 * The bookmarks of an inserted file for the document that its pages are in now. `pageOf` gives the new page of one of that
 * file's, and `page` is the first that came from it. Bookmarks stay when their page came along, or some below them do.
 */
export function bringOutline(
  items: readonly OutlineItem[],
  pageOf: (page: number) => number | null | undefined,
  title: string | null,
  page: number,
): BroughtOutline {
  let [seen, added, dropped] = [0, 0, 0];
  const bring = (item: OutlineItem, depth: number): OutlineItem[] => {
    if (seen >= OUTLINE_LIMITS.items || depth >= OUTLINE_LIMITS.depth) {
      dropped += countOf(item);
      return [];
    }
    seen++;
    const children = item.children.flatMap((child) => bring(child, depth + 1));
    const place = item.dest && pageOf(item.dest.page);
    const dest = item.dest && typeof place === "number" ? { ...item.dest, page: place } : null;
    const isHeading = !item.dest && !item.otherAction && item.children.length > 0;
    if (!dest && item.uri === null && !isHeading && children.length === 0) {
      dropped++;
      return [];
    }
    added++;
    const { actionKind, remote, keptAction, nameUsed, ...rest } = item;
    return [{ ...rest, dest, otherAction: false, source: null, children }];
  };
  const kept = items.flatMap((item) => bring(item, 0));
  if (kept.length === 0 || title === null) return { items: kept, added, dropped };
  const top = makeOutlineItem(title, { page, left: null, top: null, zoom: null, fit: "Fit" });
  return { items: [{ ...top, children: kept }], added, dropped };
}

function countOf(item: OutlineItem): number {
  return item.children.reduce((count, child) => count + countOf(child), 1);
}
