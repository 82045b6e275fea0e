/**
 * Decodes JPEG pictures a few rows at a time, for scans that are too large to be held whole (ITU-T T.81, Huffman coding with
 * 8 bits). Of those that are stored in several passes only the waves are held.
 */
import type { Size } from "@quorvel/core/geometry/geometry";
import { frameSize, jpegSegments } from "@quorvel/core/pictures/jpegSegments";
import { BitReader, codeTable, DamagedJpeg } from "./jpegBits";
import { HeldWaves, type StoredBlocks, ZIGZAG } from "./jpegPasses";
import type { Pixels } from "./resizePixels";

/** Takes rows from top to bottom; false ends the decoding. */
export type TakeRows = (rows: Pixels) => boolean;

interface Component extends StoredBlocks {
  readonly id: number;
  /**
   * These stand in stored order too, so each wave is multiplied before it moves to its place in
   * the block.
   */
  readonly quantities: Uint16Array;
  /**
   * Set by the scan of a single-pass picture. It stays null for several passes, whose waves come
   * out of HeldWaves already decoded.
   */
  codes: { readonly steady: Uint16Array; readonly changing: Uint16Array } | null;
  /** The samples of one row of units. */
  samples: Uint8Array;
  /** The steady part of the block before. */
  former: number;
}

/** The frames of pictures that are stored so, in the simplest form and with more tables. */
const SINGLE_PASS = [0xc0, 0xc1];
const SEVERAL_PASSES = 0xc2;
/** More of them would only take time. */
const MAX_PASSES = 64;
const [END, CODES, SCAN, QUANTITIES, RESTARTS, ADOBE] = [0xd9, 0xc4, 0xda, 0xdb, 0xdd, 0xee];

/** Pictures are stored in blocks of so many samples across and down. */
const SIDE = 8;

/** Answers whether the whole picture was read. `isTransformed` counts where the picture itself doesn't tell its colours. */
export function decodeJpegStrips(bytes: Uint8Array, isTransformed: boolean | undefined, take: TakeRows): boolean {
  try {
    return new StripDecoder(bytes, isTransformed).run(take);
  } catch (error) {
    // Damage ends as a plain false, and so does a RangeError, such as from an array that can't be
    // made that large. One thrown by the taker of the rows is caught here as well; other errors go
    // on to the caller.
    if (error instanceof DamagedJpeg || error instanceof RangeError) return false;
    throw error;
  }
}

interface UnitPlace {
  readonly unit: number;
  readonly unitRow: number;
  readonly unitsAcross: number;
}

/**
 * One decoder serves one picture. The segments before a scan fill its tables and components, which
 * decoding then relies on, and the sample buffers are overwritten with each row of units.
 */
class StripDecoder {
  private size: Size = { width: 0, height: 0 };
  private components: Component[] = [];
  private readonly quantities: Uint16Array[] = [];
  private readonly steady: Uint16Array[] = [];
  private readonly changing: Uint16Array[] = [];
  /** Units between two restarts; 0 for none. */
  private interval = 0;
  private adobe: number | null = null;
  private isInPasses = false;
  private readonly block = new BlockMaker();

  constructor(
    private readonly bytes: Uint8Array,
    private readonly isTransformed: boolean | undefined,
  ) {}

  /**
   * A single pass is decoded straight from its bits, strip by strip. With several passes no row is
   * final until the last one is read, so all waves are gathered first and decoded afterwards.
   */
  run(take: TakeRows): boolean {
    let scan = this.nextScan(0);
    if (!scan) return false;
    if (!this.isInPasses) return this.readScan(scan.part) && this.decode(new BitReader(this.bytes, scan.end), take);
    const held = new HeldWaves(this.components, this.size);
    for (let pass = 0; scan && pass < MAX_PASSES; pass++) {
      // Taken anew for each pass, since the segments between two passes may replace tables or the
      // interval.
      const { steady, changing, interval } = this;
      const bits = new BitReader(this.bytes, scan.end);
      held.readPass(scan.part, bits, { steady, changing, interval });
      const end = bits.end();
      // Rows are given out only if the end marker directly follows a pass; otherwise the next scan
      // is looked for from there.
      if (this.bytes[end + 1] === END) return this.decode(held, take);
      scan = this.nextScan(end);
    }
    return false;
  }

  /** Reads what stands before the next pass over the picture, and gives what is said of that and where its data begin. */
  private nextScan(from: number): { readonly part: Uint8Array; readonly end: number } | null {
    const bytes = this.bytes.subarray(Math.max(0, from - 2)); // as if it were the start of a file
    // Positions in the shortened view are this much too small. From 1000 the view begins at 998,
    // so an end at 50 there is 1048 in the whole file.
    const skipped = this.bytes.length - bytes.length;
    for (const segment of jpegSegments(bytes)) {
      const { marker, start, end } = segment;
      const part = bytes.subarray(start, end);
      // A subarray stops silently at the end of the bytes, so a shorter part means that the file
      // breaks off within this segment.
      if (part.length < end - start) return null;
      if (marker === QUANTITIES) this.readQuantities(part);
      else if (marker === CODES) this.readCodes(part);
      else if (marker === RESTARTS) this.interval = 256 * part[0] + part[1];
      else if (marker === ADOBE && part.length >= 12 && part[0] === 0x41) this.adobe = part[11];
      else if (marker === SCAN) return { part, end: end + skipped };
      const size = frameSize(bytes, segment);
      // Frames of any other kind are given up here, before their data could be misread as one of
      // the known kinds.
      if (size && !SINGLE_PASS.includes(marker) && marker !== SEVERAL_PASSES) return null;
      if (size) this.readFrame(part, size);
      if (size) this.isInPasses = marker === SEVERAL_PASSES;
    }
    return null;
  }

  private readQuantities(part: Uint8Array): void {
    for (let at = 0; at < part.length; ) {
      // The upper four bits tell whether entries take one byte or two, the lower four which slot
      // the table fills. One segment may hold several tables, of 65 or 129 bytes each.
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
      // The 16 counts tell how many codes there are of each length from 1 to 16 bits. Their sum is
      // the number of values that follow, and so where the next table begins.
      const count = lengths.reduce((sum, length) => sum + length, 0);
      const table = codeTable(lengths, part.subarray(at + 17, at + 17 + count));
      (part[at] >> 4 ? this.changing : this.steady)[part[at] & 15] = table;
      at += 17 + count;
    }
  }

  private readFrame(part: Uint8Array, size: Size): void {
    const [bits, count] = [part[0], part[5]];
    // One component is grey and three are colours; four, as in CMYK, are turned down. An empty
    // picture would leave no rows to give.
    if (bits !== 8 || size.width * size.height === 0 || (count !== 1 && count !== 3)) throw new DamagedJpeg();
    this.size = size;
    this.components = Array.from({ length: count }, (_, index) => {
      const [id, sampling, table] = part.subarray(6 + 3 * index, 9 + 3 * index);
      // A lone component is stored block by block whatever its sampling says, so its unit is a
      // single block.
      const [across, down] = count === 1 ? [1, 1] : [sampling >> 4, sampling & 15];
      // The table must have been read before the frame; without it the picture counts as damaged.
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

  private decode(source: BitReader | HeldWaves, take: TakeRows): boolean {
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
    const bits = source instanceof BitReader ? source : null;
    // Counts on across rows of units. With an interval of 3 it goes 3, 2, 1 and is 0 at unit 3,
    // which restarts and counts as the first of the next three, hence the 2 set there.
    let untilRestart = this.interval;
    for (let unitRow = 0; unitRow < unitsDown; unitRow++) {
      for (let unit = 0; unit < unitsAcross; unit++) {
        if (bits && this.interval > 0 && untilRestart-- === 0) {
          bits.restart();
          for (const component of components) component.former = 0;
          untilRestart = this.interval - 1;
        }
        for (const component of components) this.decodeUnit(source, component, { unit, unitRow, unitsAcross });
      }
      // Checked before the rows are handed over, so that a strip made up from missing data never
      // reaches the taker.
      if (bits?.isBeyondEnd) return false;
      // The last units may reach below the picture: a height of 45 with units of 16 gives strips
      // of 16, 16 and 13 rows.
      const rows = Math.min(deepest * SIDE, height - unitRow * deepest * SIDE);
      // A taker that has enough rows also gets false here, so it must know for itself whether it
      // stopped on purpose.
      if (!take(this.mixed(rows, most, deepest, unitsAcross))) return false;
    }
    return true;
  }

  private decodeUnit(source: BitReader | HeldWaves, component: Component, place: UnitPlace): void {
    const { unit, unitRow, unitsAcross } = place;
    const stride = unitsAcross * component.across * SIDE;
    for (let down = 0; down < component.down; down++) {
      for (let across = 0; across < component.across; across++) {
        if (source instanceof BitReader) this.block.read(source, component);
        else {
          // Held waves are found by the block's place in the whole picture, whereas the samples
          // below start again at the top for each row of units.
          const [x, y] = [unit * component.across + across, unitRow * component.down + down];
          this.block.take(source.block(component, x, y), component.quantities);
        }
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
        // Rows of samples run to the end of the last block; what lies beyond the width is dropped.
        data.set(first.samples.subarray(row * stride, row * stride + width), row * width);
      }
      return { data, width, height: rows, comps: 1 };
    }
    // What the picture itself says comes first, then what the caller knows, and without either it
    // is taken as luminance with two colour differences.
    const isLuminance = this.adobe === null ? (this.isTransformed ?? true) : this.adobe !== 0;
    // Clamped, because the sums below can leave 0 to 255 and would wrap around in a plain
    // Uint8Array. The result is a view of the same memory.
    const data = new Uint8ClampedArray(width * rows * 3);
    // Coarser components repeat their samples: with 1 block across against 2 the step is 0.5, so
    // pixels 4 and 5 both take sample 2.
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

/** What each wave adds to each sample of a row. */
const SHARES = Float32Array.from({ length: SIDE * SIDE }, (_, index) => {
  // Wave 0 gives about 0.354 to each sample. Across and down together that makes 1/8, the divisor
  // used for flat blocks.
  const [sample, wave] = [Math.floor(index / SIDE), index % SIDE];
  return (wave === 0 ? Math.SQRT1_2 : Math.cos(((2 * sample + 1) * wave * Math.PI) / (2 * SIDE))) / 2;
});

/** Turns the stored waves of one block into samples. */
class BlockMaker {
  private readonly waves = new Float32Array(SIDE * SIDE);
  /**
   * Sums across for each wave down. Rows below the highest wave keep values of earlier blocks,
   * which are not read.
   */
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
    // Only the difference to the block before is stored, so blocks must be read in stored order,
    // without leaving one out.
    component.former += bits.number(bits.value(steady) & 15);
    waves[0] = component.former * quantities[0];
    for (let index = 1; index < 64; index++) {
      const value = bits.value(changing);
      const length = value & 15;
      if (length === 0) {
        // 0xf0 stands for 16 zeros: 15 are skipped here and one by the loop. Other values without
        // a length end the block.
        if (value !== 0xf0) break;
        index += 15;
        continue;
      }
      // The upper four bits count zeros before the wave: 0x31 at index 2 puts a wave of one bit at
      // index 5.
      index += value >> 4;
      if (index > 63) throw new DamagedJpeg();
      this.put(index, bits.number(length) * quantities[index]);
    }
  }

  /** Takes waves in the order in which they are stored. */
  take(stored: Int16Array, quantities: Uint16Array): void {
    this.waves.fill(0);
    this.across = this.down = 0;
    for (let index = 0; index < 64; index++) {
      // Zeros are passed over, so that they don't raise the highest waves and with them the work
      // in write.
      if (stored[index] !== 0) this.put(index, stored[index] * quantities[index]);
    }
  }

  private put(index: number, wave: number): void {
    const place = ZIGZAG[index];
    this.waves[place] = wave;
    // Place 8, for example, is column 0 and row 1, so it raises only the highest wave down.
    this.across = Math.max(this.across, place & 7);
    this.down = Math.max(this.down, place >> 3);
  }

  write(samples: Uint8Array, start: number, stride: number): void {
    const { waves, half, across, down } = this;
    // With nothing but the steady wave all 64 samples are equal, which spares both sums.
    if (across + down === 0) {
      const sample = clamped(waves[0] / 8);
      for (let y = 0; y < SIDE; y++) samples.fill(sample, start + y * stride, start + y * stride + SIDE);
      return;
    }
    // First across, then down: two sums of at most 8 terms for each sample instead of one of 64.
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
  // Samples are stored around zero, so 128 brings them back to 0 to 255; coarse quantities can
  // still overshoot, hence the limits.
  const sample = Math.round(value + 128);
  return Math.max(0, Math.min(sample, 255));
}
