import { joinBytes } from "@quorvel/core/bytes";
import { tailStartxref } from "../../objects/syntax/startxref";
import { type BlobLike, type BlobSlice, type ByteRange, clampRange, releaseBuffer } from "./ranges";

/** The largest single read of a file. */
const RANGE_WINDOW_BYTES = 16_777_216;
const WINDOWS_IN_FLIGHT = 2;

/** Serves ranges of a file, in windows, and those of its tail from memory once that is primed. */
export class BlobRangeSource {
  /** Bytes handed out. */
  served = 0;
  /** Reads of the file, for ranges and for priming. */
  reads = 0;
  /** Ranges answered from the primed tail. */
  fromPrimed = 0;
  /** Reads of the file that came back whole. */
  windows = 0;
  readonly #file: BlobLike;
  readonly #primed: { readonly start: number; readonly bytes: Uint8Array }[] = [];
  #aborted = false;

  constructor(file: BlobLike) {
    this.#file = file;
  }

  get length(): number {
    return this.#file.size;
  }

  get aborted(): boolean {
    return this.#aborted;
  }

  async read(start: number, end: number): Promise<Uint8Array | null> {
    const range = this.#aborted ? null : clampRange(start, end, this.length);
    if (!range) return null;
    const bytes = this.#readPrimed(range) ?? (await this.#readFile(range));
    this.served += bytes?.length ?? 0;
    return bytes;
  }

  /**
   * Reads the file's tail, back to its last cross-reference data when that isn't far, and keeps it for the renderer's
   * first requests. Gives the number of bytes kept.
   */
  async primeTail(chunk: number, want = 4 * chunk, cap = 16 * chunk): Promise<number> {
    const size = this.length;
    if (this.#aborted || !(chunk > 0) || size === 0) return 0;
    const chunkStart = (offset: number) => Math.max(0, Math.floor(offset / chunk) * chunk);
    const start = chunkStart(size - Math.max(chunk, Math.min(want, Math.floor(size / 4))));
    const tail = await this.#readFile({ start, end: size });
    if (!tail) return 0;

    const crossReferences = chunkStart(tailStartxref(tail) ?? size);
    const isNear = crossReferences < start && size - crossReferences <= Math.min(cap, Math.floor(size / 2));
    const before = isNear ? await this.#readFile({ start: crossReferences, end: start }) : null;
    if (this.#aborted) return 0;
    const block = before ? { start: crossReferences, bytes: joinAndRelease([before, tail]) } : { start, bytes: tail };
    this.#primed.push(block);
    return block.bytes.length;
  }

  abort(): void {
    this.#aborted = true;
    this.#primed.length = 0;
  }

  #readPrimed({ start, end }: ByteRange): Uint8Array | null {
    const block = this.#primed.find((block) => block.start <= start && end <= block.start + block.bytes.length);
    if (!block) return null;
    this.fromPrimed += 1;
    return block.bytes.slice(start - block.start, end - block.start);
  }

  async #readFile(range: ByteRange): Promise<Uint8Array<ArrayBuffer> | null> {
    this.reads += 1;
    return range.end - range.start > RANGE_WINDOW_BYTES ? this.#readWindows(range) : this.#readWindow(range);
  }

  async #readWindows({ start, end }: ByteRange): Promise<Uint8Array<ArrayBuffer> | null> {
    const bytes = new Uint8Array(end - start);
    let next = start;
    let hasFailed = false;
    const readOn = async () => {
      while (next < end && !hasFailed) {
        const from = next;
        next = Math.min(from + RANGE_WINDOW_BYTES, end);
        const window = await this.#readWindow({ start: from, end: next });
        if (window && !hasFailed) bytes.set(window, from - start);
        if (window) releaseBuffer(window.buffer);
        else hasFailed = true;
      }
    };
    await Promise.all(Array.from({ length: WINDOWS_IN_FLIGHT }, readOn));
    return hasFailed ? null : bytes;
  }

  /** One read; null when it fails, comes back short, or the source is aborted meanwhile. */
  async #readWindow({ start, end }: ByteRange): Promise<Uint8Array<ArrayBuffer> | null> {
    const buffer = await bufferOf(this.#file.slice(start, end));
    if (buffer && !this.#aborted && buffer.byteLength === end - start) {
      this.windows += 1;
      return new Uint8Array(buffer);
    }
    if (buffer) releaseBuffer(buffer);
    return null;
  }
}

async function bufferOf(slice: BlobSlice): Promise<ArrayBuffer | null> {
  try {
    return await slice.arrayBuffer();
  } catch {
    return null; // the file was moved, changed or taken away
  }
}

function joinAndRelease(parts: readonly Uint8Array<ArrayBuffer>[]): Uint8Array {
  const joined = joinBytes(parts);
  for (const { buffer } of parts) releaseBuffer(buffer);
  return joined;
}
