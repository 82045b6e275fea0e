import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { type ByteRange, clampRange } from "./ranges";

/** Ranges from this size on wait while a source is held. */
const HELD_RANGE_BYTES = 1_048_576;
const HOLD_MS = 250;
/** A sheet's whole content is one range, and the page must answer while it is copied. */
const COPIED_BYTES = 524_288;
const COPYING_MS = 10;

/** Serves ranges of bytes held in memory, and holds big ones back while the first page is drawn. */
export class MemoryRangeSource {
  /** Bytes handed out. */
  served = 0;
  /** Ranges handed out. */
  reads = 0;
  readonly #bytes: Uint8Array;
  #aborted = false;
  #held = false;
  #waiting: (() => void)[] = [];
  #holdTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }

  get length(): number {
    return this.#bytes.length;
  }

  get aborted(): boolean {
    return this.#aborted;
  }

  get held(): boolean {
    return this.#held;
  }

  /** A copy, since the renderer takes the bytes away with it. */
  read(start: number, end: number): Uint8Array | null {
    const range = this.#take(start, end);
    return range && this.#bytes.slice(range.start, range.end);
  }

  /** The same bit by bit. */
  async readInSteps(start: number, end: number): Promise<Uint8Array | null> {
    const range = this.#take(start, end);
    if (!range) return null;
    const bytes = this.#bytes.subarray(range.start, range.end);
    const copy = new Uint8Array(bytes.length);
    const pause = pauseEvery(COPYING_MS);
    for (let at = 0; at < bytes.length; at += COPIED_BYTES) {
      copy.set(bytes.subarray(at, at + COPIED_BYTES), at);
      await pause();
    }
    return copy;
  }

  hold(ms = HOLD_MS): void {
    if (this.#aborted) return;
    this.#held = true;
    clearTimeout(this.#holdTimer);
    this.#holdTimer = setTimeout(() => this.release(), Math.max(0, ms));
  }

  release(): void {
    clearTimeout(this.#holdTimer);
    this.#held = false;
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const callback of waiting) callback();
  }

  /** Calls back at once, or for a big range once the source is no longer held; never after an abort. */
  whenFree(start: number, end: number, callback: () => void): void {
    if (this.#aborted) return;
    if (this.#held && end - start >= HELD_RANGE_BYTES) this.#waiting.push(callback);
    else callback();
  }

  abort(): void {
    this.#aborted = true;
    this.#waiting = [];
    this.release();
  }

  #take(start: number, end: number): ByteRange | null {
    const range = this.#aborted ? null : clampRange(start, end, this.length);
    if (!range) return null;
    this.reads += 1;
    this.served += range.end - range.start;
    return range;
  }
}
