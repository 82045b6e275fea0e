/** Which lines of a long list are drawn. Heights are pixels of the list itself. */

/** From `start` to before `end`. */
export interface RowRange {
  readonly start: number;
  readonly end: number;
}

/** Lines that are drawn, or the room of lines that aren't. */
export interface RowSegment {
  readonly kind: "rows" | "gap";
  readonly from: number;
  readonly to: number;
}

/** A list that isn't longer is drawn whole. */
const WHOLE_LIST = 200;
export const FIRST_ROW_HEIGHT = 30;
export const FIRST_VIEW_HEIGHT = 800;
const LEAST_ROW_HEIGHT = 4;
const MOST_VIEW_HEIGHT = 20_000;
/** Drawn beyond each end of what is in view. */
const OVERSCAN = 20;
const SMALLEST_HEIGHT_CHANGE = 0.5;

function usableRowHeight(rowHeight: number): number {
  return rowHeight >= LEAST_ROW_HEIGHT ? rowHeight : FIRST_ROW_HEIGHT;
}

export function rowWindow(count: number, top: number, viewHeight: number, rowHeight: number): RowRange {
  if (count <= WHOLE_LIST) return { start: 0, end: count };
  const height = usableRowHeight(rowHeight);
  const room = viewHeight > 0 && viewHeight <= MOST_VIEW_HEIGHT ? viewHeight : FIRST_VIEW_HEIGHT;
  const first = Math.min(count - 1, Math.floor(Math.max(0, top) / height));
  const start = Math.max(0, first - OVERSCAN);
  return { start, end: Math.max(start + 1, Math.min(count, first + Math.ceil(room / height) + OVERSCAN)) };
}

/** A line that has the focus stays drawn in its place, however far the list was scrolled. */
export function rowSegments(count: number, { start, end }: RowRange, focused: number | null): RowSegment[] {
  const isApart = focused !== null && focused >= 0 && focused < count && (focused < start || focused >= end);
  const drawn = isApart ? [{ start: focused, end: focused + 1 }] : [];
  drawn.push({ start, end });
  drawn.sort((a, b) => a.start - b.start);
  const segments: RowSegment[] = [];
  let at = 0;
  for (const range of drawn) {
    segments.push({ kind: "gap", from: at, to: range.start }, { kind: "rows", from: range.start, to: range.end });
    at = range.end;
  }
  segments.push({ kind: "gap", from: at, to: count });
  return segments.filter(({ from, to }) => to > from);
}

export interface ListBox {
  readonly top: number;
  readonly height: number;
  readonly rowHeight: number;
  /** Of the headings, which stay over the lines. */
  readonly headerHeight: number;
}

/** Where to scroll so that a line stands in the middle; null when it is in view already. */
export function scrollTargetFor(index: number, box: ListBox): number | null {
  const { top, headerHeight } = box;
  const rowHeight = usableRowHeight(box.rowHeight);
  const height = box.height > 0 ? box.height : FIRST_VIEW_HEIGHT;
  const rowTop = headerHeight + index * rowHeight;
  if (rowTop >= top + headerHeight && rowTop + rowHeight <= top + height) return null;
  const above = Math.max(0, (height - headerHeight - rowHeight) / 2);
  return Math.max(0, Math.round(rowTop - headerHeight - above));
}

/** The height to go on with after the drawn lines were measured. */
export function nextRowHeight(current: number, measured: number): number {
  const isTaken = measured >= LEAST_ROW_HEIGHT && Math.abs(measured - current) > SMALLEST_HEIGHT_CHANGE;
  return isTaken ? measured : current;
}
