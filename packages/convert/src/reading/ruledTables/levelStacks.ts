import { firstIndexInSorted } from "@quorvel/core/sortedList";
import type { PlacedPiece } from "./placedPieces";
import { stretchesOf } from "./rowColumns";
import type { LinePlace, WholeLines } from "./wholeLines";

/** What stands between two level lines that follow each other. */
export interface Band {
  readonly top: number;
  readonly bottom: number;
  readonly pieces: readonly PlacedPiece[];
  /** Whether upright lines run through it. */
  readonly isParted: boolean;
}

/** Level lines under each other with the same ends, as between the rows of a table. */
export interface LevelStack {
  readonly from: number;
  readonly to: number;
  readonly bands: readonly Band[];
}

/** In points. */
const SAME_END = 2;
const SHORTEST = 30;
const BAND_HEIGHT = { least: 4.5, most: 100 } as const;
/** How far within the ends an upright line parts a band, and is not its side. */
const INSIDE = 4.5;
/** A heading has larger letters than the table under it. */
const MAX_TEXT_CHANGE = 1.15;

/** Those that have text between most of their lines: hatches have none. */
export function levelStacks(level: WholeLines, upright: WholeLines, pieces: readonly PlacedPiece[]): LevelStack[] {
  const sorted = pieces.toSorted((a, b) => a.y - b.y);
  return heightsByEnds(level.lines).flatMap(({ from, to, heights }) => {
    if (heights.length < 2) return [];
    const bandOf = (top: number, bottom: number): Band => ({
      top,
      bottom,
      pieces: piecesBetween(sorted, top, bottom).filter(({ x }) => x > from && x < to),
      isParted: parts(upright, { top, bottom, from, to }),
    });
    const bands = heights.slice(1).map((bottom, index) => bandOf(heights[index], bottom));
    if (bands.filter((band) => band.pieces.length > 0).length < bands.length / 2) return [];
    // Many tables have no line above their first row, or under their last one.
    const [first, last] = [bands[0], bands.at(-1)!];
    const above = bandOf(first.top - heightOf(first), first.top);
    const below = bandOf(last.bottom, last.bottom + heightOf(last));
    return {
      from,
      to,
      bands: [...(isRowBeside(above, first) ? [above] : []), ...bands, ...(isRowBeside(below, last) ? [below] : [])],
    };
  });
}

export function heightOf({ top, bottom }: Band): number {
  return bottom - top;
}

/** Whether several texts stand beside each other. */
export function isRow({ pieces }: Band): boolean {
  return stretchesOf(pieces).some((line) => line.length > 1);
}

function isRowBeside(band: Band, row: Band): boolean {
  const size = Math.max(...row.pieces.map(({ line }) => line.size));
  return isRow(band) && isRow(row) && band.pieces.every(({ line }) => line.size <= MAX_TEXT_CHANGE * size);
}

function heightsByEnds(level: readonly LinePlace[]) {
  const stacks: { readonly from: number; readonly to: number; readonly heights: number[] }[] = [];
  let open = stacks;
  for (const { at, from, to } of level) {
    if (to - from < SHORTEST) continue;
    open = open.filter(({ heights }) => at - heights.at(-1)! <= BAND_HEIGHT.most);
    const stack = open.find((one) => Math.abs(one.from - from) <= SAME_END && Math.abs(one.to - to) <= SAME_END);
    if (stack) {
      if (at - stack.heights.at(-1)! >= BAND_HEIGHT.least) stack.heights.push(at);
      continue;
    }
    const begun = { from, to, heights: [at] };
    open.push(begun);
    stacks.push(begun);
  }
  return stacks;
}

function piecesBetween(sorted: readonly PlacedPiece[], top: number, bottom: number): PlacedPiece[] {
  return sorted.slice(
    firstIndexInSorted(sorted, ({ y }) => y > top),
    firstIndexInSorted(sorted, ({ y }) => y >= bottom),
  );
}

function parts(upright: WholeLines, band: { top: number; bottom: number; from: number; to: number }): boolean {
  const inner = upright.after(band.from + INSIDE, band.top, band.bottom);
  return inner !== null && inner < band.to - INSIDE;
}
