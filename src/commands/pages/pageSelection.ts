import type { PageNumber } from "@quorvel/core/pageCounting";

/** The selected pages, in ascending order, and the one that a click with Shift selects from. */
export interface PageSelection {
  readonly selected: readonly PageNumber[];
  readonly anchor: PageNumber | null;
}

export interface ClickKeys {
  readonly shift?: boolean;
  readonly ctrl?: boolean;
}

/** The selection after a click on a page; while nothing is selected, the current page counts as selected. */
export function clickSelection(
  { selected, anchor }: PageSelection,
  page: PageNumber,
  { shift, ctrl }: ClickKeys,
  current: PageNumber,
): PageSelection {
  if (shift) {
    const from = anchor ?? current;
    const first = Math.min(from, page);
    return { selected: Array.from({ length: Math.abs(from - page) + 1 }, (_, index) => first + index), anchor };
  }
  if (ctrl) return { selected: togglePage(selected.length > 0 ? selected : [current], page), anchor: page };
  return { selected: [page], anchor: page };
}

export function togglePage(selected: readonly PageNumber[], page: PageNumber): PageNumber[] {
  if (selected.includes(page)) return selected.filter((candidate) => candidate !== page);
  return [...selected, page].sort((a, b) => a - b);
}

/** A menu on a selected page is for the whole selection; on another page it is for that page, which is selected then. */
export function selectionForMenu(selection: PageSelection, page: PageNumber): PageSelection {
  return selection.selected.includes(page) ? selection : { selected: [page], anchor: page };
}
