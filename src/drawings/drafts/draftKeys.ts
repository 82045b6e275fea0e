import { readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { nameForKey } from "./keyNames";

/** A file in its parts, one after the other. Of a file that is too big to be held a part in the middle is only its length. */
export type FileParts = readonly (Uint8Array | UnheldPart)[];

interface UnheldPart {
  readonly length: number;
}

/** How much of either end of a file tells it from others. */
const KEY_STRETCH = 4096;
const END_STRETCH = 65536;
const COPY_STRETCH = 65536;
const COPY_STEP = 4096;
const END_MARK = [..."%%EOF"].map((letter) => letter.charCodeAt(0));

/**
 * Names a file by its name and content, as it lies on the disk, and by its `home`: equal copies have drafts of their own. It
 * counts up to its last end mark: what an update that broke off left behind that changes nothing.
 */
export function draftKey(name: string, file: FileParts, home: KeyedPlace["home"] = null): string {
  const length = lengthOfWhole(file);
  const hash = new Fnv1a();
  for (const bytes of stretch(file, 0, Math.min(length, KEY_STRETCH))) hash.add(bytes);
  for (const bytes of stretch(file, Math.max(KEY_STRETCH, length - KEY_STRETCH), length)) hash.add(bytes);
  return keyOfPlace(`${nameForKey(name)}|${length}|${hash}`, { number: 1, home });
}

/** Which of several places for the drafts of equal files one is. */
export interface KeyedPlace {
  /** From 1. */
  readonly number: number;
  /**
   * What the drawing that they were made on has and no equal one: the token of its file on the disk, or its id in the library, an
   * account or a session. Empty for a file that was picked in a browser; null where it wasn't noted.
   */
  readonly home: string | null;
}

/** `start` names the file alone. */
export function keyOfPlace(start: string, { number, home }: KeyedPlace): string {
  return `${start}${number > 1 ? `-${number}` : ""}${home === null ? "" : `@${encodeURIComponent(home)}`}`;
}

/** What the key of a place tells. */
export interface DraftKey extends KeyedPlace {
  /** The drawing's, as `nameForKey` gives it. */
  readonly name: string;
  /** Names the file by its content. */
  readonly content: string;
}

const DRAFT_KEY = /^(.*)(\|\d+\|[^-@|]+)(?:-(\d+))?(?:@([^@|]*))?$/s;

/** Null for the drafts of a copy with changed pages. */
export function readDraftKey(key: string): DraftKey | null {
  const [, name, content, number = 1, home] = DRAFT_KEY.exec(key) ?? [];
  if (name === undefined) return null;
  return { name, content, number: Number(number), home: home === undefined ? null : decodeURIComponent(home) };
}

/** Names a file by its content alone. */
export function keptFileId(bytes: Uint8Array): string {
  const { length } = bytes;
  const fnv = new Fnv1a();
  let djb = 5381;
  const add = (part: Uint8Array) => {
    fnv.add(part);
    for (const byte of part) djb = (Math.imul(djb, 33) + byte) >>> 0;
  };
  add(bytes.subarray(0, COPY_STRETCH));
  add(bytes.subarray(Math.max(COPY_STRETCH, length - COPY_STRETCH)));
  for (let at = COPY_STRETCH; at < length - COPY_STRETCH; at += COPY_STEP) add(bytes.subarray(at, at + 1));
  return `${length}-${fnv}-${djb.toString(36)}`;
}

const DOCUMENT_ID = /\/ID\s*\[\s*<([\da-f\s]+)>/gi;

/** What a PDF calls itself in all its versions; null for one that doesn't say so at its end. */
export function documentIdOf(file: Uint8Array): string | null {
  const end = new TextDecoder("latin1").decode(file.subarray(-KEY_STRETCH));
  const id = [...end.matchAll(DOCUMENT_ID)].at(-1)?.[1];
  return id?.replace(/\s/g, "").toUpperCase() ?? null; // programs write it in their own ways
}

class Fnv1a {
  #hash = 2166136261;

  add(bytes: Uint8Array): void {
    for (const byte of bytes) this.#hash = Math.imul(this.#hash ^ byte, 16777619) >>> 0;
  }

  toString(): string {
    return this.#hash.toString(36);
  }
}

/** What names a file that is read by ranges, or its first `size` bytes: the same as if it were held. */
export async function endsOfFile(file: BlobLike, size = file.size): Promise<FileParts> {
  const end = await lastEndIn(file, size);
  const start = Math.min(end, KEY_STRETCH);
  const from = Math.max(start, end - KEY_STRETCH);
  const to = Math.min(size, end + KEY_STRETCH);
  const [first, last] = await Promise.all([readByteRange(file, 0, start), readByteRange(file, from, to)]);
  return [first, { length: from - start }, last, { length: size - to }];
}

/** A file whose end lies further ahead isn't read by ranges. */
async function lastEndIn(file: BlobLike, size: number): Promise<number> {
  const from = Math.max(0, size - END_STRETCH);
  const at = lastEndMark(await readByteRange(file, from, size));
  return at < 0 ? size : from + at + END_MARK.length;
}

/** Up to and with the last end mark; all of it where there is none. */
function lengthOfWhole(file: FileParts): number {
  const total = file.reduce((sum, { length }) => sum + length, 0);
  let start = total;
  for (const part of file.toReversed()) {
    start -= part.length;
    const at = part instanceof Uint8Array ? lastEndMark(part) : -1;
    if (at >= 0) return start + at + END_MARK.length;
  }
  return total;
}

function lastEndMark(bytes: Uint8Array): number {
  const [first] = END_MARK;
  let at = bytes.lastIndexOf(first);
  while (at >= 0 && !END_MARK.every((code, index) => bytes[at + index] === code)) {
    at = at === 0 ? -1 : bytes.lastIndexOf(first, at - 1);
  }
  return at;
}

function stretch(file: FileParts, from: number, to: number): Uint8Array[] {
  let start = 0;
  return file.map((part) => {
    const [first, last] = [Math.max(0, from - start), Math.max(0, to - start)];
    start += part.length;
    return part instanceof Uint8Array ? part.subarray(first, last) : new Uint8Array();
  });
}
