/** Interleaved samples of 8 bits, `comps` to a pixel. */
export interface Pixels {
  readonly data: Uint8Array;
  readonly width: number;
  readonly height: number;
  readonly comps: number;
}

/** Each new pixel is the mean of the old ones that it covers. */
export function downsample(
  pixels: Uint8Array,
  width: number,
  height: number,
  comps: number,
  newWidth: number,
  newHeight: number,
): Uint8Array {
  const reducer = new RowReducer({ width, height, comps }, newWidth, newHeight);
  reducer.add(pixels);
  return reducer.result;
}

/** Makes a picture smaller while its rows arrive from top to bottom, so that it is never held whole. */
export class RowReducer {
  readonly result: Uint8Array;
  readonly #columns: Int32Array;
  readonly #rows: Int32Array;
  /** One row as wide as the new picture, and the sums of the new row that is being made and of the one below. */
  readonly #narrow: Float64Array;
  #sums: Float64Array;
  #nextSums: Float64Array;
  #row = 0;
  #newRow = 0;

  constructor(
    private readonly old: Omit<Pixels, "data">,
    private readonly newWidth: number,
    private readonly newHeight: number,
  ) {
    this.#columns = coveredRanges(old.width, newWidth);
    this.#rows = coveredRanges(old.height, newHeight);
    this.result = new Uint8Array(newWidth * newHeight * old.comps);
    [this.#narrow, this.#sums, this.#nextSums] = [0, 1, 2].map(() => new Float64Array(newWidth * old.comps));
  }

  /** Whether all of the new picture is there. */
  get isDone(): boolean {
    return this.#newRow === this.newHeight;
  }

  /** Takes whole rows. */
  add(data: Uint8Array): void {
    const rowLength = this.old.width * this.old.comps;
    for (let at = 0; at + rowLength <= data.length && !this.isDone; at += rowLength) this.#addRow(data, at);
  }

  #addRow(data: Uint8Array, start: number): void {
    this.#sumColumns(data, start);
    const row = this.#row++;
    const [narrow, rows] = [this.#narrow, this.#rows];
    // A row on the border of two new ones belongs to both, and one that is made larger to several.
    for (let newRow = this.#newRow; newRow < this.newHeight && rows[2 * newRow] <= row; newRow++) {
      const sums = newRow === this.#newRow ? this.#sums : this.#nextSums;
      for (let index = 0; index < sums.length; index++) sums[index] += narrow[index];
      if (rows[2 * newRow + 1] === row + 1) this.#finishRow();
    }
  }

  #sumColumns(data: Uint8Array, start: number): void {
    const [narrow, columns, { comps }] = [this.#narrow, this.#columns, this.old];
    for (let column = 0, to = 0; column < this.newWidth; column++) {
      const [from, end] = [start + columns[2 * column] * comps, start + columns[2 * column + 1] * comps];
      for (let comp = 0; comp < comps; comp++) {
        let sum = 0;
        for (let at = from + comp; at < end; at += comps) sum += data[at];
        narrow[to++] = sum;
      }
    }
  }

  #finishRow(): void {
    const [sums, rows, columns, { comps }] = [this.#sums, this.#rows, this.#columns, this.old];
    const height = rows[2 * this.#newRow + 1] - rows[2 * this.#newRow];
    const start = this.#newRow * sums.length;
    for (let index = 0; index < sums.length; index++) {
      const column = Math.floor(index / comps);
      const area = height * (columns[2 * column + 1] - columns[2 * column]);
      this.result[start + index] = Math.round(sums[index] / area);
    }
    [this.#sums, this.#nextSums] = [this.#nextSums, sums.fill(0)];
    this.#newRow++;
  }
}

/** For each of the new places, the first and the one behind the last old one that it covers, one pair after the other. */
function coveredRanges(length: number, newLength: number): Int32Array {
  const ranges = new Int32Array(2 * newLength);
  for (let index = 0; index < newLength; index++) {
    const from = Math.floor((index * length) / newLength);
    ranges[2 * index] = from;
    ranges[2 * index + 1] = Math.max(from + 1, Math.ceil(((index + 1) * length) / newLength));
  }
  return ranges;
}

const BEST_QUALITY = 99;

/** How alike two sets of samples are, in dB: the peak signal-to-noise ratio. */
export function psnr(a: Uint8Array, b: Uint8Array): number {
  const length = Math.min(a.length, b.length);
  if (length === 0) return 0;
  let squares = 0;
  for (let index = 0; index < length; index++) squares += (a[index] - b[index]) ** 2;
  return squares === 0 ? BEST_QUALITY : Math.min(BEST_QUALITY, 10 * Math.log10((255 * 255 * length) / squares));
}

const SMALL_COPY_SIDE = 96;

/** As `psnr`, of small copies of two pictures, which may differ in size. */
export function smallCopyQuality(old: Pixels, now: Pixels): number {
  const scale = Math.min(1, SMALL_COPY_SIDE / Math.max(old.width, old.height));
  const width = Math.max(1, Math.round(old.width * scale));
  const height = Math.max(1, Math.round(old.height * scale));
  return Math.round(10 * psnr(resized(old, width, height).data, resized(now, width, height).data)) / 10;
}

export function resized(pixels: Pixels, width: number, height: number): Pixels {
  if (pixels.width === width && pixels.height === height) return pixels;
  const data = downsample(pixels.data, pixels.width, pixels.height, pixels.comps, width, height);
  return { data, width, height, comps: pixels.comps };
}
