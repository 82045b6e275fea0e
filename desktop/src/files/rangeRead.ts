import { randomUUID } from "node:crypto";
import { type FileHandle, open, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isCount } from "@quorvel/core/isCount";
import { pathKey } from "./access/fileRegistry";
import { copyPart } from "./access/putInPlace";
import { MAX_FILE_BYTES } from "./access/readPdf";

const MIB = 2 ** 20;

/** From this size on a drawing is read by ranges, as the page asks for them. */
const RANGED_OPEN_MIN_BYTES = 128 * MIB;
/** The most that one read gives. */
export const MAX_RANGE_BYTES = 32 * MIB;
const MAX_RANGED_FILE_BYTES = 8 * MAX_FILE_BYTES;

/** How long a file is held open once nobody reads it. */
const IDLE_MS = 10_000;

export interface RangeReadOptions {
  readonly enabled?: boolean;
  readonly minBytes?: number;
}

export function shouldOpenRanged(
  size: number,
  { enabled = true, minBytes = RANGED_OPEN_MIN_BYTES }: RangeReadOptions = {},
): boolean {
  return enabled && size >= minBytes && size <= MAX_RANGED_FILE_BYTES;
}

/** A file held open. */
export interface RangeFile {
  /** Taken once, when it was opened. */
  readonly size: number;
  /** Fills the buffer from a place in the file on, as far as it can, and gives the number of bytes. */
  read(buffer: Uint8Array, position: number): Promise<number>;
  /** Nobody has written into it since it was opened. */
  isIntact?(): Promise<boolean>;
  /** Copies it into a folder, where nobody else finds it. The copy lasts until it is closed. */
  copyInto?(folder: string): Promise<RangeFile>;
  close(): Promise<void>;
}

interface Range {
  readonly start: number;
  readonly length: number;
}

interface Held {
  /** The `pathKey` of its path. */
  readonly file: string;
  opening: Promise<RangeFile>;
  idle?: NodeJS.Timeout;
}

export interface RangeReaderOptions {
  readonly openFile?: (path: string) => Promise<RangeFile>;
  /** How long a read of so many bytes takes longer, in milliseconds. */
  readonly delay?: (bytes: number) => number;
  /** Whether a tab shows the file in this state, which then stays open: another one may take its place. */
  readonly isShown?: (path: string, state: string) => boolean;
  readonly platform?: NodeJS.Platform;
}

/** Reads parts of files, and holds each file open meanwhile. A path can lead to another file later: `state` tells them apart. */
export class RangeReader {
  /** What the page has asked for since the start. */
  readonly stats = { reads: 0, bytes: 0, biggest: 0 };
  readonly #held = new Map<string, Held>();
  readonly #options: RangeReaderOptions;

  constructor(options: RangeReaderOptions = {}) {
    this.#options = options;
  }

  /** The bytes as far as the file has them; null for a request or a read that is no good. */
  async read(path: string, start: unknown, length: unknown, state = ""): Promise<Uint8Array | null> {
    const range = parseRange(start, length);
    if (!range) return null;
    const former = this.#held.get(this.#keyOf(path, state));
    const bytes = await this.#readFrom(former ?? this.#hold(path, state), range);
    if (bytes || !former) return bytes;
    // What was opened before its disk or share was away for a while gives nothing any more.
    return this.#readFrom(this.#reopen(path, state, former), range);
  }

  /** As `read`, of a file that another one has taken the place of: it is still there for whoever holds it open. */
  async readHeld(path: string, start: unknown, length: unknown, state: string): Promise<Uint8Array | null> {
    const range = parseRange(start, length);
    const held = this.#held.get(this.#keyOf(path, state));
    return range && held && (await isIntact(held)) ? this.#readFrom(held, range) : null;
  }

  async #readFrom(held: Held, { start, length }: Range): Promise<Uint8Array | null> {
    try {
      const file = await held.opening;
      this.#touch(held);
      const bytes = new Uint8Array(Math.max(0, Math.min(length, file.size - start)));
      if (bytes.length === 0) return bytes;
      const { delay } = this.#options;
      if (delay) await wait(delay(bytes.length));
      const got = await fill(file, bytes, start);
      this.#touch(held);
      this.stats.reads += 1;
      this.stats.bytes += got;
      this.stats.biggest = Math.max(this.stats.biggest, got);
      return got < bytes.length ? bytes.slice(0, got) : bytes;
    } catch {
      return null;
    }
  }

  /** Lets go of a file, so that it can be replaced, but not in the states that are still needed. */
  async close(path: string, needed: readonly string[] = []): Promise<void> {
    const kept = new Set(needed.map((state) => this.#held.get(this.#keyOf(path, state))));
    await Promise.all(this.#heldOf(path).map((held) => kept.has(held) || this.#close(held)));
  }

  /** To be awaited before a file is written over in place: what is held of it can be read on. Fails when there is no room. */
  async keepCopies(path: string, folder: string): Promise<void> {
    for (const held of this.#heldOf(path)) {
      const file = await held.opening;
      const copy = await file.copyInto?.(folder);
      if (!copy) continue;
      held.opening = Promise.resolve(copy);
      await file.close();
    }
  }

  /** Holds a file that was added to as it is now, for its former states too. What it once took the place of stays held. */
  async renew(path: string, state: string): Promise<void> {
    for (const former of this.#heldOf(path)) {
      if (await isIntact(former)) continue;
      this.#touch(this.#reopen(path, state, former));
    }
  }

  async closeAll(): Promise<void> {
    await Promise.all([...new Set(this.#held.values())].map((held) => this.#close(held)));
  }

  #heldOf(path: string): Held[] {
    const file = this.#fileOf(path);
    return [...new Set(this.#held.values())].filter((held) => held.file === file);
  }

  #fileOf(path: string): string {
    return pathKey(path, this.#options.platform);
  }

  #keyOf(path: string, state: string): string {
    return `${state}\0${this.#fileOf(path)}`;
  }

  async #close(held: Held): Promise<void> {
    this.#forget(held);
    clearTimeout(held.idle);
    await held.opening.then((file) => file.close()).catch(() => {}); // nothing is lost with a file that was only read
  }

  #forget(held: Held): void {
    for (const [key, other] of this.#held) if (other === held) this.#held.delete(key);
  }

  #hold(path: string, state: string): Held {
    const { openFile = openForReading } = this.#options;
    const held: Held = { file: this.#fileOf(path), opening: openFile(path) };
    this.#held.set(this.#keyOf(path, state), held);
    held.opening.catch(() => this.#forget(held));
    return held;
  }

  /** For all states that the former one was held for. */
  #reopen(path: string, state: string, former: Held): Held {
    const keys = [...this.#held].filter(([, held]) => held === former).map(([key]) => key);
    void this.#close(former);
    const held = this.#held.get(this.#keyOf(path, state)) ?? this.#hold(path, state);
    for (const key of keys) this.#held.set(key, held);
    return held;
  }

  #touch(held: Held): void {
    clearTimeout(held.idle);
    if (![...this.#held.values()].includes(held)) return;
    held.idle = setTimeout(() => this.#letGo(held), IDLE_MS).unref();
  }

  #letGo(held: Held): void {
    const { isShown = () => false } = this.#options;
    const states = [...this.#held].flatMap(([key, other]) => (other === held ? key.slice(0, key.indexOf("\0")) : []));
    if (states.some((state) => isShown(held.file, state))) this.#touch(held);
    else void this.#close(held);
  }
}

async function isIntact({ opening }: Held): Promise<boolean> {
  return opening.then((file) => file.isIntact?.() ?? false).catch(() => false);
}

function parseRange(start: unknown, length: unknown): Range | null {
  const isFit = isCount(start) && isCount(length) && length > 0 && length <= MAX_RANGE_BYTES;
  return isFit ? { start, length } : null;
}

async function fill(file: RangeFile, bytes: Uint8Array, start: number): Promise<number> {
  let got = 0;
  while (got < bytes.length) {
    const read = await file.read(bytes.subarray(got), start + got);
    if (read === 0) break; // the file has become shorter
    got += read;
  }
  return got;
}

async function openForReading(path: string): Promise<RangeFile> {
  const file = await open(path, "r");
  if ((await file.stat()).isFile()) return rangesOf(file);
  await file.close();
  throw new Error("not a file");
}

async function rangesOf(file: FileHandle): Promise<RangeFile> {
  const { size, mtimeMs } = await file.stat();
  return {
    size,
    async isIntact() {
      const now = await file.stat();
      return now.size === size && now.mtimeMs === mtimeMs;
    },
    read: async (buffer, position) => (await file.read(buffer, 0, buffer.length, position)).bytesRead,
    async copyInto(folder) {
      const path = join(folder, `${randomUUID()}.copy`);
      const copy = await open(path, "wx+");
      try {
        await rm(path); // so that nothing of it stays, however this ends
        await copyPart(file, copy, 0, size);
        return await rangesOf(copy);
      } catch (error) {
        await copy.close();
        throw error;
      }
    },
    close: () => file.close(),
  };
}

/** The delay of a slow share, told as "MiB per second,milliseconds per read"; none for anything else. */
export function shareDelay(setting = ""): ((bytes: number) => number) | undefined {
  const [rate, latency] = setting.split(",").map(Number);
  if (!(rate > 0)) return undefined;
  const each = Number.isFinite(latency) && latency > 0 ? latency : 0;
  return (bytes) => each + (bytes / (rate * MIB)) * 1000;
}
