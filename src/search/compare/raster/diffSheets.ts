import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import {
  FAINT_INK,
  FAINT_TINT,
  grown,
  INK,
  PALE_INK,
  type Raster,
  type SheetMarks,
  SPREAD_LINE,
  SURE_INK,
  scaledMarks,
  shifted,
  TINT,
  withoutPaperTint,
} from "./inkMasks";

export type PixelRgb = readonly [red: number, green: number, blue: number];

/** A place where a drawing changed, in pixels. */
export interface ChangeRegion extends Size {
  readonly x: number;
  readonly y: number;
  /** How many of its pixels only one side has. */
  readonly removed: number;
  readonly added: number;
}

export interface SheetDiff {
  /** Transparent where neither side has ink. */
  readonly image: Raster;
  readonly removed: number;
  readonly added: number;
  readonly same: number;
  readonly regions: readonly ChangeRegion[];
}

export interface SheetDiffOptions {
  /** Ink that lies no further from the other side's is the same, in pixels. */
  readonly tolerance?: number;
  /** How far the second picture is moved first. */
  readonly offset?: { readonly dx: number; readonly dy: number };
  /** Draws removed ink in stripes, for those who can't tell the colours apart. */
  readonly hatchRemoved?: boolean;
  readonly removed?: PixelRgb;
  readonly added?: PixelRgb;
  readonly same?: PixelRgb;
  readonly sameOpacity?: number;
  readonly regionCell?: number;
  readonly regionMinPixels?: number;
}

const REMOVED = 1;
const ADDED = 2;

/** Compares an original with its revision, pixel by pixel. */
export function diffSheets(first: SheetMarks, second: SheetMarks, options: SheetDiffOptions = {}): SheetDiff {
  const { width, height } = first;
  const { offset = { dx: 0, dy: 0 }, hatchRemoved, regionCell, regionMinPixels } = options;
  const { removed = [214, 40, 40], added = [20, 150, 70], same = [90, 90, 90], sameOpacity = 0.35 } = options;
  const tolerance = Math.max(0, Math.round(options.tolerance ?? 1));
  const [dx, dy] = [Math.round(offset.dx), Math.round(offset.dy)];
  const moved = shifted(scaledMarks(second, first), dx, dy);
  const before = new SheetInk(withoutPaperTint(first, moved), tolerance);
  const after = new SheetInk(withoutPaperTint(moved, first), tolerance);

  const pixels = new Uint32Array(width * height);
  const labels = new Uint8Array(width * height);
  const counts = { removed: 0, added: 0, same: 0 };
  const [removedPixel, addedPixel] = [pixelOf(removed, 255), pixelOf(added, 255)];
  const samePixel = pixelOf(same, Math.round(255 * clamp(sameOpacity, 0, 1)));
  for (let index = 0; index < labels.length; index++) {
    const marks = before.marks[index]! | after.marks[index]!;
    if (marks === 0) continue;
    if (before.isMissingIn(after, index)) {
      labels[index] = REMOVED;
      counts.removed++;
      const isGap = hatchRemoved === true && isBetweenStripes(index % width, Math.floor(index / width));
      if (!isGap) pixels[index] = removedPixel;
    } else if (after.isMissingIn(before, index)) {
      labels[index] = ADDED;
      counts.added++;
      pixels[index] = addedPixel;
    } else if (marks & INK) {
      counts.same++;
      pixels[index] = samePixel;
    }
  }
  const regions = changeRegions(labels, width, height, regionCell, regionMinPixels);
  return { image: { width, height, data: new Uint8ClampedArray(pixels.buffer) }, ...counts, regions };
}

/** The pixel as one number, in this machine's order of bytes. */
function pixelOf(colour: PixelRgb, alpha: number): number {
  return new Uint32Array(Uint8ClampedArray.of(...colour, alpha).buffer)[0]!;
}

/** What is on one of the sheets, and what lies near each of its pixels. */
class SheetInk {
  readonly marks: Uint8Array;
  readonly #beside: Uint8Array;
  /** Within the tolerance, and a pixel further. */
  readonly #near: Uint8Array;
  readonly #around: Uint8Array;

  constructor(sheet: SheetMarks, tolerance: number) {
    const grownBy = [sheet];
    for (let pixels = 0; pixels <= tolerance; pixels++) grownBy.push(grown(grownBy[pixels]!));
    const marksAt = (pixels: number) => grownBy[pixels]!.marks;
    this.marks = sheet.marks;
    [this.#beside, this.#near, this.#around] = [marksAt(1), marksAt(tolerance), marksAt(tolerance + 1)];
  }

  /** Whether it has ink here and the other sheet none, or a tint and the other one bare paper. */
  isMissingIn(other: SheetInk, index: number): boolean {
    const mark = this.marks[index]!;
    const isSpreadThere = mark & PALE_INK && other.#near[index]! & SPREAD_LINE;
    if (mark & INK && !isSpreadThere && !(other.#near[index]! & (mark & SURE_INK ? INK : FAINT_INK))) return true;
    if (!(mark & TINT) || this.#beside[index]! & INK) return false; // the soft edges of ink are no tint
    return !(other.marks[index]! & INK || other.#around[index]! & (FAINT_INK | FAINT_TINT));
  }
}

function isBetweenStripes(x: number, y: number): boolean {
  return ((x >> 1) + (y >> 1)) % 3 === 2;
}

/** A square of pixels, with what changed in it. */
interface Cell {
  removed: number;
  added: number;
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Groups changed pixels: squares with enough of them that touch, if only at a corner, are one region. The largest first. */
export function changeRegions(
  labels: Uint8Array,
  width: number,
  height: number,
  cellSize = 24,
  leastChanged = 6,
): ChangeRegion[] {
  const [columns, rows] = [Math.ceil(width / cellSize), Math.ceil(height / cellSize)];
  const cells = countCells(labels, width, cellSize, columns, rows);
  const open = new Set(cells.keys());
  const isHot = (cell: number) => open.has(cell) && cells[cell]!.removed + cells[cell]!.added >= leastChanged;
  const regions: ChangeRegion[] = [];
  for (let start = 0; start < cells.length; start++) {
    if (!isHot(start)) continue;
    const members: Cell[] = [];
    const waiting = [start];
    open.delete(start);
    for (let cell = waiting.pop(); cell !== undefined; cell = waiting.pop()) {
      members.push(cells[cell]!);
      const [column, row] = [cell % columns, Math.floor(cell / columns)];
      for (let y = Math.max(0, row - 1); y <= Math.min(rows - 1, row + 1); y++) {
        for (let x = Math.max(0, column - 1); x <= Math.min(columns - 1, column + 1); x++) {
          const next = columns * y + x;
          if (!isHot(next)) continue;
          open.delete(next);
          waiting.push(next);
        }
      }
    }
    regions.push(regionAround(members));
  }
  return regions.sort((a, b) => b.width * b.height - a.width * a.height || a.y - b.y || a.x - b.x);
}

function countCells(labels: Uint8Array, width: number, size: number, columns: number, rows: number): Cell[] {
  const cells = Array.from({ length: columns * rows }, (): Cell => {
    const [far, near] = [Number.POSITIVE_INFINITY, -1];
    return { removed: 0, added: 0, left: far, top: far, right: near, bottom: near };
  });
  for (let index = 0; index < labels.length; index++) {
    if (labels[index] === 0) continue;
    const [x, y] = [index % width, Math.floor(index / width)];
    const cell = cells[columns * Math.floor(y / size) + Math.floor(x / size)]!;
    if (labels[index] === REMOVED) cell.removed++;
    else cell.added++;
    cell.left = Math.min(cell.left, x);
    cell.top = Math.min(cell.top, y);
    cell.right = Math.max(cell.right, x);
    cell.bottom = Math.max(cell.bottom, y);
  }
  return cells;
}

function regionAround(cells: readonly Cell[]): ChangeRegion {
  const all = { ...cells[0]! };
  for (const cell of cells.slice(1)) {
    all.removed += cell.removed;
    all.added += cell.added;
    all.left = Math.min(all.left, cell.left);
    all.top = Math.min(all.top, cell.top);
    all.right = Math.max(all.right, cell.right);
    all.bottom = Math.max(all.bottom, cell.bottom);
  }
  const { left: x, top: y, right, bottom, removed, added } = all;
  return { x, y, width: right - x + 1, height: bottom - y + 1, removed, added };
}
