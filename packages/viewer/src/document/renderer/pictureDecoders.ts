/**
 * The renderer's decoders for scans and JPEG 2000, for work on the pictures themselves. They are programs of their own among
 * its data files: "jbig2.wasm" and "openjpeg.wasm". What they import and export has single letters for names.
 */
import type { Size } from "@quorvel/core/geometry/geometry";

export interface FaxEncoding {
  readonly K: number;
  readonly EndOfLine: boolean;
  readonly EncodedByteAlign: boolean;
  readonly BlackIs1: boolean;
  readonly Columns: number;
  readonly Rows: number;
}

/** 8 bits a sample, `components` to a pixel. */
export interface JpxPicture extends Size {
  readonly components: number;
  readonly data: Uint8Array;
}

type Operation = (...values: readonly number[]) => number;

const PAGE_BYTES = 65_536;
const MOST_BYTES = 2_147_483_648;
const MAX_PIXELS = 600_000_000;

/**
 * One WebAssembly instance and the picture it is working on. During a run the program's callbacks
 * put their output in `result`, where `run` picks it up. Runs can't overlap, since everything
 * after `start` is synchronous.
 */
class DecoderProgram {
  /** What the last run handed out. */
  result: Uint8Array | Uint8ClampedArray | null = null;
  #exports: WebAssembly.Exports = {};

  /** `callbacks` are what the program calls while it runs, besides asking for memory. */
  async start(
    program: BufferSource,
    memoryName: string,
    callbacks: Readonly<Record<string, Operation>>,
  ): Promise<void> {
    const imports = { ...callbacks, [memoryName]: (size: number) => this.#grow(size) };
    const { instance } = await WebAssembly.instantiate(program, { a: imports });
    // Must be set before the next call: a request for memory that comes during it reads the memory
    // through these exports.
    this.#exports = instance.exports;
    this.call("j");
  }

  get #memory(): WebAssembly.Memory {
    return this.#exports.i as WebAssembly.Memory;
  }

  /**
   * A new view each time, since growing the memory detaches the buffer of older views. Don't keep
   * one across a call into the program.
   */
  get bytes(): Uint8Array {
    return new Uint8Array(this.#memory.buffer);
  }

  call(name: string, ...values: readonly number[]): number {
    return (this.#exports[name] as Operation)(...values);
  }

  /** Runs with copies of the data in the program's memory. */
  run(data: readonly Uint8Array[], decode: (...places: readonly number[]) => number): Uint8Array | null {
    const places = data.map((bytes) => {
      // Empty data gets no memory but the place 0, which the clean-up below passes over.
      const place = bytes.length > 0 ? this.call("k", bytes.length) : 0;
      this.bytes.set(bytes, place);
      return place;
    });
    // Otherwise a run that hands out nothing would give the picture of the run before.
    this.result = null;
    try {
      const hasFailed = decode(...places);
      const result = this.result as Uint8Array | Uint8ClampedArray | null;
      // Any number but 0 from `decode` counts as failure. The bytes are viewed anew, not copied,
      // which makes a plain array of a clamped one.
      return result && !hasFailed ? new Uint8Array(result.buffer, result.byteOffset, result.length) : null;
    } finally {
      for (const place of places) if (place) this.call("l", place);
    }
  }

  #grow(size: number): number {
    // Sizes come as signed 32-bit numbers: -2147483648 means 2147483648, which is just within the
    // limit.
    const wanted = size >>> 0;
    const missing = wanted - this.#memory.buffer.byteLength;
    if (wanted > MOST_BYTES) return 0;
    try {
      // Memory grows in pages: from 131072 to 200000 bytes 68928 are missing, which takes 2 of
      // them.
      this.#memory.grow(Math.max(0, Math.ceil(missing / PAGE_BYTES)));
      return 1;
    } catch {
      return 0; // the program deals with having no more
    }
  }
}

const nothing = () => 0;
/**
 * The error passes through the running program to the decoder's caller; it doesn't become null.
 */
const stop = () => {
  throw new Error("The decoder has stopped.");
};

/** For black and white scans. Gives rows of single bits, each padded to whole bytes. */
export class ScanDecoder {
  private constructor(private readonly program: DecoderProgram) {}

  /** `wasm` is the file "jbig2.wasm". */
  static async load(wasm: BufferSource): Promise<ScanDecoder> {
    const program = new DecoderProgram();
    await program.start(wasm, "b", {
      a: nothing,
      c: stop,
      d: nothing,
      e: stop,
      f: (line, length, place) => {
        program.result?.set(program.bytes.subarray(line, line + length), place);
        return 0;
      },
      g: (size) => {
        program.result = new Uint8Array(size);
        return 0;
      },
      h: (start, rowBytes, stride, rows) => {
        // Drops the padding between rows: with 3 bytes a row and a stride of 4, row 1 is read at
        // `start` + 4 and lands at 3.
        const rowsOnly = new Uint8Array(rowBytes * rows);
        for (let row = 0; row < rows; row++) {
          const from = start + row * stride;
          rowsOnly.set(program.bytes.subarray(from, from + rowBytes), row * rowBytes);
        }
        program.result = rowsOnly;
        return 0;
      },
    });
    return new ScanDecoder(program);
  }

  decodeJbig2(bytes: Uint8Array, { width, height }: Size, globals: Uint8Array | null): Uint8Array | null {
    const shared = globals ?? new Uint8Array();
    return this.#decode([bytes, shared], { width, height }, (data, common) => {
      this.program.call("m", data, bytes.length, width, height, common, shared.length);
    });
  }

  decodeFax(bytes: Uint8Array, { width, height }: Size, encoding: FaxEncoding): Uint8Array | null {
    const { K, EndOfLine, EncodedByteAlign, BlackIs1, Columns, Rows } = encoding;
    const flags = [EndOfLine, EncodedByteAlign, BlackIs1].map(Number);
    return this.#decode([bytes], { width, height }, (data) => {
      this.program.call("n", data, bytes.length, width, height, K, ...flags, Columns, Rows);
    });
  }

  #decode(data: readonly Uint8Array[], { width, height }: Size, decode: (...places: readonly number[]) => void) {
    // Put as a negation so that a NaN size, for which both comparisons are false, gives null too.
    if (!(width * height > 0 && width * height <= MAX_PIXELS)) return null;
    return this.program.run(data, (...places) => {
      decode(...places);
      // The program's own answer is left aside: what counts is whether a callback handed out a
      // picture.
      return 0;
    });
  }
}

export class JpxDecoder {
  private constructor(private readonly program: DecoderProgram) {}

  /** `wasm` is the file "openjpeg.wasm". */
  static async load(wasm: BufferSource): Promise<JpxDecoder> {
    const program = new DecoderProgram();
    await program.start(wasm, "c", {
      a: nothing,
      b: nothing,
      d: () => 70,
      e: nothing,
      f: (start, length) => {
        program.result = program.bytes.slice(start, start + length);
        return 0;
      },
      g: (start, component, components, pixels) => {
        const samples = new Int32Array(program.bytes.buffer, start, pixels);
        const { result } = program;
        // Each call brings one component, which is spread over the pixels: for component 1 of 3,
        // pixel 2 goes to 1 + 2 * 3 = 7. In a clamped array 300 becomes 255 and -5 becomes 0.
        if (result) for (let at = 0; at < pixels; at++) result[component + at * components] = samples[at];
        return 0;
      },
      h: (size) => {
        program.result = new Uint8ClampedArray(size);
        return 0;
      },
    });
    return new JpxDecoder(program);
  }

  /** Without a number of components the picture's own are taken. Those of a palette are given as they are stored. */
  decode(bytes: Uint8Array, components?: number, isPalette = false): JpxPicture | null {
    const frame = jpxFrame(bytes);
    if (!frame || frame.width * frame.height > MAX_PIXELS) return null;
    const wanted = components ?? frame.components;
    const data = this.program.run([bytes], (place) =>
      this.program.call("m", place, bytes.length, wanted, Number(isPalette), 0, 0, 1),
    );
    const { width, height } = frame;
    // A 4 by 4 picture with 3 components must have 48 bytes; any other length, or no data, gives
    // null.
    return data?.length === width * height * wanted ? { width, height, components: wanted, data } : null;
  }
}

const SIZE_MARKER = [0xff, 0x51];

/**
 * Searches for the size marker, so that boxes around the codestream needn't be parsed. From 6
 * bytes after the marker's start come the right and bottom edges, the left and top offsets, 16
 * bytes that are skipped, and the 16-bit number of components, which ends at byte 40. A right edge
 * of 100 and a left offset of 20 make a width of 80.
 */
function jpxFrame(bytes: Uint8Array): (Size & { readonly components: number }) | null {
  let at = bytes.indexOf(SIZE_MARKER[0]);
  while (at >= 0 && bytes[at + 1] !== SIZE_MARKER[1]) at = bytes.indexOf(SIZE_MARKER[0], at + 1);
  if (at < 0 || at + 40 > bytes.length) return null;
  // `bytes` may be part of a larger buffer, hence its own offset. DataView reads big-endian by
  // default, as the format needs.
  const view = new DataView(bytes.buffer, bytes.byteOffset + at + 6);
  const [right, bottom, left, top] = [0, 4, 8, 12].map((place) => view.getUint32(place));
  return { width: right - left, height: bottom - top, components: view.getUint16(32) };
}
