import { viewBytes } from "@quorvel/core/bytes";

/** The parts that every file in the Compact Font Format is made of (Adobe's Technical Note 5176). */

const MAX_OPERANDS = 48;
const MAX_REAL = 64;

/** The string ids below this one are the format's own standard strings. */
export const FIRST_CUSTOM_STRING = 391;

/** The operators of dictionaries. Those of two bytes count from 1200. */
export const CFF_OPERATORS = {
  charset: 15,
  encoding: 16,
  charStrings: 17,
  private: 18,
  subroutines: 19,
  defaultWidth: 20,
  nominalWidth: 21,
  fontMatrix: 1207,
  /** The registry, ordering and supplement of a font whose glyphs have CIDs in place of names. */
  collection: 1230,
  fontDicts: 1236,
  fontDictSelect: 1237,
} as const;

/** A list of byte strings. They are looked up as they are needed, since files can name one list many times. */
export interface CffIndex {
  readonly length: number;
  /** Null for one that isn't there. */
  item(index: number): Uint8Array | null;
  /** Where the data after it begins. */
  readonly end: number;
}

/** Throws, saying why, for one that doesn't lie inside the file. */
export function readCffIndex(data: Uint8Array, start: number): CffIndex {
  if (start + 2 > data.length) throw new Error("cff: index");
  const length = 256 * data[start] + data[start + 1];
  if (length === 0) return { length, end: start + 2, item: () => null };
  const size = data[start + 2];
  if (!(size >= 1 && size <= 4)) throw new Error("cff: offSize");
  const base = start + 2 + (length + 1) * size;
  if (base + 1 > data.length) throw new Error("cff: index offsets");
  const offsetOf = (i: number) => {
    let offset = 0;
    for (let at = start + 3 + i * size; at < start + 3 + (i + 1) * size; at++) offset = offset * 256 + data[at];
    return offset;
  };
  const end = base + offsetOf(length);
  if (end > data.length) throw new Error("cff: index data");
  return {
    ...{ length, end },
    item(i) {
      if (!(i >= 0 && i < length)) return null;
      const [from, to] = [offsetOf(i), offsetOf(i + 1)];
      const isSound = from >= 1 && to >= from && base + to <= data.length;
      return isSound ? data.subarray(base + from, base + to) : new Uint8Array();
    },
  };
}

/** The operands by their operators. */
export type CffDict = ReadonlyMap<number, readonly number[]>;

/** Reads on behind what makes no sense, after telling of it. */
export function readCffDict(bytes: Uint8Array, onFault = () => {}): CffDict {
  const view = viewBytes(bytes);
  const entries = new Map<number, readonly number[]>();
  let operands: number[] = [];
  for (let at = 0; at < bytes.length; ) {
    const byte = bytes[at++];
    if (byte <= 21) {
      entries.set(byte === 12 ? 1200 + (bytes[at++] ?? 0) : byte, operands);
      operands = [];
      continue;
    }
    let value = 0;
    if (byte === 28) {
      value = view.getInt16(at);
      at += 2;
    } else if (byte === 29) {
      value = view.getInt32(at);
      at += 4;
    } else if (byte === 30) {
      const real = realAt(bytes, at);
      value = real.value;
      at = real.end;
    } else if (byte >= 32 && byte <= 246) value = byte - 139;
    else if (byte >= 247 && byte <= 250) value = (byte - 247) * 256 + bytes[at++] + 108;
    else if (byte >= 251 && byte <= 254) value = -(byte - 251) * 256 - bytes[at++] - 108;
    else onFault();
    operands.push(value);
    if (operands.length <= MAX_OPERANDS) continue;
    onFault();
    operands.shift();
  }
  return entries;
}

const REAL_PARTS = ["0", "1", "2", "3", "4", "5", "6", "7", "8", "9", ".", "E", "E-", "", "-"];

/** A decimal number in half bytes, up to the one that ends it. */
function realAt(bytes: Uint8Array, start: number): { value: number; end: number } {
  let text = "";
  for (let at = start; at < Math.min(bytes.length, start + MAX_REAL); at++) {
    for (const half of [bytes[at] >> 4, bytes[at] & 15]) {
      if (half === 15) {
        const value = Number(text);
        return { value: Number.isFinite(value) ? value : 0, end: at + 1 };
      }
      text += REAL_PARTS[half];
    }
  }
  return { value: 0, end: start + MAX_REAL };
}

/** The string id, or the CID, of each glyph, from a charset that the file has itself. Throws for one that breaks off. */
export function readCffCharset(data: Uint8Array, start: number, glyphCount: number): number[] {
  const view = viewBytes(data);
  const format = view.getUint8(start);
  const ids = [0];
  for (let at = start + 1; ids.length < glyphCount; ) {
    const first = view.getUint16(at);
    at += 2;
    let following = 0;
    if (format === 1) following = view.getUint8(at);
    else if (format === 2) following = view.getUint16(at);
    at += format === 1 || format === 2 ? format : 0;
    for (let i = 0; i <= following && ids.length < glyphCount; i++) ids.push(first + i);
  }
  return ids;
}
