/** Whether a word that was drawn anew shows as a patch: its paper is held against the scan round it. */
import { inflateRect, rectContainsRect, rectHeight, rectWidth, roundTo, type Size } from "@quorvel/core/geometry";
import { clipBox, luminanceAt, type PixelBox, rgbLuminanceAt, type ScanPixels, upperMedian } from "../pixels";
import type { ScanPatch } from "./patches";

export interface PaperThirds {
  /** How light the paper is in each third of the patch, from the left. */
  readonly levels: readonly number[];
  /** How light it is round that third. */
  readonly rings: readonly number[];
  readonly ok: boolean;
}

/** Grey levels that nobody sees. */
const SAME_PAPER = 3;
const RING = 6;

/** What is darker than the ink level is no paper. */
export function paperThirds(patch: ScanPatch, scan: ScanPixels, inkLevel: number): PaperThirds {
  const { width, height, box } = patch;
  const isPaper = (level: number) => level >= inkLevel;
  const thirds = [0, 1, 2].map((third) => {
    const [start, end] = [Math.floor((third * width) / 3), Math.floor(((third + 1) * width) / 3)];
    const inside = levelsIn({ x1: start, y1: 0, x2: end, y2: height }, patch, (pixel) =>
      rgbLuminanceAt(patch.rgb, pixel),
    );
    const round = {
      x1: box.x1 + start - (third === 0 ? RING : 0),
      y1: box.y1 - RING,
      x2: box.x1 + end + (third === 2 ? RING : 0),
      y2: box.y2 + RING,
    };
    const ring = levelsIn(clipBox(round, scan), scan, (pixel, x, y) => {
      const isInside = x >= box.x1 && x < box.x2 && y >= box.y1 && y < box.y2;
      return isInside ? Number.NaN : luminanceAt(scan, pixel);
    });
    return { level: upperMedian(inside.filter(isPaper)), ring: upperMedian(ring.filter(isPaper)) };
  });
  return {
    levels: thirds.map(({ level }) => roundTo(level, 1)),
    rings: thirds.map(({ ring }) => roundTo(ring, 1)),
    ok: thirds.every(({ level, ring }) => Math.abs(level - ring) <= SAME_PAPER),
  };
}

function levelsIn(
  { x1, y1, x2, y2 }: PixelBox,
  { width }: Size,
  levelAt: (pixel: number, x: number, y: number) => number,
): number[] {
  const levels: number[] = [];
  for (let y = y1; y < y2; y++) for (let x = x1; x < x2; x++) levels.push(levelAt(y * width + x, x, y));
  return levels;
}

const SIDES = ["top", "bottom", "left", "right"] as const;

export interface BorderSide {
  readonly side: (typeof SIDES)[number];
  readonly inside: number;
  readonly outside: number;
  /** Between the two, and between two strips of the scan further out. */
  readonly step: number;
  readonly natural: number;
  readonly allow: number;
  readonly ok: boolean;
  /** What lies next to the patch runs on past its ends, such as a shade: the paper beyond it was looked at. */
  readonly along?: true;
}

export interface BorderSteps {
  readonly sides: readonly BorderSide[];
  readonly ok: boolean;
}

const STRIP = 3;
const LEAST_STEP = 2;
/** Pixels so near to other ink are no clean paper. */
const GUARD = 2;
const FEWEST = 6;

/** Whether the paper changes at a side of the patch more than it does beyond it. */
export function borderSteps(patch: ScanPatch, scan: ScanPixels, inkLevel: number): BorderSteps {
  const region = new BorderRegion(patch, scan, inkLevel);
  const sides = SIDES.map((side) => borderSide(side, patch, region));
  return { sides, ok: sides.every(({ ok }) => ok) };
}

function borderSide(side: BorderSide["side"], { width, height, box }: ScanPatch, region: BorderRegion): BorderSide {
  const thick = Math.max(1, Math.min(STRIP, Math.floor(Math.min(width, height) / 3)));
  const isLevel = side === "top" || side === "bottom";
  const length = isLevel ? width : height;
  /** Strips at a distance from the side's line, outwards; by default along the whole side. */
  const strip = (from: number, start = 0, end = length): number[] => {
    const to = from + thick;
    const [x1, x2] = side === "left" ? [box.x1 - to, box.x1 - from] : [box.x2 + from, box.x2 + to];
    const [y1, y2] = side === "top" ? [box.y1 - to, box.y1 - from] : [box.y2 + from, box.y2 + to];
    return region.cleanLevels(
      isLevel ? { x1: box.x1 + start, x2: box.x1 + end, y1, y2 } : { x1, x2, y1: box.y1 + start, y2: box.y1 + end },
    );
  };
  const [inside, near, middle, far] = [-thick, 0, thick, 2 * thick].map((from) => strip(from));
  const [insideLevel, nearLevel, middleLevel] = [inside!, near!, middle!].map((levels) => upperMedian(levels));
  if (inside!.length < FEWEST || near!.length < FEWEST) {
    const levels = { inside: roundTo(insideLevel!, 1), outside: roundTo(nearLevel!, 1) };
    return { side, ...levels, step: 0, natural: 0, allow: LEAST_STEP, ok: true };
  }
  const reach = Math.max(FEWEST, Math.round(length / 4));
  const beyond = [...strip(0, -reach, 0), ...strip(0, length, length + reach)];
  const along =
    Math.min(beyond.length, middle!.length) >= FEWEST &&
    Math.abs(upperMedian(beyond) - nearLevel!) <= LEAST_STEP &&
    Math.abs(nearLevel! - middleLevel!) > LEAST_STEP;
  const outside = along ? middle! : near!;
  const outsideLevel = along ? middleLevel! : nearLevel!;
  const step = Math.abs(insideLevel! - outsideLevel);
  const hasBeyond = Math.min(middle!.length, far!.length) >= FEWEST;
  const natural = hasBeyond ? Math.abs(middleLevel! - upperMedian(far!)) : 0;
  const allow = Math.max(LEAST_STEP, 0.25 * deviation(outside));
  const figures = { inside: insideLevel!, outside: outsideLevel, step, natural, allow };
  const rounded = Object.fromEntries(Object.entries(figures).map(([name, value]) => [name, roundTo(value, 1)]));
  return { side, ...(rounded as typeof figures), ok: step <= natural + allow, ...(along && { along }) };
}

function deviation(values: readonly number[]): number {
  const mean = values.reduce((sum, value) => sum + value, 0) / values.length;
  return Math.sqrt(values.reduce((sum, value) => sum + (value - mean) ** 2, 0) / values.length);
}

/** The patch in its place with the scan round it. Knows the word's own ink from that of others. */
class BorderRegion {
  readonly #box: PixelBox;
  readonly #width: number;
  /** NaN outside the scan. */
  readonly #levels: Float64Array;
  readonly #isInk: Uint8Array;
  readonly #isForeign: Uint8Array;

  constructor(patch: ScanPatch, scan: ScanPixels, inkLevel: number) {
    const { box } = patch;
    const all = { x1: 0, y1: 0, x2: scan.width, y2: scan.height };
    this.#box = inflateRect(box, 3 * STRIP + GUARD + 2);
    this.#width = rectWidth(this.#box);
    this.#levels = Float64Array.from(
      levelsIn(this.#box, scan, (pixel, x, y) => {
        const spot = { x1: x, y1: y, x2: x + 1, y2: y + 1 };
        if (rectContainsRect(box, spot)) return rgbLuminanceAt(patch.rgb, (y - box.y1) * patch.width + x - box.x1);
        return rectContainsRect(all, spot) ? luminanceAt(scan, pixel) : Number.NaN;
      }),
    );
    this.#isInk = Uint8Array.from(this.#levels, (level) => (level < inkLevel ? 1 : 0));
    this.#isForeign = this.#isInk.slice();
    this.#takeOutOwn(inflateRect(box, 1));
  }

  #takeOutOwn(edge: PixelBox): void {
    const open: number[] = [];
    const height = rectHeight(this.#box);
    const take = (x: number, y: number) => {
      const at = y * this.#width + x;
      if (x < 0 || y < 0 || x >= this.#width || y >= height || !this.#isForeign[at]) return;
      this.#isForeign[at] = 0;
      open.push(at);
    };
    const { x1, y1 } = this.#box;
    for (let x = edge.x1; x < edge.x2; x++) for (const y of [edge.y1, edge.y2 - 1]) take(x - x1, y - y1);
    for (let y = edge.y1; y < edge.y2; y++) for (const x of [edge.x1, edge.x2 - 1]) take(x - x1, y - y1);
    for (let at = open.pop(); at !== undefined; at = open.pop()) {
      const [x, y] = [at % this.#width, Math.floor(at / this.#width)];
      for (let dy = -1; dy <= 1; dy++) for (let dx = -1; dx <= 1; dx++) take(x + dx, y + dy);
    }
  }

  /** How light the paper in a box is, without what lies near to other ink. */
  cleanLevels({ x1, y1, x2, y2 }: PixelBox): number[] {
    const levels: number[] = [];
    const [left, top, height] = [this.#box.x1, this.#box.y1, rectHeight(this.#box)];
    for (let y = Math.max(0, y1 - top); y < Math.min(height, y2 - top); y++) {
      for (let x = Math.max(0, x1 - left); x < Math.min(this.#width, x2 - left); x++) {
        const at = y * this.#width + x;
        if (!Number.isNaN(this.#levels[at]) && !this.#isInk[at] && !this.#isNearForeign(x, y)) {
          levels.push(this.#levels[at]!);
        }
      }
    }
    return levels;
  }

  #isNearForeign(x: number, y: number): boolean {
    for (let row = Math.max(0, y - GUARD); row <= Math.min(rectHeight(this.#box) - 1, y + GUARD); row++) {
      for (let column = Math.max(0, x - GUARD); column <= Math.min(this.#width - 1, x + GUARD); column++) {
        if (this.#isForeign[row * this.#width + column]) return true;
      }
    }
    return false;
  }
}
