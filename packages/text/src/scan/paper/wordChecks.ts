/** Whether a word that was drawn anew shows as a patch: its paper is held against the scan round it. */

import type { Size } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import {
  inflateRect,
  moveRect,
  rectContainsRect,
  rectHeight,
  rectIntersection,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { grownBySquare, pixelMap, takeShape } from "../pixelMaps";
import {
  clipBox,
  luminanceAt,
  meanAndDeviation,
  type PixelBox,
  rgbLuminanceAt,
  type ScanPixels,
  upperMedian,
} from "../scanPixels";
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
  /** How much the paper differs inside and outside. */
  readonly step: number;
  readonly ok: boolean;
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
  if (inside!.length < FEWEST || near!.length < FEWEST) return { side, step: 0, ok: true };
  const reach = Math.max(FEWEST, Math.round(length / 4));
  const beyond = [...strip(0, -reach, 0), ...strip(0, length, length + reach)];
  // What lies next to the patch may run on past its ends, such as a shade: then the paper beyond it is looked at.
  const runsOn =
    Math.min(beyond.length, middle!.length) >= FEWEST &&
    Math.abs(upperMedian(beyond) - nearLevel!) <= LEAST_STEP &&
    Math.abs(nearLevel! - middleLevel!) > LEAST_STEP;
  const step = Math.abs(insideLevel! - (runsOn ? middleLevel! : nearLevel!));
  const hasBeyond = Math.min(middle!.length, far!.length) >= FEWEST;
  const natural = hasBeyond ? Math.abs(middleLevel! - upperMedian(far!)) : 0;
  const allowed = Math.max(LEAST_STEP, 0.25 * meanAndDeviation(runsOn ? middle! : near!).deviation);
  return { side, step: roundTo(step, 1), ok: step <= natural + allowed };
}

/** The patch in its place with the scan round it. Knows the word's own ink from that of others. */
class BorderRegion {
  readonly #box: PixelBox;
  /** Of clean paper; NaN for what is ink, too near to that of others, or outside the scan. */
  readonly #levels: readonly number[];

  constructor(patch: ScanPatch, scan: ScanPixels, inkLevel: number) {
    const { box } = patch;
    const all = { x1: 0, y1: 0, x2: scan.width, y2: scan.height };
    this.#box = inflateRect(box, 3 * STRIP + GUARD + 2);
    const levels = levelsIn(this.#box, scan, (pixel, x, y) => {
      const spot = { x1: x, y1: y, x2: x + 1, y2: y + 1 };
      if (rectContainsRect(box, spot)) return rgbLuminanceAt(patch.rgb, (y - box.y1) * patch.width + x - box.x1);
      return rectContainsRect(all, spot) ? luminanceAt(scan, pixel) : Number.NaN;
    });
    const size = { width: rectWidth(this.#box), height: rectHeight(this.#box) };
    const ink = pixelMap(size, (x, y) => levels[y * size.width + x]! < inkLevel);
    const others = { ...size, on: ink.on.slice() };
    const { x1, y1, x2, y2 } = moveRect(inflateRect(box, 1), -this.#box.x1, -this.#box.y1);
    const takeOutOwn = (x: number, y: number) => {
      if (others.on[y * size.width + x]) takeShape(others, y * size.width + x);
    };
    for (let x = x1; x < x2; x++) for (const y of [y1, y2 - 1]) takeOutOwn(x, y);
    for (let y = y1; y < y2; y++) for (const x of [x1, x2 - 1]) takeOutOwn(x, y);
    const nearOthers = grownBySquare(others, GUARD);
    this.#levels = levels.map((level, pixel) => (ink.on[pixel] || nearOthers.on[pixel] ? Number.NaN : level));
  }

  /** How light the clean paper in a box is. */
  cleanLevels(box: PixelBox): number[] {
    const { x1, y1 } = this.#box;
    const inside = rectIntersection(box, this.#box);
    if (!inside) return [];
    const size = { width: rectWidth(this.#box), height: rectHeight(this.#box) };
    const levels = levelsIn(moveRect(inside, -x1, -y1), size, (pixel) => this.#levels[pixel]!);
    return levels.filter((level) => !Number.isNaN(level));
  }
}
