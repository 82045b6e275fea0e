import { viewBytes } from "@quorvel/core/bytes";
import { Inflate } from "fflate";

const MIB = 1024 * 1024;
const MAX_ENTRIES = 10_000;
const MAX_ENTRY_BYTES = 64 * MIB;
const MAX_TOTAL_BYTES = 256 * MIB;
/** What is unpacked at once may become a thousand times as long. */
const PACKED_SLICE = 16 * 1024;

const END_SIGNATURE = 0x06054b50;
const END_LENGTH = 22;
const MAX_COMMENT = 0xffff;
const LOCATOR_64_SIGNATURE = 0x07064b50;
const LOCATOR_64_LENGTH = 20;
const END_64_SIGNATURE = 0x06064b50;
const ENTRY_SIGNATURE = 0x02014b50;
const ENTRY_LENGTH = 46;
const LOCAL_SIGNATURE = 0x04034b50;
const LOCAL_LENGTH = 30;
/** Stands where a number is told in the 64-bit fields. */
const TOLD_ELSEWHERE = 0xffffffff;

/** Why an archive isn't read, as a sentence. */
export class ZipError extends Error {
  override readonly name = "ZipError";
}

interface ZipEntry {
  readonly method: number;
  readonly isEncrypted: boolean;
  readonly packedBytes: number;
  readonly bytes: number;
  /** Where its own header stands. */
  readonly offset: number;
}

/**
 * The files of a zip archive, as Office programs save them. Only what is asked for is unpacked, and only as long as it
 * says: sizes are checked before, so that a small file can't fill the memory.
 */
export class ZipPackage {
  readonly #view: DataView<ArrayBufferLike>;
  readonly #entries: ReadonlyMap<string, ZipEntry>;
  #unpacked = 0;

  private constructor(view: DataView<ArrayBufferLike>, entries: ReadonlyMap<string, ZipEntry>) {
    this.#view = view;
    this.#entries = entries;
  }

  /** Null for what is no zip archive. */
  static open(bytes: Uint8Array): ZipPackage | null {
    const view = viewBytes(bytes);
    const directory = findDirectory(view);
    if (!directory) return null;
    if (directory.count > MAX_ENTRIES) throw new ZipError("It holds more than 10,000 files.");
    return new ZipPackage(view, readDirectory(view, directory));
  }

  /** As stored, without a leading slash. */
  get names(): readonly string[] {
    return [...this.#entries.keys()];
  }

  /** Null for a file that isn't there. */
  read(name: string): Uint8Array | null {
    const entry = this.#entries.get(name);
    if (!entry) return null;
    const { method, isEncrypted, packedBytes, bytes, offset } = entry;
    if (isEncrypted) throw new ZipError(`${name} is encrypted.`);
    if (bytes > MAX_ENTRY_BYTES) throw new ZipError(`${name} is larger than 64 MB.`);
    if (this.#unpacked + bytes > MAX_TOTAL_BYTES) throw new ZipError("Its files are larger than 256 MB together.");
    this.#unpacked += bytes;
    const packed = this.#packedBytes(offset, packedBytes);
    const isStored = method === 0 && packedBytes === bytes;
    const unpacked = packed && (isStored ? packed : method === 8 ? inflated(packed, bytes) : null);
    if (!unpacked) throw new ZipError(`${name} is damaged.`);
    return unpacked;
  }

  #packedBytes(offset: number, length: number): Uint8Array | null {
    const view = this.#view;
    if (offset + LOCAL_LENGTH > view.byteLength || view.getUint32(offset, true) !== LOCAL_SIGNATURE) return null;
    const start = offset + LOCAL_LENGTH + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true);
    return start + length > view.byteLength ? null : new Uint8Array(view.buffer, view.byteOffset + start, length);
  }
}

/** Null when the data are broken or of another length than they say. */
function inflated(packed: Uint8Array, length: number): Uint8Array | null {
  const unpacked = new Uint8Array(length);
  let at = 0;
  const inflate = new Inflate((part) => {
    if (at + part.length > length) throw new RangeError("longer than it says");
    unpacked.set(part, at);
    at += part.length;
  });
  try {
    for (let start = 0; start < packed.length; start += PACKED_SLICE) {
      inflate.push(packed.subarray(start, start + PACKED_SLICE), start + PACKED_SLICE >= packed.length);
    }
  } catch {
    return null;
  }
  return at === length ? unpacked : null;
}

interface Directory {
  readonly offset: number;
  readonly count: number;
}

/** The archive ends with where its list of files stands, and a comment. */
function findDirectory(view: DataView<ArrayBufferLike>): Directory | null {
  const last = view.byteLength - END_LENGTH;
  for (let at = last; at >= 0 && at >= last - MAX_COMMENT; at--) {
    if (view.getUint32(at, true) !== END_SIGNATURE) continue;
    return findDirectory64(view, at) ?? { count: view.getUint16(at + 10, true), offset: view.getUint32(at + 16, true) };
  }
  return null;
}

function findDirectory64(view: DataView<ArrayBufferLike>, end: number): Directory | null {
  const locator = end - LOCATOR_64_LENGTH;
  if (locator < 0 || view.getUint32(locator, true) !== LOCATOR_64_SIGNATURE) return null;
  const at = Number(view.getBigUint64(locator + 8, true));
  if (at + 56 > view.byteLength || view.getUint32(at, true) !== END_64_SIGNATURE) return null;
  return { count: Number(view.getBigUint64(at + 32, true)), offset: Number(view.getBigUint64(at + 48, true)) };
}

function readDirectory(view: DataView<ArrayBufferLike>, { offset, count }: Directory): Map<string, ZipEntry> {
  const entries = new Map<string, ZipEntry>();
  for (let at = offset, index = 0; index < count; index++) {
    if (at + ENTRY_LENGTH > view.byteLength || view.getUint32(at, true) !== ENTRY_SIGNATURE) {
      throw new ZipError("Its list of files is damaged.");
    }
    const nameLength = view.getUint16(at + 28, true);
    const extraLength = view.getUint16(at + 30, true);
    const end = at + ENTRY_LENGTH + nameLength + extraLength;
    if (end > view.byteLength) throw new ZipError("Its list of files is damaged.");
    const name = new TextDecoder().decode(new Uint8Array(view.buffer, view.byteOffset + at + ENTRY_LENGTH, nameLength));
    const [bytes, packedBytes, headerOffset] = sizes64(
      [view.getUint32(at + 24, true), view.getUint32(at + 20, true), view.getUint32(at + 42, true)],
      new DataView(view.buffer, view.byteOffset + end - extraLength, extraLength),
    );
    entries.set(name.replaceAll("\\", "/").replace(/^\/+/, ""), {
      ...{ method: view.getUint16(at + 10, true), isEncrypted: (view.getUint16(at + 8, true) & 1) === 1 },
      ...{ bytes, packedBytes, offset: headerOffset },
    });
    at = end + view.getUint16(at + 32, true);
  }
  return entries;
}

/** Some programs tell every size in 64 bits, however small. Those that are told stand one after the other. */
function sizes64(sizes: readonly number[], extra: DataView<ArrayBufferLike>): number[] {
  for (let at = 0; at + 4 <= extra.byteLength; ) {
    const end = Math.min(extra.byteLength, at + 4 + extra.getUint16(at + 2, true));
    let next = at + 4;
    if (extra.getUint16(at, true) === 1) {
      return sizes.map((size) => {
        if (size !== TOLD_ELSEWHERE || next + 8 > end) return size;
        next += 8;
        return Number(extra.getBigUint64(next - 8, true));
      });
    }
    at = end;
  }
  return [...sizes];
}
