import type { Rect, Size } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";

/** Red, green, blue and opacity, from 0 to 255. */
export type Pixel = readonly [number, number, number, number];

/** Width, height, the colours of ink and paper, and then where the bytes of each row begin. */
const HEADER_FIELDS = 4;
/** By one byte of marks. */
const MARKED_PIXELS = 64;

const ONES = Uint8Array.from({ length: 256 }, (_, byte) => byte.toString(2).replaceAll("0", "").length);

/**
 * A picture of two colours in a buffer that can be sent. It has a bit for each pixel, and leaves out the bytes without ink:
 * of a sheet of A0 at 600 dpi, 10 to 20 MB are left of the 2 GB that it would take on a canvas.
 */
export class PackedScan implements Size {
  readonly width: number;
  readonly height: number;
  readonly #ink: Pixel;
  readonly #paper: Pixel;
  readonly #rowStarts: Uint32Array;
  /** For each row its bytes, as single bits: 1 for those that aren't left out. */
  readonly #marks: Uint8Array;
  readonly #bytes: Uint8Array;

  constructor(readonly buffer: ArrayBuffer) {
    [this.width, this.height] = new Uint32Array(buffer, 0, HEADER_FIELDS);
    this.#ink = pixelAt(buffer, 2);
    this.#paper = pixelAt(buffer, 3);
    this.#rowStarts = new Uint32Array(buffer, HEADER_FIELDS * 4, this.height);
    const marksStart = (HEADER_FIELDS + this.height) * 4;
    const marksLength = Math.ceil(this.width / MARKED_PIXELS) * this.height;
    this.#marks = new Uint8Array(buffer, marksStart, marksLength);
    this.#bytes = new Uint8Array(buffer, marksStart + marksLength);
  }

  /** Of rows that each begin with a byte, and may end too early. `colours` are those of 0 and of 1. */
  static pack(rows: Uint8Array, { width, height }: Size, colours: readonly [Pixel, Pixel]): PackedScan {
    const rowBytes = Math.ceil(width / 8);
    const counts = new Uint32Array(256);
    for (const byte of rows) counts[byte]++;
    const [ink, paper] = counts[0xff] >= counts[0] ? [0, 1] : [1, 0];
    const flip = paper ? 0xff : 0;

    const marksLength = Math.ceil(width / MARKED_PIXELS) * height;
    const buffer = new ArrayBuffer((HEADER_FIELDS + height) * 4 + marksLength + rows.length - counts[flip]);
    new Uint32Array(buffer, 0, 2).set([width, height]);
    new Uint8Array(buffer, 8, 8).set([...colours[ink], ...colours[paper]]);
    const scan = new PackedScan(buffer);
    const lastUsed = 0xff << (rowBytes * 8 - width);
    let end = 0;
    for (let y = 0; y < height; y++) {
      scan.#rowStarts[y] = end;
      const row = rows.subarray(y * rowBytes, (y + 1) * rowBytes);
      const marks = y * Math.ceil(width / MARKED_PIXELS);
      for (let x = 0; x < row.length; x++) {
        const byte = (row[x] ^ flip) & (x === rowBytes - 1 ? lastUsed : 0xff);
        if (byte === 0) continue;
        scan.#marks[marks + (x >> 3)] |= 0x80 >> (x & 7);
        scan.#bytes[end++] = byte;
      }
    }
    return scan;
  }

  /** One of its colours is none, and the other chosen when it is drawn. */
  get isStencil(): boolean {
    return this.#ink[3] === 0 || this.#paper[3] === 0;
  }

  /** The least area with this part in it that can be reduced by `step`. Neighbours reduced alike fit together. */
  areaAround({ x1, y1, x2, y2 }: Rect, step: number): Rect {
    const columns = MARKED_PIXELS * step;
    return {
      x1: Math.floor(x1 / columns) * columns,
      y1: Math.floor(y1 / step) * step,
      x2: Math.min(this.width, Math.ceil(x2 / columns) * columns),
      y2: Math.min(this.height, Math.ceil(y2 / step) * step),
    };
  }

  /** An area, smaller by a whole number: each pixel is the mean of `step` by `step`. */
  reduced(area: Rect, step: number): ImageData {
    const columns = Math.ceil(rectWidth(area) / step);
    const ink = this.#inkCounts(area, step, columns);
    const picture = new ImageData(columns, Math.ceil(rectHeight(area) / step));
    const pixels = new Uint32Array(picture.data.buffer);
    const shades = Uint32Array.from({ length: 256 }, (_, share) => {
      const mean = this.#paper.map((value, part) => value + ((this.#ink[part] - value) * share) / 255);
      return new Uint32Array(Uint8ClampedArray.from(mean).buffer)[0];
    });
    for (let at = 0; at < pixels.length; at++) pixels[at] = shades[Math.round((255 * ink[at]) / step ** 2)];
    return picture;
  }

  #inkCounts({ x1, y1, x2, y2 }: Rect, step: number, columns: number): Uint32Array {
    const counts = new Uint32Array(columns * Math.ceil((y2 - y1) / step));
    const rowMarks = Math.ceil(this.width / MARKED_PIXELS);
    const [first, end] = [x1 / MARKED_PIXELS, Math.ceil(x2 / MARKED_PIXELS)];
    const columnOf = Uint32Array.from({ length: (end - first) * MARKED_PIXELS }, (_, x) => Math.floor(x / step));
    const [marks, bytes] = [this.#marks, this.#bytes];
    for (let y = y1; y < y2; y++) {
      const row = Math.floor((y - y1) / step) * columns;
      let at = this.#rowStarts[y];
      for (let place = 0; place < end; place++) {
        const marked = marks[y * rowMarks + place];
        if (place < first) at += ONES[marked];
        if (place < first || marked === 0) continue;
        let x = (place - first) * MARKED_PIXELS;
        for (let mark = 0x80; mark > 0; mark >>= 1, x += 8) {
          if ((marked & mark) === 0) continue;
          const byte = bytes[at++];
          if (columnOf[x] === columnOf[x + 7]) counts[row + columnOf[x]] += ONES[byte];
          else for (let bit = 0; bit < 8; bit++) counts[row + columnOf[x + bit]] += (byte >> (7 - bit)) & 1;
        }
      }
    }
    return counts;
  }
}

function pixelAt(buffer: ArrayBuffer, field: number): Pixel {
  const [red, green, blue, opacity] = new Uint8Array(buffer, field * 4, 4);
  return [red, green, blue, opacity];
}

/** Frees the memory of a buffer at once, where the browser can. */
export function letGo(buffer: ArrayBufferLike): void {
  (buffer as { transfer?(length: number): unknown }).transfer?.(0);
}
