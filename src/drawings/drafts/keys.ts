/** A file in its parts, one after the other. */
export type FileParts = readonly Uint8Array[];

const NAME_LENGTH = 120;
/** How much of either end of a file tells it from others. */
const KEY_STRETCH = 4096;
const COPY_STRETCH = 65536;
const COPY_STEP = 4096;
const END_MARK = [..."%%EOF"].map((letter) => letter.charCodeAt(0));

/**
 * Names a file by its name and content, as it lies on the disk. It counts up to its last end mark: what an update that
 * broke off left behind that changes nothing.
 */
export function draftKey(name: string, file: FileParts): string {
  const length = lengthOfWhole(file);
  const hash = new Fnv1a();
  for (const bytes of stretch(file, 0, Math.min(length, KEY_STRETCH))) hash.add(bytes);
  for (const bytes of stretch(file, Math.max(KEY_STRETCH, length - KEY_STRETCH), length)) hash.add(bytes);
  return `${name.slice(0, NAME_LENGTH)}|${length}|${hash}`;
}

/** The part of a draft's key that tells its drawing's name. */
export function nameInKey(key: string): string {
  return key.slice(0, key.lastIndexOf("|", key.lastIndexOf("|") - 1));
}

/** Names the kept copy of a drawing by its content. */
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

class Fnv1a {
  #hash = 2166136261;

  add(bytes: Uint8Array): void {
    for (const byte of bytes) this.#hash = Math.imul(this.#hash ^ byte, 16777619) >>> 0;
  }

  toString(): string {
    return this.#hash.toString(36);
  }
}

/** Up to and with the last end mark; all of it where there is none. */
function lengthOfWhole(file: FileParts): number {
  const total = file.reduce((sum, { length }) => sum + length, 0);
  let start = total;
  for (const part of file.toReversed()) {
    start -= part.length;
    const at = lastEndMark(part);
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
    const piece = part.subarray(Math.max(0, from - start), Math.max(0, to - start));
    start += part.length;
    return piece;
  });
}
