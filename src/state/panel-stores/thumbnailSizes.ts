import { clamp } from "@quorvel/core/geometry/numbers";

// The thumbnails of the pages panel stand in one column, or in as many as fit. All sizes are pixels.
const PADDING = 16;
const GAP = 8;
const MIN_WIDTH = 100;
const DEFAULT_WIDTH = 150;
/** Between a cell's edge and its picture, both sides together. */
const CELL_MARGIN = 12;
const MIN_PICTURE = 88;
/** Height over width of a landscape sheet. */
// biome-ignore lint/suspicious/noApproximativeNumericConstant: the proportion that empty sheets are laid out with
const SHEET_ASPECT = 0.707;
const PIXEL_STEP = 16;

export function thumbColumns(panelWidth: number, thumbWidth: number): number {
  return Math.max(1, Math.floor((panelWidth - PADDING + GAP) / (thumbWidth + GAP)));
}

export function thumbsInGrid(panelWidth: number, thumbWidth: number): boolean {
  return thumbColumns(panelWidth, thumbWidth) > 1;
}

export function thumbCellWidth(panelWidth: number, thumbWidth: number): number {
  const columns = thumbColumns(panelWidth, thumbWidth);
  return Math.max(0, (Math.max(0, panelWidth - PADDING) - (columns - 1) * GAP) / columns);
}

export function maxThumbWidth(panelWidth: number): number {
  return Math.max(DEFAULT_WIDTH, Math.floor(panelWidth - PADDING));
}

export function clampThumbWidth(width: number, panelWidth: number): number {
  return clamp(Math.round(width), MIN_WIDTH, maxThumbWidth(panelWidth));
}

/** The width that turns a grid into one column, and one column into a grid. */
export function gridThumbWidth(panelWidth: number, thumbWidth: number): number {
  if (!thumbsInGrid(panelWidth, thumbWidth)) return MIN_WIDTH;
  const tooWideForTwo = Math.floor((panelWidth - PADDING - GAP) / 2) + 1;
  return clampThumbWidth(Math.max(DEFAULT_WIDTH, tooWideForTwo), panelWidth);
}

export function thumbPictureWidth(panelWidth: number, thumbWidth: number): number {
  return Math.max(MIN_PICTURE, Math.min(thumbWidth, thumbCellWidth(panelWidth, thumbWidth) - CELL_MARGIN));
}

/** The picture of a page within a square; `aspect` is the page's height over its width. */
export function thumbBox(width: number, aspect: number): { width: number; height: number } {
  const usable = Number.isFinite(aspect) && aspect > 0 ? aspect : SHEET_ASPECT;
  return usable <= 1 ? { width, height: width * usable } : { width: width / usable, height: width };
}

/** Pictures are drawn in steps, so that small changes of the panel reuse them. */
export function roundThumbPixels(size: number): number {
  return Math.max(PIXEL_STEP, Math.ceil(size / PIXEL_STEP) * PIXEL_STEP);
}
