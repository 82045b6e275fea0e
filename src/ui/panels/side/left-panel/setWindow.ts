/** Which rows of a set's long list of sheets are there. Heights are pixels. */

export const SET_ROW_HEIGHT = 22;
/** Until the list was measured. */
export const FIRST_SET_VIEW = 400;
/** A shorter list is drawn whole. */
const WINDOWED_FROM = 200;
const STEP = 10;
const BEYOND = 20;

export interface SetWindow {
  readonly start: number;
  readonly end: number;
}

export function setWindow(count: number, scrollTop: number, viewHeight: number): SetWindow {
  if (count < WINDOWED_FROM) return { start: 0, end: count };
  const [first, last] = [scrollTop / SET_ROW_HEIGHT, (scrollTop + viewHeight) / SET_ROW_HEIGHT];
  const start = Math.max(0, Math.floor(first / STEP) * STEP - BEYOND);
  return { start, end: Math.min(count, Math.ceil(last / STEP) * STEP + BEYOND) };
}

/** How to scroll so that a row is in view; null when it is. */
export function topToShowRow(row: number, scrollTop: number, viewHeight: number): number | null {
  const top = row * SET_ROW_HEIGHT;
  if (top < scrollTop) return top;
  const bottom = top + SET_ROW_HEIGHT;
  return bottom > scrollTop + viewHeight ? bottom - viewHeight : null;
}
