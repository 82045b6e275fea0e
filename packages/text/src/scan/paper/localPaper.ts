import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { inflateRect, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { inkMapOf } from "../inkMap";
import type { ScanLook } from "../letters/typedLetters";
import { grownBySquare, type PixelMap, pixelMap } from "../pixelMaps";
import { clipBox, luminanceAt, meanAndDeviation, type PixelBox, type ScanPixels } from "../scanPixels";
import type { ScanPatch } from "./patches";
import { SummedArea } from "./summedArea";

/** What is darker than `ink` is ink, what is at least as light as `paper` is paper; what lies between is neither. */
export interface PaperLevels {
  readonly ink: number;
  readonly paper: number;
}

export interface MaskedPatch extends ScanPatch {
  /** What is to be painted. */
  readonly mask: PixelMap;
}

type Rgb = readonly [number, number, number];
type Random = () => number;

const WHITE: Rgb = [255, 255, 255];
const FEWEST_PIXELS = 8;
const CELL_TRIES = 30;
const PIXEL_TRIES = 24;

/** The clean paper round a patch: its colour at each place, and grain to borrow. */
export class LocalPaper {
  readonly #context: PixelBox;
  readonly #isNearInk: PixelMap;
  readonly #usable: PixelMap;
  readonly #count: SummedArea;
  readonly #sums: readonly SummedArea[];
  /** By pixel of the context, as far as they were asked for. */
  readonly #means: (Rgb | null | undefined)[];
  readonly #radius: number;
  readonly #lightest: number;
  readonly #darkest: number;
  /** No paper is lighter, but for a few specks. */
  readonly tone: number;

  constructor(
    private readonly scan: ScanPixels,
    { box, height, width, mask }: MaskedPatch,
    margin: number,
    levels: PaperLevels,
    { blur, grain }: Pick<ScanLook, "blur" | "grain">,
  ) {
    this.#radius = Math.max(4, Math.ceil(0.6 * height));
    const context = clipBox(inflateRect(box, Math.max(6, Math.ceil(height / 2) + margin)), scan);
    this.#context = context;
    const size = { width: rectWidth(context), height: rectHeight(context) };
    this.#means = new Array(size.width * size.height).fill(undefined);
    this.#isNearInk = grownBySquare(
      inkMapOf(scan, context, levels.paper),
      clamp(Math.ceil(2 * Math.max(0, blur)), 1, 8),
    );
    const isMasked = (x: number, y: number) => {
      const [column, row] = [x + context.x1 - box.x1, y + context.y1 - box.y1];
      return column >= 0 && row >= 0 && column < width && row < height && mask.on[row * width + column] === 1;
    };
    this.#usable = pixelMap(size, (x, y) => !this.#isNearInk.on[y * size.width + x] && !isMasked(x, y));
    const { on } = this.#usable;
    this.#count = new SummedArea(size, (pixel) => on[pixel]!);
    this.#sums = [0, 1, 2].map(
      (channel) => new SummedArea(size, (pixel) => (on[pixel] ? scan.data[4 * this.#scanPixel(pixel) + channel]! : 0)),
    );
    const samples: number[] = [];
    for (let y = 0; y < size.height; y += 2) {
      for (let x = 0; x < size.width; x += 2) if (on[y * size.width + x]) samples.push(this.#levelAt(x, y));
    }
    samples.sort((a, b) => a - b);
    this.tone = samples[Math.floor(0.95 * samples.length)] ?? 255;
    this.#lightest = 2.5 * Math.max(1, grain);
    this.#darkest = 3 * Math.max(1, grain, meanAndDeviation(samples).deviation);
  }

  #scanPixel(pixel: number): number {
    const { x1, y1 } = this.#context;
    const { width } = this.#isNearInk;
    return (y1 + Math.floor(pixel / width)) * this.scan.width + x1 + (pixel % width);
  }

  /** Of a pixel of the context. */
  #levelAt(x: number, y: number): number {
    return luminanceAt(this.scan, (y + this.#context.y1) * this.scan.width + x + this.#context.x1);
  }

  /** The number of the context's pixel at a place of the scan; -1 outside. */
  #contextPixel(x: number, y: number): number {
    const { x1, y1, x2, y2 } = this.#context;
    return x >= x1 && x < x2 && y >= y1 && y < y2 ? (y - y1) * (x2 - x1) + x - x1 : -1;
  }

  /** How light the paper is at a place of the scan; null where there is ink, or too near to it. */
  cleanLevel(x: number, y: number): number | null {
    const pixel = this.#contextPixel(x, y);
    if (pixel < 0 || this.#isNearInk.on[pixel]) return null;
    return luminanceAt(this.scan, y * this.scan.width + x);
  }

  /** The colour of the paper round a place of the scan; null where none is near. */
  #meanAt(x: number, y: number): Rgb | null {
    const pixel = this.#contextPixel(x, y);
    let mean = this.#means[pixel];
    if (mean === undefined) {
      mean = this.#findMean(x, y);
      this.#means[pixel] = mean;
    }
    return mean;
  }

  #findMean(x: number, y: number): Rgb | null {
    const { x1, y1 } = this.#context;
    for (const radius of [this.#radius, 2 * this.#radius, 4 * this.#radius]) {
      const place = { x1: x - x1 - radius, y1: y - y1 - radius, x2: x - x1 + radius + 1, y2: y - y1 + radius + 1 };
      const square = clipBox(place, this.#usable);
      const count = this.#count.sum(square);
      if (count >= FEWEST_PIXELS) return this.#sums.map((sums) => sums.sum(square) / count) as unknown as Rgb;
    }
    return null;
  }

  /** By how much the paper at a place differs from that round it; null where it isn't clean. */
  #grainAt(x: number, y: number): Rgb | null {
    const pixel = this.#contextPixel(x, y);
    const mean = pixel >= 0 && this.#usable.on[pixel] ? this.#meanAt(x, y) : null;
    if (!mean) return null;
    const at = 4 * (y * this.scan.width + x);
    const channel = (index: 0 | 1 | 2) =>
      clamp(this.scan.data[at + index]! - mean[index], -this.#darkest, this.#lightest);
    return [channel(0), channel(1), channel(2)];
  }

  /** Paints what is masked, and gives the grain of each pixel, three numbers each. */
  paint({ box, width, height, rgb, mask }: MaskedPatch, random: Random): Float32Array {
    const grains = new Float32Array(rgb.length);
    const cells = new GrainCells((x, y) => this.#grainAt(x, y), box, height, Math.max(8, 2 * this.#radius), random);
    for (let pixel = 0; pixel < mask.on.length; pixel++) {
      if (!mask.on[pixel]) continue;
      const [x, y] = [box.x1 + (pixel % width), box.y1 + Math.floor(pixel / width)];
      const base = this.#meanAt(x, y) ?? WHITE;
      const grain = cells.grainFor(x, y);
      for (const channel of [0, 1, 2] as const) {
        grains[3 * pixel + channel] = grain[channel];
        rgb[3 * pixel + channel] = clamp(Math.round(base[channel] + grain[channel]), 0, 255);
      }
    }
    return grains;
  }
}

/** Borrows grain in pieces that run into each other, so that neither a pattern nor a seam shows. */
class GrainCells {
  readonly #side: number;
  readonly #shifts = new Map<number, Point>();

  constructor(
    private readonly grainAt: (x: number, y: number) => Rgb | null,
    private readonly patch: PixelBox,
    height: number,
    private readonly reach: number,
    private readonly random: Random,
  ) {
    this.#side = Math.max(4, Math.round(height / 4));
  }

  grainFor(x: number, y: number): Rgb {
    const half = this.#side >> 1;
    const [across, down] = [(x - this.patch.x1 - half) / this.#side, (y - this.patch.y1 - half) / this.#side];
    const [column, row] = [Math.floor(across), Math.floor(down)];
    const sum: [number, number, number] = [0, 0, 0];
    let squares = 0;
    for (const [dx, dy] of [
      [0, 0],
      [1, 0],
      [0, 1],
      [1, 1],
    ] as const) {
      const weight = (1 - Math.abs(across - column - dx)) * (1 - Math.abs(down - row - dy));
      const shift = weight > 0 ? this.#shiftOf(column + dx, row + dy) : null;
      const grain = shift && this.grainAt(x + shift.x, y + shift.y);
      if (!grain) continue;
      for (const channel of [0, 1, 2] as const) sum[channel] += weight * grain[channel];
      squares += weight ** 2;
    }
    // A plain mean of several grains would be smoother than the paper.
    if (squares > 0) return sum.map((value) => value / Math.sqrt(squares)) as unknown as Rgb;
    return this.#findGrain(x, y, PIXEL_TRIES)?.grain ?? [0, 0, 0];
  }

  /** Where a cell takes its grain from. One that has found none looks again the next time. */
  #shiftOf(column: number, row: number): Point | null {
    const key = (row + 1) * 65_536 + column + 1;
    const known = this.#shifts.get(key);
    if (known) return known;
    const half = this.#side >> 1;
    const centre = { x: this.patch.x1 + column * this.#side + half, y: this.patch.y1 + row * this.#side + half };
    const found = this.#findGrain(centre.x, centre.y, CELL_TRIES);
    if (found) this.#shifts.set(key, found.shift);
    return found?.shift ?? null;
  }

  #findGrain(x: number, y: number, tries: number): { readonly shift: Point; readonly grain: Rgb } | null {
    const draw = () => Math.floor(this.random() * (2 * this.reach + 1)) - this.reach;
    for (let tried = 0; tried < tries; tried++) {
      const shift = { x: draw(), y: draw() };
      const grain = this.grainAt(x + shift.x, y + shift.y);
      if (grain) return { shift, grain };
    }
    return null;
  }
}
