import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import type { RasterPicture } from "../picture";

/** Samples along each side of a pixel. */
export const SAMPLES = 3;
const MAX_WORK = 256_000_000;
const MIN_CORNERS = 8;
const MAX_CORNERS = 24;

/** A closed line, in samples. */
type CanvasRing = readonly Point[];

/** The colour at a place of the canvas, in samples; null where nothing is painted. */
export type Shader = (x: number, y: number) => Colour | null;

export interface Painting {
  readonly paint: Colour | Shader;
  readonly alpha: number;
  /** In pixels. */
  readonly clip: Rect;
  /** How much of the paint each sample takes, from 0 to 255. */
  readonly mask: Uint8Array | null;
}

interface CanvasStroke {
  /** In samples. */
  readonly width: number;
  /** 0 is butt, 1 round, 2 square. */
  readonly cap: number;
  /** 0 is pointed, 1 round, 2 cut off. */
  readonly join: number;
}

export interface Subpath {
  readonly points: CanvasRing;
  readonly isClosed: boolean;
}

/** Counts what drawing one picture costs, over all canvases that it needs. */
export class WorkMeter {
  used = 0;

  get isSpent(): boolean {
    return this.used > MAX_WORK;
  }

  /** False when it is too much. */
  charge(amount: number): boolean {
    this.used += amount;
    return !this.isSpent;
  }
}

/** A picture in the making, drawn in several samples a pixel. */
export class RasterCanvas {
  /** In samples. */
  readonly columns: number;
  readonly rows: number;
  /** Red, green, blue and alpha of each sample. */
  readonly samples: Uint8ClampedArray;
  /** For each sample of a row, how much the winding number changes there. */
  private readonly turns: Int32Array;

  constructor(
    readonly width: number,
    readonly height: number,
    private readonly meter: WorkMeter,
  ) {
    this.columns = width * SAMPLES;
    this.rows = height * SAMPLES;
    this.samples = new Uint8ClampedArray(4 * this.columns * this.rows);
    this.turns = new Int32Array((this.columns + 1) * this.rows);
  }

  fill(rings: readonly CanvasRing[], isEvenOdd: boolean, painting: Painting): void {
    const sound = rings.filter((ring) => ring.length > 1 && ring.every(isFinitePoint));
    if (sound.length === 0 || painting.alpha <= 0) return;
    const bounds = rectFromPoints(sound.flat());
    const area = this.areaOf(bounds);
    const edges = sound.reduce((sum, { length }) => sum + length, 0);
    if (!this.meter.charge((area.bottom - area.top) * (edges + this.columns))) return;
    for (const ring of sound) {
      let from = ring.at(-1)!;
      for (const to of ring) {
        this.addEdge(from, to, area);
        from = to;
      }
    }
    this.paintCovered(area, isEvenOdd, painting);
  }

  /** The samples that a box touches. */
  private areaOf({ x1, y1, x2, y2 }: Rect) {
    return {
      left: clamp(Math.floor(x1), 0, this.columns),
      right: clamp(Math.ceil(x2), 0, this.columns),
      top: clamp(Math.floor(y1), 0, this.rows),
      bottom: clamp(Math.ceil(y2), 0, this.rows),
    };
  }

  /** Notes where the edge crosses the middle of each row. */
  private addEdge(from: Point, to: Point, { top, bottom }: { top: number; bottom: number }): void {
    const [low, high, turn] = from.y < to.y ? [from, to, -1] : [to, from, 1];
    const start = Math.max(top, Math.ceil(low.y - 0.5));
    const end = Math.min(bottom, Math.ceil(high.y - 0.5));
    const slope = (high.x - low.x) / (high.y - low.y);
    for (let row = start; row < end; row++) {
      const x = Math.round(low.x + (row + 0.5 - low.y) * slope);
      this.turns[row * (this.columns + 1) + clamp(x, 0, this.columns)] += turn;
    }
  }

  /** Adds up the turns along each row: where they leave a winding number, the paths cover the samples. */
  private paintCovered(area: ReturnType<RasterCanvas["areaOf"]>, isEvenOdd: boolean, painting: Painting): void {
    const { turns } = this;
    const clip = this.clipOf(painting);
    const covering = isEvenOdd ? 1 : -1;
    for (let row = area.top; row < area.bottom; row++) {
      const isVisible = row >= clip.top && row < clip.bottom;
      const start = row * (this.columns + 1);
      let winding = 0;
      let from = area.left;
      for (let column = area.left; column <= area.right; column++) {
        const turn = turns[start + column];
        if (turn === 0) continue;
        turns[start + column] = 0;
        const wasCovered = (winding & covering) !== 0;
        winding += turn;
        const isCovered = (winding & covering) !== 0;
        if (wasCovered === isCovered) continue;
        if (isCovered) from = column;
        else if (isVisible) this.paintRun(row, Math.max(from, clip.left), Math.min(column, clip.right), painting);
      }
    }
  }

  private clipOf({ clip }: Painting) {
    return this.areaOf({
      ...{ x1: clip.x1 * SAMPLES, y1: clip.y1 * SAMPLES, x2: clip.x2 * SAMPLES, y2: clip.y2 * SAMPLES },
    });
  }

  /** Samples of one row, from a column up to another. */
  private paintRun(row: number, from: number, to: number, { paint, alpha, mask }: Painting): void {
    const { samples } = this;
    for (let column = from; column < to; column++) {
      const colour = typeof paint === "function" ? paint(column + 0.5, row + 0.5) : paint;
      if (!colour) continue;
      const place = row * this.columns + column;
      const over = alpha * colour.a * (mask ? mask[place] / 255 : 1);
      if (over <= 0) continue;
      const at = 4 * place;
      if (over >= 1) {
        samples[at] = colour.r;
        samples[at + 1] = colour.g;
        samples[at + 2] = colour.b;
        samples[at + 3] = 255;
        continue;
      }
      const under = (samples[at + 3] / 255) * (1 - over);
      const together = over + under;
      samples[at] = (colour.r * over + samples[at] * under) / together;
      samples[at + 1] = (colour.g * over + samples[at + 1] * under) / together;
      samples[at + 2] = (colour.b * over + samples[at + 2] * under) / together;
      samples[at + 3] = together * 255;
    }
  }

  /** No line is thinner than a pixel. */
  stroke(subpaths: readonly Subpath[], { width, cap, join }: CanvasStroke, painting: Painting): void {
    const half = Math.max(width, SAMPLES) / 2;
    const pieces = subpaths.flatMap((subpath) => strokePieces(subpath, half, cap, join));
    this.fill(pieces, false, painting);
  }

  /** Paints everything inside a box of samples. */
  shade(box: Rect, painting: Painting): void {
    const area = this.areaOf(box);
    const clip = this.clipOf(painting);
    const [left, right] = [Math.max(area.left, clip.left), Math.min(area.right, clip.right)];
    const [top, bottom] = [Math.max(area.top, clip.top), Math.min(area.bottom, clip.bottom)];
    if (left >= right || top >= bottom || !this.meter.charge((right - left) * (bottom - top))) return;
    for (let row = top; row < bottom; row++) this.paintRun(row, left, right, painting);
  }

  /** Each sample's alpha from 0 to 255, or how bright it is over a backdrop. */
  maskValues(backdrop: Colour | null): Uint8Array {
    const { samples } = this;
    return Uint8Array.from({ length: samples.length / 4 }, (_, place) => {
      const at = 4 * place;
      if (!backdrop) return samples[at + 3];
      const alpha = samples[at + 3] / 255;
      const over = (value: number, under: number) => value * alpha + under * (1 - alpha);
      const red = over(samples[at], backdrop.r);
      const green = over(samples[at + 1], backdrop.g);
      return Math.round(0.3 * red + 0.59 * green + 0.11 * over(samples[at + 2], backdrop.b));
    });
  }

  /** The finished picture: each pixel is the mean of its samples. */
  down(): RasterPicture {
    const { width, height } = this;
    const data = new Uint8Array(4 * width * height);
    for (let row = 0; row < height; row++) {
      for (let column = 0; column < width; column++) this.meanOf(column, row, data);
    }
    return { width, height, channels: 4, data };
  }

  private meanOf(column: number, row: number, data: Uint8Array): void {
    const { samples } = this;
    let [red, green, blue, alphas] = [0, 0, 0, 0];
    for (let y = row * SAMPLES; y < (row + 1) * SAMPLES; y++) {
      const start = 4 * (y * this.columns + column * SAMPLES);
      for (let at = start; at < start + 4 * SAMPLES; at += 4) {
        const alpha = samples[at + 3];
        red += samples[at] * alpha;
        green += samples[at + 1] * alpha;
        blue += samples[at + 2] * alpha;
        alphas += alpha;
      }
    }
    if (alphas === 0) return;
    const at = 4 * (row * this.width + column);
    data[at] = Math.round(red / alphas);
    data[at + 1] = Math.round(green / alphas);
    data[at + 2] = Math.round(blue / alphas);
    data[at + 3] = Math.round(alphas / SAMPLES ** 2);
  }
}

function isFinitePoint({ x, y }: Point): boolean {
  return Number.isFinite(x) && Number.isFinite(y);
}

interface Segment {
  readonly from: Point;
  readonly to: Point;
  /** Its direction, one long. */
  readonly along: Point;
}

/** Rectangles along the segments, and what fills their corners; all turn the same way, so that overlaps count once. */
function strokePieces({ points, isClosed }: Subpath, half: number, cap: number, join: number): CanvasRing[] {
  const segments = segmentsOf(isClosed ? [...points, points[0]!] : points);
  const last = segments.length - 1;
  const extension = cap === 2 && !isClosed ? half : 0;
  const pieces = segments.map((segment, i) =>
    segmentPiece(segment, half, { start: i === 0 ? extension : 0, end: i === last ? extension : 0 }),
  );
  if (join !== 1) {
    for (const [i, segment] of segments.entries()) {
      const before = segments[i - 1] ?? (isClosed ? segments[last] : undefined);
      const corner = before && cornerPiece(before, segment, half, join);
      if (corner) pieces.push(corner);
    }
  }
  for (const [i, point] of points.entries()) {
    const isEnd = !isClosed && (i === 0 || i === points.length - 1);
    if (isEnd ? cap === 1 : join === 1) pieces.push(disc(point, half));
  }
  return pieces;
}

function segmentsOf(points: CanvasRing): Segment[] {
  return points.slice(1).flatMap((to, i) => {
    const from = points[i]!;
    const length = Math.hypot(to.x - from.x, to.y - from.y);
    return length >= 1e-9 ? { from, to, along: { x: (to.x - from.x) / length, y: (to.y - from.y) / length } } : [];
  });
}

function segmentPiece({ from, to, along }: Segment, half: number, longer: { start: number; end: number }): CanvasRing {
  const start = { x: from.x - along.x * longer.start, y: from.y - along.y * longer.start };
  const end = { x: to.x + along.x * longer.end, y: to.y + along.y * longer.end };
  const aside = { x: -along.y * half, y: along.x * half };
  return [
    { x: start.x - aside.x, y: start.y - aside.y },
    { x: end.x - aside.x, y: end.y - aside.y },
    { x: end.x + aside.x, y: end.y + aside.y },
    { x: start.x + aside.x, y: start.y + aside.y },
  ];
}

/** A corner up to ten times as long as the line is wide is pointed, as in PDF; sharper ones are cut off. */
const MIN_POINTED = 0.02;
/** In samples: the gap in the outline of a curve, which nobody sees. */
const MIN_GAP = 0.25;

/** What two segments leave open on the outer side of their corner; null where that is next to nothing. */
function cornerPiece({ along: a }: Segment, { from: at, along: b }: Segment, half: number, join: number) {
  const turn = a.x * b.y - a.y * b.x;
  const sameness = 1 + a.x * b.x + a.y * b.y;
  if (Math.abs(turn) * half < MIN_GAP && sameness > 1) return null;
  const outwards = turn > 0 ? half : -half;
  const outerOf = (along: Point, size = outwards) => ({ x: at.x + along.y * size, y: at.y - along.x * size });
  const isPointed = join !== 2 && sameness >= MIN_POINTED;
  const tip = isPointed ? [outerOf({ x: a.x + b.x, y: a.y + b.y }, outwards / sameness)] : [];
  return turn > 0 ? [at, outerOf(a), ...tip, outerOf(b)] : [at, outerOf(b), ...tip, outerOf(a)];
}

function disc({ x, y }: Point, radius: number): CanvasRing {
  const corners = clamp(Math.ceil(radius), MIN_CORNERS, MAX_CORNERS);
  return Array.from({ length: corners }, (_, i) => {
    const angle = (2 * Math.PI * i) / corners;
    return { x: x + radius * Math.cos(angle), y: y + radius * Math.sin(angle) };
  });
}
