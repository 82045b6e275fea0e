import { bidiLevels } from "@quorvel/core/bidi/text-order/levels";
import { mirrorText } from "@quorvel/core/bidi/text-order/mirror";
import { visualRunOrder } from "@quorvel/core/bidi/text-order/order";
import type { Point } from "@quorvel/core/geometry/geometry";
import { dotProduct, perpendicular } from "@quorvel/core/geometry/point";
import { type BandedLine, VERTICAL_REACH } from "../reading-order/blocks";
import type { AngleGroup } from "./angleGroups";
import type { PlacedRun, RunLayout } from "./runLayout";

/** How near to each other, in heights, equal texts must lie to count as one. */
const TOLERANCE = 0.2;

/** Bounds the work on a page with thousands of equal texts below each other. */
const MAX_COMPARED = 1000;

/** Finds text that was drawn twice to look bold or to cast a shadow. Runs come in ascending order of `lo`. */
class DuplicateFinder {
  readonly #byText = new Map<string, PlacedRun[]>();

  has({ run, base, lo }: PlacedRun): boolean {
    const tolerance = TOLERANCE * run.height;
    const same = this.#byText.get(run.text) ?? [];
    const first = Math.max(0, same.length - MAX_COMPARED);
    for (let index = same.length - 1; index >= first && lo - same[index].lo < tolerance; index--) {
      if (Math.abs(base - same[index].base) < tolerance) return true;
    }
    return false;
  }

  add(placed: PlacedRun): void {
    const same = this.#byText.get(placed.run.text);
    if (same) same.push(placed);
    else this.#byText.set(placed.run.text, [placed]);
  }
}

/** A line on the way to the page's text. */
export interface RunLine extends BandedLine {
  readonly dir: Point;
  readonly angle: number;
  readonly rtl: boolean;
  readonly mixed: boolean;
  /** In reading order. */
  readonly runs: readonly PlacedRun[];
}

export interface LineOptions {
  /** How far from a line's first run others may lie above or below it, in heights. */
  readonly lineTolerance: number;
  /** A gap of more than this many characters cuts a line in two. */
  readonly columnGapFactor: number;
}

/** Narrow columns, and texts of other sizes beside each other, stand only this many characters apart. */
const SEPARATE_GAP_FACTOR = 1.5;

/** Texts of which one is this many times as high as the other don't belong together unless they were drawn in one go. */
const OTHER_SIZE = 1.5;

/** The lines of a group: band by band from the top, from left to right within a band. */
export function buildLines(group: AngleGroup, options: LineOptions): RunLine[] {
  const placed = group.runs.map((run) => placeRun(run, group.dir));
  return bandsOf(placed, options.lineTolerance)
    .flatMap((band) => rowsOf(band, options))
    .flatMap((lines, band) =>
      lines
        .map(withoutCoveredBlanks)
        .map(withoutOuterBlanks)
        .filter((line) => line.length > 0)
        .map((line) => makeLine(line, band, group)),
    );
}

function placeRun(run: RunLayout, dir: Point): PlacedRun {
  const start = dotProduct(run.origin, dir);
  const end = dotProduct(run.end, dir);
  return {
    run,
    base: dotProduct(run.origin, perpendicular(dir)),
    lo: Math.min(start, end),
    hi: Math.max(start, end),
  };
}

/** Runs that stand at about the same height as the tallest of them: small ones may be raised above it or lowered. */
function bandsOf(placed: readonly PlacedRun[], lineTolerance: number): PlacedRun[][] {
  const bands: PlacedRun[][] = [];
  let tallest: PlacedRun | null = null;
  for (const entry of placed.toSorted((a, b) => b.base - a.base || a.lo - b.lo)) {
    const { height } = entry.run;
    if (tallest && tallest.base - entry.base < lineTolerance * Math.max(height, tallest.run.height)) {
      bands[bands.length - 1].push(entry);
      if (height > tallest.run.height) tallest = entry;
    } else {
      bands.push([entry]);
      tallest = entry;
    }
  }
  return bands;
}

/**
 * The lines of a band, mostly one row of them. A tall text, such as a sheet's number, also draws in lines that stand one
 * above the other far beside it: they part again once they are apart from it.
 */
function rowsOf(band: readonly PlacedRun[], { lineTolerance, columnGapFactor }: LineOptions): PlacedRun[][][] {
  const rows: PlacedRun[][][] = [];
  for (const line of cutBand(band, columnGapFactor)) {
    for (const [row, part] of bandsOf(line, lineTolerance).entries()) {
      rows[row] ??= [];
      for (const partLine of cutBand(part, columnGapFactor)) rows[row].push(partLine);
    }
  }
  return rows;
}

/** Cuts a band into lines at wide gaps, and leaves out what was drawn twice. */
function cutBand(band: readonly PlacedRun[], columnGapFactor: number): PlacedRun[][] {
  const lines: PlacedRun[][] = [[]];
  let drawn = new DuplicateFinder();
  let last: PlacedRun | null = null;
  let right = Number.NEGATIVE_INFINITY;
  for (const entry of band.toSorted((a, b) => a.lo - b.lo)) {
    if (drawn.has(entry)) continue;
    if (!entry.run.isBlank) {
      if (last && entry.lo - right > widestGap(entry.run, last.run, columnGapFactor)) {
        lines.push([]);
        drawn = new DuplicateFinder();
        right = Number.NEGATIVE_INFINITY;
      }
      last = entry;
      right = Math.max(right, entry.hi);
    }
    lines[lines.length - 1].push(entry);
    drawn.add(entry);
  }
  return lines;
}

function widestGap(run: RunLayout, previous: RunLayout, columnGapFactor: number): number {
  const advance = (run.meanAdvance + previous.meanAdvance) / 2;
  const factor = areSeparate(run, previous) ? Math.min(SEPARATE_GAP_FACTOR, columnGapFactor) : columnGapFactor;
  return factor * (advance || run.height / 2);
}

/** Whether the file ends a line between them, and goes on right below it as in a column, or in another size. */
function areSeparate({ height }: RunLayout, previous: RunLayout): boolean {
  if (previous.lineStep === null) return false;
  const isInColumn = previous.lineStep > 0 && previous.lineStep <= VERTICAL_REACH * previous.height;
  return isInColumn || Math.max(height, previous.height) >= OTHER_SIZE * Math.min(height, previous.height);
}

/** Where a file draws words in another order than from left to right, the renderer makes up blanks that lie over them. */
function withoutCoveredBlanks(line: readonly PlacedRun[]): PlacedRun[] {
  return line.filter(({ run, lo, hi }, index) => {
    const next = line[index + 1];
    return !run.isBlank || !next || next.lo >= (lo + hi) / 2;
  });
}

function withoutOuterBlanks(line: readonly PlacedRun[]): PlacedRun[] {
  const isInk = ({ run }: PlacedRun) => !run.isBlank;
  return line.slice(Math.max(0, line.findIndex(isInk)), line.findLastIndex(isInk) + 1);
}

function makeLine(placed: readonly PlacedRun[], band: number, { dir, angle }: AngleGroup): RunLine {
  return {
    dir,
    angle,
    band,
    base: placed.reduce((sum, { base }) => sum + base, 0) / placed.length,
    lo: placed[0].lo,
    hi: placed.reduce((most, { hi }) => Math.max(most, hi), Number.NEGATIVE_INFINITY),
    height: placed.reduce((most, { run }) => Math.max(most, run.height), 0),
    ...readingOrderOf(placed),
  };
}

function readingOrderOf(placed: readonly PlacedRun[]): Pick<RunLine, "runs" | "rtl" | "mixed"> {
  if (!placed.some(({ run }) => run.rtl || run.rtlChars.includes(1))) return { runs: placed, rtl: false, mixed: false };
  const rtl = isMostlyRtl(placed);
  const levels = bidiLevels(
    placed.map(({ run }) => run.kind),
    rtl ? 1 : 0,
  );
  // Where text runs from right to left brackets are drawn turned round. Most files hold the typed ones all the same;
  // those that hold the drawn ones draw each of them on its own.
  const holdsTyped = placed.some(({ run }) => run.rtl && mirrorText(run.text) !== run.text);
  const runsAgainstLine = placed.some(({ run }, index) => run.kind !== "ON" && (levels[index] % 2 === 1) !== rtl);
  return {
    runs: visualRunOrder(levels).map((index) => {
      const isDrawn = !holdsTyped && levels[index] % 2 === 1 && placed[index].run.text.length === 1;
      return isDrawn ? withTurnedBracket(placed[index]) : placed[index];
    }),
    rtl,
    mixed: runsAgainstLine || placed.some(({ run }) => run.rtlChars.includes(1) && run.rtlChars.includes(0)),
  };
}

function withTurnedBracket({ run, ...place }: PlacedRun): PlacedRun {
  return { ...place, run: { ...run, text: mirrorText(run.text) } };
}

/** Signs, digits and marks on their own don't tell. */
function isMostlyRtl(placed: readonly PlacedRun[]): boolean {
  let all = 0;
  let rightToLeft = 0;
  for (const { run } of placed) {
    if (run.kind === "ON" || run.kind === "EN") continue;
    all += run.text.length;
    if (run.rtl) rightToLeft += run.text.length;
  }
  return rightToLeft > all / 2;
}
