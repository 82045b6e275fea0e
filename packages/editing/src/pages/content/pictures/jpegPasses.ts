/**
 * JPEG pictures that are stored in several passes: first coarse, then finer (ITU-T T.81, progressive coding). Each pass adds
 * to the waves of all blocks, so these are held until the last one is read.
 */
import type { Size } from "@quorvel/core/geometry/geometry";
import { type BitReader, DamagedJpeg } from "./jpegBits";

/** Where the coefficients of a block stand, in the order in which they are stored. */
export const ZIGZAG = Uint8Array.from([
  ...[0, 1, 8, 16, 9, 2, 3, 10, 17, 24, 32, 25, 18, 11, 4, 5, 12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6, 7, 14, 21],
  ...[
    28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54,
  ],
  ...[47, 55, 62, 63],
]);

/** What a browser can spare for the waves of one picture: 170 million pixels, as most are stored. */
const MAX_BYTES = 512 * 2 ** 20;
const SIDE = 8;
const WAVES = SIDE * SIDE;

export interface StoredBlocks {
  readonly id: number;
  /** Blocks across and down in each unit that the picture is stored in. */
  readonly across: number;
  readonly down: number;
}

interface Plane extends StoredBlocks {
  /** Blocks in each stored row, and those that show something of the picture. */
  readonly stride: number;
  readonly shownAcross: number;
  readonly shownDown: number;
  readonly waves: Int16Array;
  /** The steady wave of the block before. */
  former: number;
}

interface Tables {
  readonly steady: readonly Uint16Array[];
  readonly changing: readonly Uint16Array[];
  /** Units between two restarts; 0 for none. */
  readonly interval: number;
}

/** Which waves a pass brings, and which of their bits. */
interface Pass {
  readonly first: number;
  readonly last: number;
  readonly isFiner: boolean;
  readonly shift: number;
}

export class HeldWaves {
  readonly #planes: readonly Plane[];
  readonly #units: Size;
  /** Blocks to come that this pass adds nothing new to. */
  #empty = 0;

  constructor(components: readonly StoredBlocks[], { width, height }: Size) {
    const most = Math.max(...components.map(({ across }) => across));
    const deepest = Math.max(...components.map(({ down }) => down));
    this.#units = { width: Math.ceil(width / (SIDE * most)), height: Math.ceil(height / (SIDE * deepest)) };
    const blocks = components.map(({ across, down }) => this.#units.width * across * this.#units.height * down);
    const bytes = blocks.reduce((sum, count) => sum + 2 * WAVES * count, 0);
    if (components.length === 0 || bytes > MAX_BYTES) throw new DamagedJpeg();
    this.#planes = components.map(({ id, across, down }, index) => ({
      ...{ id, across, down, former: 0 },
      stride: this.#units.width * across,
      shownAcross: Math.ceil(Math.ceil((width * across) / most) / SIDE),
      shownDown: Math.ceil(Math.ceil((height * down) / deepest) / SIDE),
      waves: new Int16Array(WAVES * blocks[index]),
    }));
  }

  /** The waves of one block, in the order in which they are stored. */
  block({ id }: StoredBlocks, x: number, y: number): Int16Array {
    const { waves, stride } = this.#planes.find((plane) => plane.id === id)!;
    const start = WAVES * (y * stride + x);
    return waves.subarray(start, start + WAVES);
  }

  readPass(header: Uint8Array, bits: BitReader, tables: Tables): void {
    const count = header[0];
    const [first, last, precision] = header.subarray(1 + 2 * count);
    const pass: Pass = { first, last, isFiner: precision >> 4 > 0, shift: precision & 15 };
    const isSound = first <= last && last < WAVES && (first === 0 ? last === 0 : count === 1) && pass.shift < 14;
    if (precision === undefined || !isSound) throw new DamagedJpeg();
    const parts = Array.from({ length: count }, (_, index) => {
      const [id, codes] = header.subarray(1 + 2 * index);
      const plane = this.#planes.find((candidate) => candidate.id === id);
      const table = first === 0 ? tables.steady[codes >> 4] : tables.changing[codes & 15];
      if (!plane || (!table && !(first === 0 && pass.isFiner))) throw new DamagedJpeg();
      return { plane, table };
    });
    const restart = (isFirst = false) => {
      if (!isFirst) bits.restart();
      this.#empty = 0;
      for (const { plane } of parts) plane.former = 0;
    };
    restart(true);
    // A single colour is stored block by block, and without those that only fill up the last units.
    const [alone] = parts;
    const isAlone = count === 1;
    const across = isAlone ? alone.plane.shownAcross : this.#units.width;
    const down = isAlone ? alone.plane.shownDown : this.#units.height;
    for (let unit = 0; unit < across * down; unit++) {
      if (tables.interval > 0 && unit > 0 && unit % tables.interval === 0) restart();
      const [x, y] = [unit % across, Math.floor(unit / across)];
      if (isAlone) this.#readBlock(bits, alone.plane, alone.table, WAVES * (y * alone.plane.stride + x), pass);
      else for (const { plane, table } of parts) this.#readUnit(bits, plane, table, { x, y }, pass);
      if (x === 0 && bits.isBeyondEnd) throw new DamagedJpeg();
    }
    if (bits.isBeyondEnd) throw new DamagedJpeg();
  }

  #readUnit(bits: BitReader, plane: Plane, table: Uint16Array, { x, y }: { x: number; y: number }, pass: Pass): void {
    for (let row = 0; row < plane.down; row++) {
      for (let column = 0; column < plane.across; column++) {
        const block = (y * plane.down + row) * plane.stride + x * plane.across + column;
        this.#readBlock(bits, plane, table, WAVES * block, pass);
      }
    }
  }

  #readBlock(bits: BitReader, plane: Plane, table: Uint16Array, start: number, pass: Pass): void {
    const { waves } = plane;
    if (pass.first > 0) {
      if (pass.isFiner) this.#refine(bits, waves, table, start, pass);
      else this.#readChanging(bits, waves, table, start, pass);
    } else if (pass.isFiner) waves[start] |= bits.plain(1) << pass.shift;
    else {
      plane.former += bits.number(bits.value(table) & 15);
      waves[start] = plane.former << pass.shift;
    }
  }

  #readChanging(bits: BitReader, waves: Int16Array, table: Uint16Array, start: number, pass: Pass): void {
    if (this.#empty > 0) {
      this.#empty--;
      return;
    }
    for (let index = pass.first; index <= pass.last; index++) {
      const value = bits.value(table);
      const [zeros, length] = [value >> 4, value & 15];
      if (length === 0 && zeros < 15) {
        this.#empty = (1 << zeros) - 1 + bits.plain(zeros);
        return;
      }
      index += zeros;
      if (index > pass.last) throw new DamagedJpeg();
      if (length > 0) waves[start + index] = bits.number(length) << pass.shift;
    }
  }

  /** Adds one bit to each wave that is known, and waves that begin with that bit. */
  #refine(bits: BitReader, waves: Int16Array, table: Uint16Array, start: number, { first, last, shift }: Pass): void {
    const bit = 1 << shift;
    const isKnown = (place: number) => {
      const wave = waves[place];
      if (wave !== 0 && bits.plain(1) === 1) waves[place] += wave > 0 ? bit : -bit;
      return wave !== 0;
    };
    let index = first;
    while (this.#empty === 0 && index <= last) {
      const value = bits.value(table);
      let zeros = value >> 4;
      if ((value & 15) === 0 && zeros < 15) {
        this.#empty = (1 << zeros) + bits.plain(zeros);
        break;
      }
      const found = (value & 15) === 0 ? 0 : bits.plain(1) === 1 ? bit : -bit;
      while (index <= last && (isKnown(start + index) || zeros-- > 0)) index++;
      if (found !== 0 && index > last) throw new DamagedJpeg();
      if (found !== 0) waves[start + index] = found;
      index++;
    }
    if (this.#empty === 0) return;
    for (; index <= last; index++) isKnown(start + index);
    this.#empty--;
  }
}
