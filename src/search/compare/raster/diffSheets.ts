import { clamp, type Size } from "@quorvel/core/geometry";
import {
  brightnessOf,
  dilateInk,
  INK_THRESHOLD,
  type InkPixels,
  inkMask,
  paleMask,
  type Raster,
  scaleMask,
  shiftMask,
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
/** So many shades of grey apart two files can draw the same line. */
const SHADES = 20;

/** Compares an original with its revision, pixel by pixel. */
export function diffSheets(first: Raster, second: Raster, options: SheetDiffOptions = {}): SheetDiff {
  const { width, height } = first;
  const { offset = { dx: 0, dy: 0 }, hatchRemoved, regionCell, regionMinPixels } = options;
  const { removed = [214, 40, 40], added = [20, 150, 70], same = [90, 90, 90], sameOpacity = 0.35 } = options;
  const tolerance = Math.max(0, Math.round(options.tolerance ?? 1));
  const laidOver = (mask: InkPixels) =>
    shiftMask(scaleMask(mask, second, first), width, height, Math.round(offset.dx), Math.round(offset.dy));
  const before = masksOf(first);
  const after = masksOf(second, laidOver);
  const removedInk = inkOnlyIn(before, after, first, tolerance);
  const addedInk = inkOnlyIn(after, before, first, tolerance);
  const paleRemoved = tintsOnlyIn(before, after, first, tolerance + 1);
  const paleAdded = tintsOnlyIn(after, before, first, tolerance + 1);

  const data = new Uint8ClampedArray(4 * width * height);
  const labels = new Uint8Array(width * height);
  const counts = { removed: 0, added: 0, same: 0 };
  const sameAlpha = Math.round(255 * clamp(sameOpacity, 0, 1));
  const paint = (index: number, [red, green, blue]: PixelRgb, alpha: number) => {
    const at = 4 * index;
    [data[at], data[at + 1], data[at + 2], data[at + 3]] = [red, green, blue, alpha];
  };
  for (let index = 0; index < labels.length; index++) {
    const isPaleRemoved = paleRemoved[index] === 1 && after.ink[index] === 0;
    const isPaleAdded = paleAdded[index] === 1 && before.ink[index] === 0;
    if (before.ink[index] === 0 && after.ink[index] === 0 && !isPaleRemoved && !isPaleAdded) continue;
    if (isPaleRemoved || removedInk[index] === 1) {
      labels[index] = REMOVED;
      counts.removed++;
      const isGap = hatchRemoved === true && isBetweenStripes(index % width, Math.floor(index / width));
      if (!isGap) paint(index, removed, 255);
    } else if (isPaleAdded || addedInk[index] === 1) {
      labels[index] = ADDED;
      counts.added++;
      paint(index, added, 255);
    } else {
      counts.same++;
      paint(index, same, sameAlpha);
    }
  }
  const regions = changeRegions(labels, width, height, regionCell, regionMinPixels);
  return { image: { width, height, data }, ...counts, regions };
}

/** What is on a side. Two files can draw the same a little lighter or darker: what is hardly ink on one is hardly paper on the other. */
interface SheetMasks {
  readonly ink: InkPixels;
  readonly darkInk: InkPixels;
  readonly faintInk: InkPixels;
  readonly tint: InkPixels;
  readonly faintTint: InkPixels;
}

function masksOf(raster: Raster, place: (mask: InkPixels) => InkPixels = (mask) => mask): SheetMasks {
  const brightness = brightnessOf(raster);
  return {
    ink: place(inkMask(brightness)),
    darkInk: place(inkMask(brightness, INK_THRESHOLD - SHADES)),
    faintInk: place(inkMask(brightness, INK_THRESHOLD + SHADES)),
    tint: place(paleMask(brightness)),
    faintTint: place(paleMask(brightness, SHADES)),
  };
}

function inkOnlyIn(side: SheetMasks, other: SheetMasks, { width, height }: Size, tolerance: number): InkPixels {
  const inkThere = dilateInk(other.ink, width, height, tolerance);
  const faintThere = dilateInk(other.faintInk, width, height, tolerance);
  return side.ink.map((value, index) => (value && !(side.darkInk[index] ? inkThere : faintThere)[index] ? 1 : 0));
}

/** Where one side has a tint and the other bare paper. The soft edges of ink are no tint. */
function tintsOnlyIn(side: SheetMasks, other: SheetMasks, { width, height }: Size, reach: number): InkPixels {
  if (!side.tint.includes(1)) return side.tint;
  const edges = dilateInk(side.ink, width, height, 1);
  const inkThere = dilateInk(other.faintInk, width, height, reach);
  const tintThere = dilateInk(other.faintTint, width, height, reach);
  return side.tint.map((value, index) => (value && !edges[index] && !inkThere[index] && !tintThere[index] ? 1 : 0));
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
