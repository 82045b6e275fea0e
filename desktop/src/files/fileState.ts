import { createHash, type Hash } from "node:crypto";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import type { FileState } from "@quorvel/core/bridge/files";
import { isPlainObject } from "@quorvel/core/plainObject";
import { pathKey } from "./access/fileRegistry";
import { behindLinks } from "./access/unfinishedFiles";
import { shouldOpenRanged } from "./rangeRead";

/** How much of the end of a big file tells it from others: whatever writes a PDF changes its end too. */
const TELLING_BYTES = 65_536;

/** What the page says that it saw; null for anything that is no state of a file. */
export function parseFileState(value: unknown): FileState | null {
  if (!isPlainObject(value)) return null;
  const { size, digest } = value;
  return Number.isSafeInteger(size) && (size as number) >= 0 && typeof digest === "string"
    ? { size: size as number, digest }
    : null;
}

export function stateOf(bytes: Uint8Array): FileState {
  return stateAfter(hashOf(bytes), bytes.length);
}

/** The state of the file that lies there now, or of its first part alone. */
export async function stateOnDisk(path: string, size?: number): Promise<FileState> {
  const length = size ?? (await stat(path)).size;
  if (length === 0) return stateOf(new Uint8Array());
  return { size: length, digest: await digestOnDisk(path, { start: tellingStart(length), end: length - 1 }) };
}

/** Whether a file is as it was, to its last byte. Fails when it can't be written. */
export async function isUnchanged(path: string, seen: FileState): Promise<boolean> {
  const stamp = await stampOf(path);
  if ((await digestOnDisk(path, { start: tellingStart(seen.size), flags: "r+" })) !== seen.digest) return false;
  // Somebody may have written behind the reader.
  return (await stampOf(path)) === stamp || isUnchanged(path, seen);
}

interface KnownFile {
  /** The file's stamp when it was last looked into. */
  readonly stamp: string;
  /** The digests of what it holds: of all of it, and of what it was before something was added. */
  readonly digests: Set<string>;
  /** Ready to go on with what is added; none for a big file, of which only the end is told. */
  readonly hash: Hash | null;
}

/** Knows files that the page works on, so that they needn't be read anew while nobody else has written to them. */
export class KnownFiles {
  readonly #files = new Map<string, KnownFile>();
  /** The disk that each was on: a drive that isn't connected leaves an empty folder on another one. */
  readonly #disks = new Map<string, bigint | null>();

  /** Whether another disk lies under the place of a missing file. Once its own returns, that hides what was written there. */
  async isDiskGone(path: string): Promise<boolean> {
    const isThere = await stat(path).catch(() => null);
    if (isThere) return false; // a share has another number each time
    const [before, now] = [this.#disks.get(pathKey(path)) ?? null, await diskOf(path)];
    return before !== null && now !== null && before !== now;
  }

  /** Takes note of what was just read or written. */
  async noteWhole(path: string, bytes: Uint8Array): Promise<FileState> {
    const hash = hashOf(bytes);
    const state = stateAfter(hash, bytes.length);
    await this.#note(path, state, shouldOpenRanged(bytes.length) ? null : hash);
    return state;
  }

  /** Takes note of what is there, without reading all of a big file. */
  async noteOnDisk(path: string, size: number): Promise<FileState> {
    const state = await stateOnDisk(path, size);
    await this.#note(path, state, null);
    return state;
  }

  /** Takes note of an update that was written behind the file of before. */
  async noteAppended(path: string, before: FileState, update: Uint8Array): Promise<FileState> {
    const size = before.size + update.length;
    const known = this.#files.get(pathKey(path));
    const hash = known?.digests.has(before.digest) && !shouldOpenRanged(size) ? known.hash?.copy() : null;
    if (!hash) return this.noteOnDisk(path, size);
    const state = stateAfter(hash.update(update), size);
    await this.#note(path, state, hash);
    return state;
  }

  /** Whether a file still holds all that the page saw of it, though there may be more behind it. */
  async holds(path: string, seen: FileState): Promise<boolean> {
    try {
      const stamp = await stampOf(path);
      const known = this.#files.get(pathKey(path));
      const isKnown = known?.stamp === stamp;
      if (isKnown && known.digests.has(seen.digest)) return true;
      if ((await stateOnDisk(path, seen.size)).digest !== seen.digest) return false;
      if (isKnown) known.digests.add(seen.digest);
      else this.#files.set(pathKey(path), { stamp, digests: new Set([seen.digest]), hash: null });
      return true;
    } catch {
      return false; // it was moved or deleted
    }
  }

  async #note(path: string, { size, digest }: FileState, hash: Hash | null): Promise<void> {
    const stamp = await stampOf(path).catch(() => "");
    this.#disks.set(pathKey(path), await diskOf(path));
    // Somebody was quicker: the file is looked into again when it is needed.
    if (stamp.startsWith(`${size} `)) this.#files.set(pathKey(path), { stamp, digests: new Set([digest]), hash });
    else this.#files.delete(pathKey(path));
  }
}

/** Changes whenever a file is written, and sometimes when it isn't: shares and copying programs set the time too. */
async function stampOf(path: string): Promise<string> {
  const { size, mtimeNs } = await stat(path, { bigint: true });
  return `${size} ${mtimeNs}`;
}

/** Null when the file's folder can't be reached. */
async function diskOf(path: string): Promise<bigint | null> {
  return behindLinks(path)
    .then((file) => stat(dirname(file), { bigint: true }))
    .then(
      ({ dev }) => dev,
      () => null,
    );
}

function hashOf(bytes: Uint8Array): Hash {
  return createHash("sha256").update(bytes.subarray(tellingStart(bytes.length)));
}

function stateAfter(hash: Hash, size: number): FileState {
  return { size, digest: hash.copy().digest("hex") };
}

async function digestOnDisk(path: string, part: { start: number; end?: number; flags?: string }): Promise<string> {
  const digest = createHash("sha256");
  for await (const bytes of createReadStream(path, part)) digest.update(bytes);
  return digest.digest("hex");
}

function tellingStart(size: number): number {
  return shouldOpenRanged(size) ? size - TELLING_BYTES : 0;
}
