/**
 * Decodes JPEG pictures a few rows at a time, for scans that are too large to be held whole. It reads those that are stored
 * in a single pass, as scanners write them (ITU-T T.81, sequential Huffman coding with 8 bits).
 */
import type { Size } from "@quorvel/core/geometry";
import { frameSize, jpegSegments } from "@quorvel/core/pictures/jpegSegments";
import type { Pixels } from "./pixels";

/** Takes rows from top to bottom; false ends the decoding. */
export type TakeRows = (rows: Pixels) => boolean;

interface Component {
  readonly id: number;
  /** Blocks across and down in each unit that the picture is stored in. */
  readonly across: number;
  readonly down: number;
  readonly quantities: Uint16Array;
  codes: { readonly steady: Uint16Array; readonly changing: Uint16Array } | null;
  /** The samples of one row of units. */
  samples: Uint8Array;
  /** The steady part of the block before. */
  former: number;
}

/** The frames of pictures that are stored so, in the simplest form and with more tables. */
const SINGLE_PASS = [0xc0, 0xc1];
const [CODES, SCAN, QUANTITIES, RESTARTS, ADOBE] = [0xc4, 0xda, 0xdb, 0xdd, 0xee];
const FIRST_RESTART = 0xd0;

/** Where the coefficients of a block stand, in the order in which they are stored. */
const ZIGZAG = Uint8Array.from([
  ...[0, 1, 8, 16, 9, 2, 3, 10, 17, 24, 32, 25, 18, 11, 4, 5, 12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6, 7, 14, 21],
  ...[
    28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54,
  ],
  ...[47, 55, 62, 63],
]);

/** Pictures are stored in blocks of so many samples across and down. */
const SIDE = 8;

class DamagedJpeg extends Error {}

/** Answers whether the whole picture was read. `isTransformed` counts where the picture itself doesn't tell its colours. */
export function decodeJpegStrips(bytes: Uint8Array, isTransformed: boolean | undefined, take: TakeRows): boolean {
  try {
    return new StripDecoder(bytes, isTransformed).run(take);
  } catch (error) {
    if (error instanceof DamagedJpeg || error instanceof RangeError) return false;
    throw error;
  }
}

class StripDecoder {
  private size: Size = { width: 0, height: 0 };
  private components: Component[] = [];
  private readonly quantities: Uint16Array[] = [];
  private readonly steady: Uint16Array[] = [];
  private readonly changing: Uint16Array[] = [];
  /** Units between two restarts; 0 for none. */
  private interval = 0;
  private adobe: number | null = null;
  private readonly block = new BlockMaker();

  constructor(
    private readonly bytes: Uint8Array,
    private readonly isTransformed: boolean | undefined,
  ) {}

  run(take: TakeRows): boolean {
    for (const segment of jpegSegments(this.bytes)) {
      const { marker, start, end } = segment;
      const part = this.bytes.subarray(start, end);
      if (part.length < end - start) return false;
      if (marker === QUANTITIES) this.readQuantities(part);
      else if (marker === CODES) this.readCodes(part);
      else if (marker === RESTARTS) this.interval = 256 * part[0] + part[1];
      else if (marker === ADOBE && part.length >= 12 && part[0] === 0x41) this.adobe = part[11];
      else if (marker === SCAN) return this.readScan(part) && this.decode(new BitReader(this.bytes, end), take);
      const size = frameSize(this.bytes, segment);
      if (size && !SINGLE_PASS.includes(marker)) return false;
      if (size) this.readFrame(part, size);
    }
    return false;
  }

  private readQuantities(part: Uint8Array): void {
    for (let at = 0; at < part.length; ) {
      const size = part[at] >> 4 ? 2 : 1;
      const table = new Uint16Array(64);
      for (let i = 0; i < 64; i++) {
        const from = at + 1 + i * size;
        table[i] = size === 1 ? part[from] : 256 * part[from] + part[from + 1];
      }
      this.quantities[part[at] & 15] = table;
      at += 1 + 64 * size;
    }
  }

  private readCodes(part: Uint8Array): void {
    for (let at = 0; at + 17 <= part.length; ) {
      const lengths = part.subarray(at + 1, at + 17);
      const count = lengths.reduce((sum, length) => sum + length, 0);
      const table = codeTable(lengths, part.subarray(at + 17, at + 17 + count));
      (part[at] >> 4 ? this.changing : this.steady)[part[at] & 15] = table;
      at += 17 + count;
    }
  }

  private readFrame(part: Uint8Array, size: Size): void {
    const [bits, count] = [part[0], part[5]];
    if (bits !== 8 || size.width * size.height === 0 || (count !== 1 && count !== 3)) throw new DamagedJpeg();
    this.size = size;
    this.components = Array.from({ length: count }, (_, index) => {
      const [id, sampling, table] = part.subarray(6 + 3 * index, 9 + 3 * index);
      const [across, down] = count === 1 ? [1, 1] : [sampling >> 4, sampling & 15];
      const quantities = this.quantities[table];
      const isSound = [1, 2, 4].includes(across) && [1, 2, 4].includes(down) && quantities;
      if (!isSound) throw new DamagedJpeg();
      return { id, across, down, quantities, codes: null, samples: new Uint8Array(), former: 0 };
    });
  }

  /** False for a picture whose colours are stored one after the other. */
  private readScan(part: Uint8Array): boolean {
    if (this.components.length === 0 || part[0] !== this.components.length) return false;
    for (const [index, component] of this.components.entries()) {
      const tables = part[2 + 2 * index];
      const [steady, changing] = [this.steady[tables >> 4], this.changing[tables & 15]];
      if (part[1 + 2 * index] !== component.id || !steady || !changing) return false;
      component.codes = { steady, changing };
    }
    return true;
  }

  private decode(bits: BitReader, take: TakeRows): boolean {
    const { components, size } = this;
    const { width, height } = size;
    const [most, deepest] = [
      Math.max(...components.map(({ across }) => across)),
      Math.max(...components.map(({ down }) => down)),
    ];
    const unitsAcross = Math.ceil(width / (SIDE * most));
    const unitsDown = Math.ceil(height / (SIDE * deepest));
    for (const component of components) {
      component.samples = new Uint8Array(unitsAcross * component.across * component.down * SIDE * SIDE);
    }
    let untilRestart = this.interval;
    for (let unitRow = 0; unitRow < unitsDown; unitRow++) {
      for (let unit = 0; unit < unitsAcross; unit++) {
        if (this.interval > 0 && untilRestart-- === 0) {
          bits.restart();
          for (const component of components) component.former = 0;
          untilRestart = this.interval - 1;
        }
        for (const component of components) this.decodeUnit(bits, component, unit, unitsAcross);
      }
      if (bits.isBeyondEnd) return false;
      const rows = Math.min(deepest * SIDE, height - unitRow * deepest * SIDE);
      if (!take(this.mixed(rows, most, deepest, unitsAcross))) return false;
    }
    return true;
  }

  private decodeUnit(bits: BitReader, component: Component, unit: number, unitsAcross: number): void {
    const stride = unitsAcross * component.across * SIDE;
    for (let down = 0; down < component.down; down++) {
      for (let across = 0; across < component.across; across++) {
        this.block.read(bits, component);
        this.block.write(component.samples, down * SIDE * stride + (unit * component.across + across) * SIDE, stride);
      }
    }
  }

  /** The colours of each pixel side by side, in red, green and blue. */
  private mixed(rows: number, most: number, deepest: number, unitsAcross: number): Pixels {
    const { width } = this.size;
    const [first, second, third] = this.components;
    if (!second) {
      const stride = unitsAcross * SIDE;
      const data = new Uint8Array(width * rows);
      for (let row = 0; row < rows; row++) {
        data.set(first.samples.subarray(row * stride, row * stride + width), row * width);
      }
      return { data, width, height: rows, comps: 1 };
    }
    const isLuminance = this.adobe === null ? (this.isTransformed ?? true) : this.adobe !== 0;
    const data = new Uint8ClampedArray(width * rows * 3);
    const step = this.components.map(({ across }) => across / most);
    let to = 0;
    for (let row = 0; row < rows; row++) {
      const [a, b, c] = this.components.map(
        ({ across, down }) => Math.floor((row * down) / deepest) * unitsAcross * across * SIDE,
      );
      for (let x = 0; x < width; x++) {
        const y = first.samples[a + ((x * step[0]) | 0)];
        const u = second.samples[b + ((x * step[1]) | 0)];
        const v = third.samples[c + ((x * step[2]) | 0)];
        data[to++] = isLuminance ? y + 1.402 * (v - 128) : y;
        data[to++] = isLuminance ? y - 0.344136 * (u - 128) - 0.714136 * (v - 128) : u;
        data[to++] = isLuminance ? y + 1.772 * (u - 128) : v;
      }
    }
    return { data: new Uint8Array(data.buffer), width, height: rows, comps: 3 };
  }
}

/** For each 16 bits the value of the code that they begin with, and 256 times its length. */
function codeTable(lengths: Uint8Array, values: Uint8Array): Uint16Array {
  const table = new Uint16Array(65_536);
  let [at, next] = [0, 0];
  for (let length = 1; length <= 16; length++) {
    for (let i = 0; i < lengths[length - 1]; i++) {
      const span = 1 << (16 - length);
      if (at + span > table.length) throw new DamagedJpeg();
      table.fill(256 * length + values[next++], at, at + span);
      at += span;
    }
  }
  return table;
}

class BitReader {
  private hold = 0;
  private count = 0;
  /** Zeros that were added behind the data. */
  private added = 0;

  constructor(
    private readonly bytes: Uint8Array,
    private at: number,
  ) {}

  get isBeyondEnd(): boolean {
    return this.added > this.count;
  }

  private fill(): void {
    const { bytes } = this;
    while (this.count <= 24) {
      let byte = bytes[this.at];
      if (byte === undefined || (byte === 0xff && bytes[this.at + 1] !== 0)) {
        byte = 0;
        this.added += 8;
      } else this.at += byte === 0xff ? 2 : 1;
      this.hold = (this.hold << 8) | byte;
      this.count += 8;
    }
  }

  value(table: Uint16Array): number {
    if (this.count < 16) this.fill();
    const entry = table[(this.hold >>> (this.count - 16)) & 0xffff];
    if (entry === 0) throw new DamagedJpeg();
    this.count -= entry >> 8;
    return entry & 255;
  }

  /** A number of so many bits, those with a leading 0 below zero. */
  number(length: number): number {
    if (length === 0) return 0;
    if (this.count < length) this.fill();
    this.count -= length;
    const value = (this.hold >>> this.count) & ((1 << length) - 1);
    return value < 1 << (length - 1) ? value - (1 << length) + 1 : value;
  }

  /** Goes on behind the next restart marker. */
  restart(): void {
    if (this.isBeyondEnd) throw new DamagedJpeg();
    this.hold = this.count = this.added = 0;
    while (this.bytes[this.at] === 0xff && this.bytes[this.at + 1] === 0xff) this.at++;
    const isMarker = this.bytes[this.at] === 0xff && (this.bytes[this.at + 1] & 0xf8) === FIRST_RESTART;
    if (!isMarker) throw new DamagedJpeg();
    this.at += 2;
  }
}

/** What each wave adds to each sample of a row. */
const SHARES = Float32Array.from({ length: SIDE * SIDE }, (_, index) => {
  const [sample, wave] = [Math.floor(index / SIDE), index % SIDE];
  return (wave === 0 ? Math.SQRT1_2 : Math.cos(((2 * sample + 1) * wave * Math.PI) / (2 * SIDE))) / 2;
});

/** Turns the stored waves of one block into samples. */
class BlockMaker {
  private readonly waves = new Float32Array(SIDE * SIDE);
  private readonly half = new Float32Array(SIDE * SIDE);
  /** The highest waves of the block, across and down. */
  private across = 0;
  private down = 0;

  read(bits: BitReader, component: Component): void {
    const { waves } = this;
    const { quantities } = component;
    const { steady, changing } = component.codes!;
    waves.fill(0);
    this.across = this.down = 0;
    component.former += bits.number(bits.value(steady) & 15);
    waves[0] = component.former * quantities[0];
    for (let index = 1; index < 64; index++) {
      const value = bits.value(changing);
      const length = value & 15;
      if (length === 0) {
        if (value !== 0xf0) break;
        index += 15;
        continue;
      }
      index += value >> 4;
      if (index > 63) throw new DamagedJpeg();
      const place = ZIGZAG[index];
      waves[place] = bits.number(length) * quantities[index];
      this.across = Math.max(this.across, place & 7);
      this.down = Math.max(this.down, place >> 3);
    }
  }

  write(samples: Uint8Array, start: number, stride: number): void {
    const { waves, half, across, down } = this;
    if (across + down === 0) {
      const sample = clamped(waves[0] / 8);
      for (let y = 0; y < SIDE; y++) samples.fill(sample, start + y * stride, start + y * stride + SIDE);
      return;
    }
    for (let wave = 0; wave <= down; wave++) {
      for (let x = 0; x < SIDE; x++) {
        let sum = 0;
        for (let u = 0; u <= across; u++) sum += SHARES[x * SIDE + u] * waves[SIDE * wave + u];
        half[wave * SIDE + x] = sum;
      }
    }
    for (let y = 0; y < SIDE; y++) {
      for (let x = 0; x < SIDE; x++) {
        let sum = 0;
        for (let v = 0; v <= down; v++) sum += SHARES[y * SIDE + v] * half[v * SIDE + x];
        samples[start + y * stride + x] = clamped(sum);
      }
    }
  }
}

function clamped(value: number): number {
  const sample = Math.round(value + 128);
  return Math.max(0, Math.min(sample, 255));
}
