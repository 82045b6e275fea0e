import { clamp } from "@quorvel/core/geometry/numbers";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";

const MIB = 1024 * 1024;
/** Browsers hold little more than this in one piece. */
const MAX_WHOLE_BYTES = 1024 * MIB;
/** What a pattern may measure to be found whole, wherever it lies. */
const OVERLAP = 4096;

/** Tells whether something that was read still belongs to what is there now. It keeps no object alive. */
export class VersionTracker {
  #version = 0;
  readonly #versions = new WeakMap<object, number>();

  get version(): number {
    return this.#version;
  }

  /** The object is the current one from now on, and none of before. */
  adopt<Value extends object>(object: Value): Value {
    this.#version++;
    this.mark(object);
    return object;
  }

  /** The object is current beside those that are. */
  mark(object: object): void {
    this.#versions.set(object, this.#version);
  }

  clear(): void {
    this.#version++;
  }

  isCurrent(object: object): boolean {
    return this.#versions.get(object) === this.#version;
  }
}

/** Reads a file whole; its bytes are current unless something else became so meanwhile. */
export async function readTrackedFile(file: BlobLike, tracker: VersionTracker): Promise<Uint8Array> {
  const { version } = tracker;
  const bytes = await readFileBytes(file);
  if (tracker.version === version) tracker.mark(bytes);
  return bytes;
}

/** A file that can't be held has to be read by ranges, whatever else speaks against it. */
export function canBeHeld({ size }: Pick<BlobLike, "size">): boolean {
  return size <= MAX_WHOLE_BYTES;
}

/** Big files are read slice by slice, so that they are in memory only once. */
export async function readFileBytes(file: BlobLike, slice = 16 * MIB): Promise<Uint8Array> {
  const size = sizeOf(file);
  if (size <= slice) return readPart(file, 0, size);
  const bytes = new Uint8Array(size);
  for (let start = 0; start < size; start += slice) {
    const end = Math.min(size, start + slice);
    bytes.set(await readPart(file, start, end), start);
  }
  return bytes;
}

/** Whether the test finds something in one of the file's windows, which overlap by 4096 bytes. */
export async function scanFileWindows(
  file: BlobLike,
  test: (bytes: Uint8Array) => boolean,
  window = 8 * MIB,
): Promise<boolean> {
  const size = sizeOf(file);
  const length = Math.max(OVERLAP + 1, window);
  for (let start = 0; start < size; start += length - OVERLAP) {
    const end = clamp(start + length, 0, size);
    if (test(await readPart(file, start, end))) return true;
    if (end === size) return false;
  }
  return false;
}

/** Scans the file only when the quick check has no answer. */
export async function scanFile(
  file: BlobLike,
  test: (bytes: Uint8Array) => boolean,
  quickCheck: (file: BlobLike) => Promise<boolean | null> | boolean | null,
): Promise<boolean> {
  try {
    const answer = await quickCheck(file);
    if (answer !== null) return answer;
  } catch {
    // A file that the quick check can't read may still be scanned.
  }
  return scanFileWindows(file, test);
}

async function readPart(file: BlobLike, start: number, end: number): Promise<Uint8Array> {
  const part = new Uint8Array(await file.slice(start, end).arrayBuffer());
  // A shorter part would leave a hole in what is made of the parts.
  if (part.length !== end - start) throw new Error("The file changed while it was being read.");
  return part;
}

function sizeOf({ size }: BlobLike): number {
  return Number.isFinite(size) && size > 0 ? Math.floor(size) : 0;
}
