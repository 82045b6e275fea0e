import { wait } from "@quorvel/core/events/wait";
import type { BlobLike, BlobSlice } from "@quorvel/pdf/files/byte-ranges/ranges";

/** A connection may break off for a moment. */
const TRIES = 4;
const PAUSE_MS = 1000;
/** The end of a file tells where everything stands: it is read first, and again and again. */
const END_BYTES = 262_144;

/** The file of an open drawing, read part by part. The renderer waits for a part for ever, so `onLost` is told of a failure. */
export class SteadyFile implements BlobLike {
  #isClosed = false;
  #end: Promise<ArrayBuffer> | null = null;

  constructor(
    private readonly file: BlobLike,
    private readonly onLost: () => void,
  ) {}

  get size(): number {
    return this.file.size;
  }

  slice(start: number, end: number): BlobSlice {
    const { size } = this.file;
    const endStart = Math.max(0, size - END_BYTES);
    const slice = this.file.slice(start, end);
    if (start < endStart) return { size: slice.size, arrayBuffer: () => this.#read(slice) };
    const arrayBuffer = async () => {
      this.#end ??= this.#read(this.file.slice(endStart, size));
      return (await this.#end).slice(start - endStart, end - endStart);
    };
    return { size: slice.size, arrayBuffer };
  }

  /** Fails all reading from then on. */
  close(): void {
    this.#isClosed = true;
  }

  async #read(slice: BlobSlice): Promise<ArrayBuffer> {
    for (let tries = 1; ; tries++) {
      try {
        if (this.#isClosed) throw new Error("the drawing was closed");
        return await slice.arrayBuffer();
      } catch (error) {
        if (!this.#isClosed && tries === TRIES) this.onLost();
        if (this.#isClosed || tries === TRIES) throw error;
      }
      await wait(PAUSE_MS);
    }
  }
}
