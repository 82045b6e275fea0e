/** Whether a page is a drawing or a page of text: the engine looks for text differently on each. */

export type OcrMode = "drawing" | "document";
/** "both": it can't be told, so both ways are tried. */
export type OcrPageKind = OcrMode | "both";

export function ocrMinConfidence(mode: OcrMode): number {
  return mode === "drawing" ? 70 : 30;
}

export function pageKindFromLines(share: number): OcrPageKind {
  if (share >= 0.7) return "drawing";
  return share >= 0.3 ? "both" : "document";
}

/** Which of the two readings found more words that are sure. */
export function ocrModeFor(documentCount: number, drawingCount: number): OcrMode {
  return drawingCount > documentCount ? "drawing" : "document";
}

/** Pictures are looked at in cells of so many pixels, if they have enough of them. */
const CELL = 4;
const LEAST_CELLS = 8;
const LEAST_INK_CELLS = 200;
/** Between paper and ink, of 255. */
const LEAST_CONTRAST = 60;
/** A straight line is at least so long, as a share of the shorter side. */
const LINE_SHARE = 0.04;

/** From 0 to 1: how much of the ink in an RGBA picture lies on long level or upright lines. */
export function lineInkShare(rgba: ArrayLike<number>, width: number, height: number): number {
  if (width < LEAST_CELLS * CELL || height < LEAST_CELLS * CELL || rgba.length < width * height * 4) return 0;
  const inkLevel = inkLevelOf(rgba, width, height);
  if (inkLevel === null) return 0;
  const columns = Math.floor(width / CELL);
  const rows = Math.floor(height / CELL);
  const ink = new Uint8Array(columns * rows);
  for (let y = 0; y < rows * CELL; y++) {
    const first = Math.floor(y / CELL) * columns;
    for (let x = 0; x < columns * CELL; x++) {
      if (greyAt(rgba, y * width + x) <= inkLevel) ink[first + Math.floor(x / CELL)] = 1;
    }
  }
  const inked = ink.reduce((sum, value) => sum + value, 0);
  if (inked < LEAST_INK_CELLS) return 0;
  const shortest = Math.max(2, Math.floor(Math.min(columns, rows) * LINE_SHARE));
  const onLine = new Uint8Array(ink.length);
  for (let row = 0; row < rows; row++)
    markRuns(ink, onLine, { start: row * columns, step: 1, count: columns, shortest });
  for (let column = 0; column < columns; column++) {
    markRuns(ink, onLine, { start: column, step: columns, count: rows, shortest });
  }
  return onLine.reduce((sum, value) => sum + value, 0) / inked;
}

export function greyAt(rgba: ArrayLike<number>, pixel: number): number {
  const at = pixel * 4;
  return (77 * rgba[at]! + 150 * rgba[at + 1]! + 29 * rgba[at + 2]!) >> 8;
}

/** Half-way between the darkest grey and the paper, which most pixels show. Null for a picture without contrast. */
function inkLevelOf(rgba: ArrayLike<number>, width: number, height: number): number | null {
  const counts = new Uint32Array(256);
  let samples = 0;
  for (let y = 0; y < height; y += 2) {
    for (let x = 0; x < width; x += 2, samples++) counts[greyAt(rgba, y * width + x)]!++;
  }
  const darkest = counts.findIndex((count) => count > 0);
  let seen = 0;
  const median = counts.findIndex((count) => {
    seen += count;
    return seen >= samples / 2;
  });
  return median - darkest < LEAST_CONTRAST ? null : (darkest + median) / 2;
}

interface CellLine {
  readonly start: number;
  readonly step: number;
  readonly count: number;
  readonly shortest: number;
}

function markRuns(ink: Uint8Array, marked: Uint8Array, { start, step, count, shortest }: CellLine): void {
  let run = 0;
  for (let index = 0; index <= count; index++) {
    if (index < count && ink[start + index * step]) {
      run++;
      continue;
    }
    if (run >= shortest) for (let back = 1; back <= run; back++) marked[start + (index - back) * step] = 1;
    run = 0;
  }
}
