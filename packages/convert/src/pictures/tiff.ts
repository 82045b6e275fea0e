/*
 * Builds a little-endian RGB TIFF in memory, page by page. Each add pulls pixel rows in strips,
 * drops their alpha and packs them if asked, then appends a block of page entries followed by the
 * strips. The running length gives every block its absolute place in the file, and the block of
 * the page before is patched to point to the new one. finish joins the parts and needs at least
 * one added page.
 */
import { joinBytes } from "@quorvel/core/bytes";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { packBits } from "./encoders";
import { type PixelRows, withoutAlpha } from "./pixelRows";

interface TiffPage {
  readonly width: number;
  readonly height: number;
  readonly dpi: number;
}

export type TiffCompression = "packbits" | "none";

/** Of all pages together. */
export const TIFF_MAX_PIXELS = 200_000_000;
const MAX_SIDE = 65_535;
const STRIP_BYTES = 65_536;
const PAUSE_MS = 12;

/** "II", 42 and the place of the first page. */
const HEADER = [0x49, 0x49, 0x2a, 0, 8, 0, 0, 0];
const SHORT = 3;
const LONG = 4;
const RATIONAL = 5;
const PACK_BITS = 32_773;
/**
 * Must equal the number of rows in the table of pageBlock, since the places below are derived from
 * it: 14 entries of 12 bytes after a 2-byte count put NEXT_PAGE at 170, SAMPLE_BITS at 174, the
 * resolutions at 180 and 188, and STRIP_LISTS at 196.
 */
const ENTRY_COUNT = 14;
/** Places within the block in front of a page's strips. */
const NEXT_PAGE = 2 + ENTRY_COUNT * 12;
const SAMPLE_BITS = NEXT_PAGE + 4;
const RESOLUTION_X = SAMPLE_BITS + 6;
const RESOLUTION_Y = RESOLUTION_X + 8;
const STRIP_LISTS = RESOLUTION_Y + 8;

/** Writes pages one after the other, so that none has to be kept as it is. */
export class TiffWriter {
  readonly #parts: Uint8Array[] = [new Uint8Array(HEADER)];
  #length = HEADER.length;
  #pixels = 0;
  #lastPage: DataView | null = null;

  constructor(private readonly compression: TiffCompression = "packbits") {}

  async add({ width, height, dpi }: TiffPage, rows: PixelRows): Promise<void> {
    if (![width, height].every((side) => Number.isInteger(side) && side >= 1 && side <= MAX_SIDE)) {
      throw new Error("The page image is not valid");
    }
    this.#pixels += width * height;
    if (this.#pixels > TIFF_MAX_PIXELS) {
      throw new Error("Too many pixels for one TIFF file: save fewer pages, a lower resolution, or one file per page");
    }
    const pause = pauseEvery(PAUSE_MS);
    // A width of 2480 takes 7440 bytes a row, so 8 rows fit a strip, and a height of 3508 gives
    // 439 strips, the last of 4 rows. A row longer than STRIP_BYTES still gets a strip of its own.
    const stripRows = Math.max(1, Math.min(height, Math.floor(STRIP_BYTES / (3 * width))));
    const strips: Uint8Array[] = [];
    for (let top = 0; top < height; top += stripRows) {
      const count = Math.min(stripRows, height - top);
      const rgb = withoutAlpha(rows(top, count));
      if (rgb.length !== count * width * 3) throw new Error("The page image is not valid");
      strips.push(this.#strip(rgb, width * 3));
      await pause();
    }
    // Nothing is awaited from here on, so the length cannot change between reading it and
    // appending the block whose offsets depend on it.
    const start = this.#length;
    // The part already in the list is a view of the same buffer, so this write reaches it. The
    // last page keeps the 0 that its buffer began with, which ends the chain.
    this.#lastPage?.setUint32(NEXT_PAGE, start, true);
    const block = pageBlock({ width, height, dpi, stripRows, start, strips, compression: this.compression });
    this.#lastPage = block;
    for (const part of [new Uint8Array(block.buffer), ...strips]) this.#put(part);
    // TIFF wants a page's entries to begin at an even offset, and packed strips can have an odd
    // length.
    if (this.#length % 2 === 1) this.#put(new Uint8Array(1));
  }

  finish(): Uint8Array {
    if (!this.#lastPage) throw new Error("No pages to save");
    return joinBytes(this.#parts);
  }

  #put(part: Uint8Array): void {
    this.#parts.push(part);
    this.#length += part.length;
  }

  /** Each row is packed on its own. */
  #strip(rgb: Uint8Array, rowLength: number): Uint8Array {
    if (this.compression === "none") return rgb;
    const rows: Uint8Array[] = [];
    for (let at = 0; at < rgb.length; at += rowLength) rows.push(packBits(rgb.subarray(at, at + rowLength)));
    return joinBytes(rows);
  }
}

interface PageBlock extends TiffPage {
  readonly stripRows: number;
  /** Where it begins in the file. */
  readonly start: number;
  readonly strips: readonly Uint8Array[];
  readonly compression: TiffCompression;
}

/** What stands in front of a page's strips: its entries, and the values that they have no room for. */
function pageBlock({ width, height, dpi, stripRows, start, strips, compression }: PageBlock): DataView {
  const isOne = strips.length === 1;
  const length = STRIP_LISTS + (isOne ? 0 : strips.length * 8);
  const block = new DataView(new ArrayBuffer(length));
  const offsets: number[] = [];
  // Offsets count from the start of the file. With start 8 and three strips the block is 196 + 24
  // = 220 bytes long, so the first strip is at 228, the offset list at 204 and the length list at
  // 216.
  let at = start + length;
  for (const strip of strips) {
    offsets.push(at);
    at += strip.length;
  }
  // TIFF wants the tags in ascending order. The last number is the value itself if it fits in four
  // bytes, otherwise the file offset where the values stand; that is why a single strip needs no
  // lists.
  const entries: readonly (readonly [tag: number, type: number, count: number, value: number])[] = [
    [254, LONG, 1, 0],
    [256, LONG, 1, width],
    [257, LONG, 1, height],
    [258, SHORT, 3, start + SAMPLE_BITS],
    [259, SHORT, 1, compression === "none" ? 1 : PACK_BITS],
    [262, SHORT, 1, 2],
    [273, LONG, strips.length, isOne ? offsets[0] : start + STRIP_LISTS],
    [277, SHORT, 1, 3],
    [278, LONG, 1, stripRows],
    [279, LONG, strips.length, isOne ? strips[0].length : start + STRIP_LISTS + strips.length * 4],
    [282, RATIONAL, 1, start + RESOLUTION_X],
    [283, RATIONAL, 1, start + RESOLUTION_Y],
    [284, SHORT, 1, 1],
    [296, SHORT, 1, 2],
  ];
  block.setUint16(0, ENTRY_COUNT, true);
  for (const [index, [tag, type, count, value]] of entries.entries()) {
    const place = 2 + index * 12;
    block.setUint16(place, tag, true);
    block.setUint16(place + 2, type, true);
    block.setUint32(place + 4, count, true);
    // A short value stands in the first two bytes, which is the same in this order of bytes.
    block.setUint32(place + 8, value, true);
  }
  for (let sample = 0; sample < 3; sample++) block.setUint16(SAMPLE_BITS + sample * 2, 8, true);
  for (const place of [RESOLUTION_X, RESOLUTION_Y]) {
    block.setUint32(place, Math.max(1, Math.round(dpi)), true);
    block.setUint32(place + 4, 1, true);
  }
  if (!isOne) {
    for (const [index, strip] of strips.entries()) {
      block.setUint32(STRIP_LISTS + index * 4, offsets[index], true);
      block.setUint32(STRIP_LISTS + (strips.length + index) * 4, strip.length, true);
    }
  }
  return block;
}
