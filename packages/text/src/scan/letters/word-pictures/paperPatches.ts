/** Clean paper for the place of a word, taken from the scan round it. */
import { clamp } from "@quorvel/core/geometry/numbers";
import { inflateRect } from "@quorvel/core/geometry/rect";
import { inkMapOf } from "../../inkMap";
import { SummedArea } from "../../paper/summedArea";
import { grownBySquare } from "../../pixelMaps";
import {
  clipBox,
  luminanceAt,
  meanAndDeviation,
  type PixelBox,
  paperRing,
  type RgbPicture,
  rgbLuminanceAt,
  type ScanPixels,
} from "../../scanPixels";

/** The scan round a word: what is lighter than the cut is paper. */
export interface WordSurroundings {
  readonly pixels: ScanPixels;
  readonly box: PixelBox;
  readonly paperCut: number;
}

/** The soft edge of ink reaches so far. */
const INK_MARGIN = 2;
const WIDEST_EDGE = 4;
const RING = 4;
const MOST_SCAN_PIXELS = 4_000_000;
const MOST_SAMPLES = 200_000;
const MOST_TILES = 4000;
export const ENOUGH_TILES = 4;
const [SMALLEST_TILE, LARGEST_TILE] = [4, 48];

/** Numbers in [0, 1) from a 32-bit xorshift; the state is never 0. */
export function xorshift(seed: number, insteadOfZero: number): () => number {
  let state = seed | 0 || insteadOfZero | 0;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return (state >>> 0) / 0x1_0000_0000;
  };
}

/** Samples of the paper's colour round the word, three bytes each. Knowing how dark the ink is keeps its edges out. */
export function paperAround({ pixels, box, paperCut }: WordSurroundings, ring = 3, ink?: number): Uint8Array {
  const cut = ink === undefined ? paperCut : paperCut + (paperCut - ink) / 2;
  const paper = paperRing(pixels, box, ring, cut).slice(0, MOST_SAMPLES);
  const samples = new Uint8Array(3 * paper.length);
  for (const [index, pixel] of paper.entries()) {
    samples.set(pixels.data.subarray(4 * pixel, 4 * pixel + 3), 3 * index);
  }
  return samples;
}

/** How many columns right of the box hold nothing darker than the cut, apart from the soft edge of the word itself. */
export function roomToRight(pixels: ScanPixels, box: PixelBox, inkCut: number): number {
  const { x2, y1, y2 } = clipBox({ ...box, y1: box.y1 - INK_MARGIN, y2: box.y2 + INK_MARGIN }, pixels);
  const hasInk = (x: number) => {
    for (let y = y1; y < y2; y++) if (luminanceAt(pixels, y * pixels.width + x) < inkCut) return true;
    return false;
  };
  let first = x2;
  while (first < Math.min(pixels.width, x2 + WIDEST_EDGE) && hasInk(first)) first++;
  let end = first;
  while (end < pixels.width && !hasInk(end)) end++;
  return end > first ? end - x2 : 0;
}

/** Fills the patch with pieces of clean paper, and tells how many there were to choose from: 0 leaves it as it is. */
export function patchPaperFromScan(patch: RgbPicture, { pixels, box, paperCut }: WordSurroundings, seed = 1): number {
  const { width, height, rgb } = patch;
  if (pixels.width * pixels.height > MOST_SCAN_PIXELS || rgb.length !== 3 * width * height) return 0;
  const ring = paperRing(pixels, box, RING, paperCut).map((pixel) => luminanceAt(pixels, pixel));
  if (ring.length < 8) return 0;

  const wanted = meanAndDeviation(ring);
  const area = clipBox(inflateRect(box, Math.max(4 * height, 120)), pixels);
  const inkNear = countInkNear(pixels, area, paperCut);
  let size = clamp(Math.round(0.7 * height), SMALLEST_TILE, LARGEST_TILE);
  let tiles = cleanTiles(pixels, { area, box, inkNear, wanted }, size);
  while (tiles.length < ENOUGH_TILES && size > SMALLEST_TILE) {
    size = Math.max(SMALLEST_TILE, Math.floor(size / 2));
    tiles = cleanTiles(pixels, { area, box, inkNear, wanted }, size);
  }
  if (tiles.length < ENOUGH_TILES) return 0;

  const best = tiles.sort((a, b) => a.score - b.score).slice(0, clamp(Math.ceil(tiles.length / 4), ENOUGH_TILES, 40));
  const random = xorshift(seed, 1);
  for (let top = 0; top < height; top += size) {
    for (let left = 0; left < width; left += size) {
      const tile = best[Math.floor(random() * best.length)]!;
      for (let y = 0; y < Math.min(size, height - top); y++) {
        for (let x = 0; x < Math.min(size, width - left); x++) {
          const source = 4 * ((tile.y + y) * pixels.width + tile.x + x);
          rgb.set(pixels.data.subarray(source, source + 3), 3 * ((top + y) * width + left + x));
        }
      }
    }
  }
  return tiles.length;
}

/** Counts the pixels of the area that are ink or its soft edge. */
function countInkNear(pixels: ScanPixels, area: PixelBox, cut: number): SummedArea {
  const near = grownBySquare(inkMapOf(pixels, area, cut), INK_MARGIN);
  return new SummedArea(near, (pixel) => near.on[pixel]!);
}

interface TileSearch {
  readonly area: PixelBox;
  readonly box: PixelBox;
  /** Counts pixels with ink near, in places of the area. */
  readonly inkNear: SummedArea;
  /** The tone of the paper round the word. */
  readonly wanted: ReturnType<typeof meanAndDeviation>;
}

interface Tile {
  readonly x: number;
  readonly y: number;
  /** How far its tone is from the wanted one. */
  readonly score: number;
}

function cleanTiles(pixels: ScanPixels, { area, box, inkNear, wanted }: TileSearch, size: number): Tile[] {
  const tiles: Tile[] = [];
  const step = Math.max(2, Math.floor(size / 2));
  for (let y = area.y1; y + size <= area.y2; y += step) {
    for (let x = area.x1; x + size <= area.x2; x += step) {
      if (tiles.length === MOST_TILES) return tiles;
      const isBeside =
        x + size <= box.x1 - INK_MARGIN ||
        x >= box.x2 + INK_MARGIN ||
        y + size <= box.y1 - INK_MARGIN ||
        y >= box.y2 + INK_MARGIN;
      const [left, top] = [x - area.x1, y - area.y1];
      if (!isBeside || inkNear.sum({ x1: left, y1: top, x2: left + size, y2: top + size }) > 0) continue;
      const levels: number[] = [];
      for (let row = y; row < y + size; row++) {
        for (let column = x; column < x + size; column++) levels.push(luminanceAt(pixels, row * pixels.width + column));
      }
      const { mean, deviation } = meanAndDeviation(levels);
      tiles.push({ x, y, score: Math.abs(mean - wanted.mean) + Math.abs(deviation - wanted.deviation) });
    }
  }
  return tiles;
}

/** Takes clean stretches of the rows above the word into the patch's top half, and of those below into the other. */
export function copyRowsBeside(patch: RgbPicture, { pixels, box, paperCut }: WordSurroundings, leastRun: number): void {
  const { width, height, rgb } = patch;
  const isInk = (x: number, y: number) =>
    x >= 0 && x < pixels.width && y >= 0 && y < pixels.height && luminanceAt(pixels, y * pixels.width + x) < paperCut;
  const isClean = (x: number, y: number) => {
    if (x < 0 || x >= pixels.width) return false;
    for (let row = y - INK_MARGIN; row <= y + INK_MARGIN; row++) {
      for (let column = x - INK_MARGIN; column <= x + INK_MARGIN; column++) if (isInk(column, row)) return false;
    }
    return true;
  };
  for (let row = 0; row < height; row++) {
    const source = row < height / 2 ? box.y1 - 1 - row : box.y2 + height - 1 - row;
    if (source < 0 || source >= pixels.height) continue;
    for (let first = 0; first < width; first++) {
      let end = first;
      while (end < width && isClean(box.x1 + end, source)) end++;
      for (let x = first; end - first >= leastRun && x < end; x++) {
        const pixel = 4 * (source * pixels.width + box.x1 + x);
        rgb.set(pixels.data.subarray(pixel, pixel + 3), 3 * (row * width + x));
      }
      first = Math.max(first, end);
    }
  }
}

/** Brings the patch to the tone of the paper outside each side, fading from one side to the others. */
export function levelWithPaper(patch: RgbPicture, { pixels, box, paperCut }: WordSurroundings): void {
  const { width, height, rgb } = patch;
  const scanLevel = (x: number, y: number) => {
    if (x < 0 || y < 0 || x >= pixels.width || y >= pixels.height) return null;
    const level = luminanceAt(pixels, y * pixels.width + x);
    return level >= paperCut ? level : null;
  };
  const patchLevel = (x: number, y: number) =>
    x >= 0 && x < width && y >= 0 && y < height ? rgbLuminanceAt(rgb, y * width + x) : null;
  const reach = Math.max(8, Math.round(height / 2));
  // Depth counts from the side: 0 is the outermost pixel of the patch, -1 the first one outside.
  const sides = [
    offsetsAlong(width, reach, (at, depth) =>
      depth < 0 ? scanLevel(box.x1 + at, box.y1 + depth) : patchLevel(at, depth),
    ),
    offsetsAlong(width, reach, (at, depth) =>
      depth < 0 ? scanLevel(box.x1 + at, box.y2 - 1 - depth) : patchLevel(at, height - 1 - depth),
    ),
    offsetsAlong(height, reach, (at, depth) =>
      depth < 0 ? scanLevel(box.x1 + depth, box.y1 + at) : patchLevel(depth, at),
    ),
    offsetsAlong(height, reach, (at, depth) =>
      depth < 0 ? scanLevel(box.x2 - 1 - depth, box.y1 + at) : patchLevel(width - 1 - depth, at),
    ),
  ] as const;
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      let [sum, weights] = [0, 0];
      for (const [side, [at, distance]] of (
        [
          [x, y],
          [x, height - 1 - y],
          [y, x],
          [y, width - 1 - x],
        ] as const
      ).entries()) {
        const offset = sides[side]![at];
        if (offset === null || offset === undefined) continue;
        const weight = 1 / (distance + 1);
        sum += weight * offset;
        weights += weight;
      }
      if (weights === 0) continue;
      const first = 3 * (y * width + x);
      for (let at = first; at < first + 3; at++) rgb[at] = clamp(Math.round(rgb[at]! + sum / weights), 0, 255);
    }
  }
}

/** For each place along a side how much lighter the paper outside is than the patch; null where there is too little of it. */
function offsetsAlong(
  length: number,
  reach: number,
  levelAt: (at: number, depth: number) => number | null,
): (number | null)[] {
  const sums = Array.from({ length }, (_, at) => {
    const sum = { outside: 0, outsides: 0, inside: 0, insides: 0 };
    for (let depth = -RING; depth < RING; depth++) {
      const level = levelAt(at, depth);
      if (level === null) continue;
      if (depth < 0) {
        sum.outside += level;
        sum.outsides++;
      } else {
        sum.inside += level;
        sum.insides++;
      }
    }
    return sum;
  });
  return sums.map((_, at) => {
    const near = sums.slice(Math.max(0, at - reach), at + reach + 1);
    const total = (key: keyof (typeof sums)[number]) => near.reduce((sum, place) => sum + place[key], 0);
    const [outsides, insides] = [total("outsides"), total("insides")];
    return outsides < 8 || insides < 8 ? null : total("outside") / outsides - total("inside") / insides;
  });
}
