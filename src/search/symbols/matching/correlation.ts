import type { InkPlane } from "./inkPlane";

/** A page's plane with the running sums of its ink and of its squares, so that any window's sums are four look-ups. */
export interface PageLevel extends InkPlane {
  /** One column and one row more than the plane; the first ones are zero. */
  readonly sums: Float64Array;
  readonly squares: Float64Array;
}

/** The symbol as it is compared: its ink less the mean. */
export interface PreparedTemplate {
  readonly w: number;
  readonly h: number;
  readonly values: Float32Array;
  /** The square root of the sum of their squares. */
  readonly norm: number;
}

/** Less variance for each pixel than this is even paper or even ink, which looks like everything. */
const LEAST_VARIANCE = 4;

/** So much may differ between equal symbols, of all pixels and of the symbol's ink. */
export interface Crossing {
  readonly pixels: number;
  readonly ink: number;
}

export function withSums(plane: InkPlane): PageLevel {
  const { w, h, ink } = plane;
  const stride = w + 1;
  const sums = new Float64Array(stride * (h + 1));
  const squares = new Float64Array(stride * (h + 1));
  for (let y = 0; y < h; y++) {
    let [sum, square] = [0, 0];
    for (let x = 0; x < w; x++) {
      const value = ink[w * y + x]!;
      sum += value;
      square += value * value;
      const above = stride * y + x + 1;
      sums[above + stride] = sums[above]! + sum;
      squares[above + stride] = squares[above]! + square;
    }
  }
  return { ...plane, sums, squares };
}

/** Null for a symbol without any shape. */
export function prepared({ w, h, ink }: InkPlane): PreparedTemplate | null {
  let mean = 0;
  for (const value of ink) mean += value / ink.length;
  const values = ink.map((value) => value - mean);
  let squares = 0;
  for (const value of values) squares += value * value;
  return squares < LEAST_VARIANCE * ink.length ? null : { w, h, values, norm: Math.sqrt(squares) };
}

/** How alike the symbol and the window at this place are: 1 for a copy, -1 where the window leaves the page. */
export function scoreAt(page: PageLevel, template: PreparedTemplate, x: number, y: number): number {
  const { w, h, values, norm } = template;
  const { w: width, ink, sums, squares } = page;
  if (x < 0 || y < 0 || x + w > width || y + h > page.h) return -1;
  const stride = width + 1;
  const top = stride * y + x;
  const bottom = top + stride * h;
  const count = w * h;
  const sum = sums[bottom + w]! - sums[bottom]! - sums[top + w]! + sums[top]!;
  const square = squares[bottom + w]! - squares[bottom]! - squares[top + w]! + squares[top]!;
  const variance = square - (sum * sum) / count;
  if (variance < LEAST_VARIANCE * count) return 0;
  let product = 0;
  for (let row = 0; row < h; row++) {
    const [from, onPage] = [w * row, width * (y + row) + x];
    for (let column = 0; column < w; column++) product += values[from + column]! * ink[onPage + column]!;
  }
  return Math.min(1, product / (norm * Math.sqrt(variance)));
}

/** How many pixels of a symbol other lines may cross. Pale pixels count as less than one of ink. */
export function crossablePixels({ ink }: InkPlane, crossing: Crossing): number {
  let [sum, squares] = [0, 0];
  for (const value of ink) {
    sum += value;
    squares += value * value;
  }
  return Math.min(crossing.pixels * ink.length, squares === 0 ? 0 : (crossing.ink * sum * sum) / squares);
}

/** How many pixels differ by each number of shades. */
const differing = new Uint32Array(256);

/**
 * How much of what the window shows the symbol explains, from 0 to 1, where nothing crosses them: the pixels that differ most,
 * as many as may be crossed, don't count. The window lies on the page.
 */
export function likenessAt(page: InkPlane, symbol: InkPlane, crossable: number, x: number, y: number): number {
  const { w, h, ink } = symbol;
  const first = page.w * y + x;
  differing.fill(0);
  for (let row = 0, index = 0; row < h; row++) {
    for (let onPage = first + page.w * row, end = onPage + w; onPage < end; onPage++, index++) {
      differing[Math.floor(Math.abs(ink[index]! - page.ink[onPage]!))]!++;
    }
  }
  let most = 255;
  for (let left = crossable; most > 0 && differing[most]! <= left; most--) left -= differing[most]!;

  let [count, own, others, ownSquares, otherSquares, products] = [0, 0, 0, 0, 0, 0];
  for (let row = 0, index = 0; row < h; row++) {
    for (let onPage = first + page.w * row, end = onPage + w; onPage < end; onPage++, index++) {
      const [a, b] = [ink[index]!, page.ink[onPage]!];
      if (Math.floor(Math.abs(a - b)) > most) continue;
      count++;
      own += a;
      others += b;
      ownSquares += a * a;
      otherSquares += b * b;
      products += a * b;
    }
  }
  const covariance = products - (own * others) / count;
  const variances = (ownSquares - (own * own) / count) * (otherSquares - (others * others) / count);
  return covariance > 0 && variances > 0 ? Math.min(1, (covariance * covariance) / variances) : 0;
}
