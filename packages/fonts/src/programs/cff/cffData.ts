import { glyphNameToUnicode, STANDARD } from "./glyphNames";

/** What one reading of a CFF program found; null where the program doesn't tell or wasn't asked. */
export interface CffReading {
  /** Glyph to code point, of a name-keyed program. */
  readonly characters: ReadonlyMap<number, number> | null;
  /** The character collection of a CID-keyed program, such as "Japan1". */
  readonly ordering: string | null;
  /** The CID of each glyph of a CID-keyed program. */
  readonly cids: readonly number[] | null;
}

export const MAX_CFF_LENGTH = 4_194_304;

const LIMITS = Object.freeze({
  minLength: 8,
  topDictLength: 4096,
  operands: 48,
  glyphs: 65_535,
  glyphNameLength: 64,
  orderingLength: 32,
});

/** The string ids below this one are the format's own standard strings. */
const FIRST_CUSTOM_STRING = 391;

const NOTHING: CffReading = { characters: null, ordering: null, cids: null };

function bad(): never {
  throw new Error("bad CFF");
}

/**
 * Reads only what tells the characters of the glyphs: the header, the string tables, the first Top DICT and the
 * charset. Throws for damaged data.
 */
export function readCff(bytes: Uint8Array, wantsCids = false): CffReading {
  if (bytes.length < LIMITS.minLength || bytes.length > MAX_CFF_LENGTH || bytes[0] !== 1) return NOTHING;
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const names = readIndex(data, data.getUint8(2));
  const topDicts = readIndex(data, names.end);
  const topDict = topDicts.element(0);
  if (!topDict || topDict.length > LIMITS.topDictLength) return NOTHING;
  const strings = readIndex(data, topDicts.end);

  const top = readTopDict(topDict, wantsCids);
  if (top.orderingId !== null && !wantsCids) return { ...NOTHING, ordering: orderingOf(strings, top.orderingId) };
  if (top.charStrings === null) return NOTHING;
  const glyphCount = data.getUint16(top.charStrings);
  if (glyphCount < 2 || glyphCount > LIMITS.glyphs) return NOTHING;
  const charset = readCharset(data, top.charset, glyphCount);
  if (!charset) return NOTHING;
  if (top.orderingId !== null) return { ...NOTHING, cids: top.charset > 2 ? charset : null };
  return { ...NOTHING, characters: charactersOf(charset, strings) };
}

interface CffIndex {
  /** Null for an element that the index doesn't have. */
  element(i: number): Uint8Array | null;
  /** Where the data after the index begins. */
  readonly end: number;
}

function readIndex(data: DataView, start: number): CffIndex {
  const count = data.getUint16(start);
  if (count === 0) return { element: () => null, end: start + 2 };
  const size = data.getUint8(start + 2);
  if (size < 1 || size > 4) bad();

  const base = start + 3 + (count + 1) * size - 1;
  const offsets: number[] = [];
  for (let i = 0; i <= count; i++) {
    let offset = 0;
    for (let k = 0; k < size; k++) offset = offset * 256 + data.getUint8(start + 3 + i * size + k);
    if (offset < (offsets[i - 1] ?? 1)) bad();
    offsets.push(offset);
  }
  const end = base + offsets[count]!;
  if (end > data.byteLength) bad();
  return {
    element(i) {
      if (i < 0 || i >= count) return null;
      return new Uint8Array(data.buffer, data.byteOffset + base + offsets[i]!, offsets[i + 1]! - offsets[i]!);
    },
    end,
  };
}

interface TopDict {
  charset: number;
  charStrings: number | null;
  /** The string id of a CID-keyed program's ordering; null for a name-keyed program. */
  orderingId: number | null;
}

const CHARSET = 15;
const CHAR_STRINGS = 17;
const ROS = 1230;

function readTopDict(bytes: Uint8Array, wantsCids: boolean): TopDict {
  const dict: TopDict = { charset: 0, charStrings: null, orderingId: null };
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let operands: number[] = [];
  let at = 0;
  while (at < bytes.length) {
    const byte = data.getUint8(at);
    if (byte > 21) {
      const { value, end } = readOperand(data, at);
      operands.push(value);
      if (operands.length > LIMITS.operands) bad();
      at = end;
      continue;
    }
    const operator = byte === 12 ? 1200 + data.getUint8(at + 1) : byte;
    at += byte === 12 ? 2 : 1;
    if (operator === CHARSET) dict.charset = operands[0] ?? bad();
    else if (operator === CHAR_STRINGS) dict.charStrings = operands[0] ?? bad();
    else if (operator === ROS) dict.orderingId = operands[1] ?? 0;
    if (operator === ROS && !wantsCids) return dict;
    operands = [];
  }
  return dict;
}

function readOperand(data: DataView, at: number): { value: number; end: number } {
  const byte = data.getUint8(at);
  if (byte >= 32 && byte <= 246) return { value: byte - 139, end: at + 1 };
  if (byte >= 247 && byte <= 250) return { value: (byte - 247) * 256 + data.getUint8(at + 1) + 108, end: at + 2 };
  if (byte >= 251 && byte <= 254) return { value: -(byte - 251) * 256 - data.getUint8(at + 1) - 108, end: at + 2 };
  if (byte === 28) return { value: data.getInt16(at + 1), end: at + 3 };
  if (byte === 29) return { value: data.getInt32(at + 1), end: at + 5 };
  if (byte !== 30) bad();
  // Real numbers never matter here. One ends at the first half byte of 15.
  let end = at + 1;
  while (!endsReal(data.getUint8(end))) end++;
  return { value: 0, end: end + 1 };
}

function endsReal(byte: number): boolean {
  return byte >> 4 === 15 || (byte & 15) === 15;
}

/** The string id, or the CID, of each glyph; null for the expert charsets, whose names aren't known here. */
function readCharset(data: DataView, offset: number, glyphCount: number): number[] | null {
  if (offset === 0) return Array.from({ length: glyphCount }, (_, glyph) => (STANDARD.has(glyph) ? glyph : 0));
  if (offset === 1 || offset === 2) return null;
  const format = data.getUint8(offset);
  if (format > 2) return null;

  const charset = [0];
  let at = offset + 1;
  while (charset.length < glyphCount) {
    const first = data.getUint16(at);
    at += 2;
    let following = 0;
    if (format === 1) following = data.getUint8(at);
    else if (format === 2) following = data.getUint16(at);
    at += format;
    for (let i = 0; i <= following && charset.length < glyphCount; i++) charset.push(first + i);
  }
  return charset;
}

function charactersOf(charset: readonly number[], strings: CffIndex): Map<number, number> {
  const characters = new Map<number, number>();
  charset.forEach((id, glyph) => {
    const codePoint = STANDARD.get(id)?.cp ?? customCharacter(strings.element(id - FIRST_CUSTOM_STRING));
    if (glyph > 0 && codePoint !== null) characters.set(glyph, codePoint);
  });
  return characters;
}

function customCharacter(name: Uint8Array | null): number | null {
  return name && name.length <= LIMITS.glyphNameLength ? glyphNameToUnicode(String.fromCharCode(...name)) : null;
}

function orderingOf(strings: CffIndex, id: number): string | null {
  const ordering = strings.element(id - FIRST_CUSTOM_STRING);
  return ordering && ordering.length >= 1 && ordering.length <= LIMITS.orderingLength
    ? String.fromCharCode(...ordering)
    : null;
}
