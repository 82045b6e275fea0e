export type ViewMode =
  "single" | "continuous" | "facing" | "facing-continuous" | "cover" | "cover-continuous" | "grid" | "grid-continuous";

/** Each continuous mode with the mode that shows just one of its rows. */
const ONE_ROW_MODES: ReadonlyMap<ViewMode, ViewMode> = new Map([
  ["continuous", "single"],
  ["facing-continuous", "facing"],
  ["cover-continuous", "cover"],
  ["grid-continuous", "grid"],
]);

export function isContinuousMode(mode: ViewMode): boolean {
  return ONE_ROW_MODES.has(mode);
}

export function oneRowMode(mode: ViewMode): ViewMode {
  return ONE_ROW_MODES.get(mode) ?? mode;
}

export function isGridMode(mode: ViewMode): boolean {
  return oneRowMode(mode) === "grid";
}

/** Whether the first slot stays empty, so that the first page stands alone like a book's cover. */
function hasCoverSlot(mode: ViewMode): boolean {
  return oneRowMode(mode) === "cover";
}

/** A grid counts as one column here: how many it has depends on the window. */
export function columnsOf(mode: ViewMode): number {
  return oneRowMode(mode) === "single" || isGridMode(mode) ? 1 : 2;
}

/** A page index, or null where no page stands. */
export type Slot = number | null;

/** The slots of a row, in reading order. */
export function rowSlots(row: number, columns: number, pageCount: number, mode: ViewMode): Slot[] {
  const first = row * columns - coverSlots(mode);
  return Array.from({ length: columns }, (_, column) => {
    const page = first + column;
    return page >= 0 && page < pageCount ? page : null;
  });
}

/** The row that holds a page; an index outside the document counts as its nearest page. */
export function rowOfPage(page: number, columns: number, pageCount: number, mode: ViewMode): number {
  return Math.floor((nearestPage(page, pageCount) + coverSlots(mode)) / columns);
}

export function rowCount(columns: number, pageCount: number, mode: ViewMode): number {
  return Math.ceil((pageCount + coverSlots(mode)) / columns);
}

/** The pages on the row that holds the current page; in a grid just that page. */
export function rowPages(current: number, pageCount: number, mode: ViewMode): number[] {
  if (pageCount <= 0) return [];
  if (isGridMode(mode)) return [nearestPage(current, pageCount)];
  const columns = columnsOf(mode);
  return rowSlots(rowOfPage(current, columns, pageCount, mode), columns, pageCount, mode).filter(isPage);
}

export function isPage(slot: Slot): slot is number {
  return slot !== null;
}

function nearestPage(page: number, pageCount: number): number {
  return Math.min(Math.max(page, 0), pageCount - 1);
}

function coverSlots(mode: ViewMode): 0 | 1 {
  return hasCoverSlot(mode) ? 1 : 0;
}
