/*
 * Reads Type 1 fonts, whose clear text is followed by an encrypted part that holds subroutines and
 * charstrings. A file in segments is joined first, then the part behind `eexec` is decrypted as a
 * whole, and each charstring taken from it is decrypted once more with another key. Entries are
 * found by regular expressions over a text with one character for each byte, so an index in the
 * text is also an index in the data. Outlines are drawn on demand through a `GlyphCache`, while
 * encoding and matrix come from the clear text.
 */
import { joinBytes } from "@quorvel/core/bytes";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { standardGlyphName } from "./encodings";
import { glyphMatrix } from "./glyphPath";
import { GlyphCache, type GlyphProgram, MAX_FONT_BYTES, MAX_GLYPHS } from "./glyphProgram";
import { drawType1Glyph } from "./type1Charstrings";

/**
 * `eexec`, the encoding and the matrix have to lie within this many bytes, or they aren't found.
 */
const MAX_CLEAR_TEXT = 200_000;
const MAX_CHARSTRING = 65_535;
const MAX_LOOKS = 20_000;
const MAX_CODES = 512;
const SEGMENT_MARK = 128;
const [ENCRYPTED, LAST_SEGMENT] = [2, 3];
const FILE_KEY = 55_665;
const CHARSTRING_KEY = 4330;
/** How many random bytes stand before each charstring where the font doesn't tell. */
const RANDOM_BYTES = 4;

/** Throws, saying why, for a file that it can't use. */
export function readType1Font(bytes: Uint8Array): GlyphProgram {
  if (bytes.length > MAX_FONT_BYTES) throw new Error("type1: too large");
  const { clearText, data, text } = openParts(bytes);

  const statedBytes = Number(/\/lenIV\s+(-?\d+)/.exec(text)?.[1] ?? RANDOM_BYTES);
  // A stated count outside 0 to 16 is ignored in favour of the usual 4.
  const randomBytes = statedBytes >= 0 && statedBytes <= 16 ? statedBytes : RANDOM_BYTES;
  const charstrings = text.indexOf("/CharStrings");
  // A missing `/CharStrings` makes this search start at the front, so both results are checked
  // together afterwards.
  const begin = text.indexOf("begin", charstrings);
  if (charstrings < 0 || begin < 0) throw new Error("type1: no CharStrings");
  const source = { data, text, randomBytes };
  const subroutines = readSubroutines(source, charstrings);
  const { programs, glyphs } = readCharstrings(source, begin + 5);
  if (programs.length === 0) throw new Error("type1: no glyphs");

  const glyphByName = (name: string) => glyphs.get(name) ?? 0;
  // Glyphs count from 1 and programs from 0. An unknown name gives glyph 0, thus index -1, which
  // holds nothing and becomes null.
  const charstringOfCode = (code: number) => programs[glyphByName(standardGlyphName(code) ?? "") - 1] ?? null;
  const [, numbers = ""] = /\/FontMatrix\s*\[\s*([^\]]{1,200})/.exec(clearText) ?? [];
  // Without a matrix the list is a single 0, which `glyphMatrix` turns into the usual scale of 1.
  const matrix = glyphMatrix(numbers.split(/\s+/).map(Number));
  const cache = new GlyphCache(
    programs.length,
    () => matrix,
    (glyph, path) => drawType1Glyph({ subroutines, charstringOfCode }, programs[glyph - 1], path),
  );
  const codes = builtinCodes(clearText);
  return {
    numGlyphs: programs.length + 1,
    glyphByName,
    // A font with codes of its own doesn't fall back on the standard encoding for a code that it
    // leaves out. The empty name matches no glyph, since stored names have at least one character,
    // and so gives 0.
    glyphByBuiltinCode: (code) => glyphByName((codes ? codes.get(code) : standardGlyphName(code)) ?? ""),
    outline: (glyph) => cache.get(glyph).outline,
    advance: (glyph) => cache.get(glyph).advance,
  };
}

/** The names of its codes; null for a font in the standard encoding. */
export function type1GlyphNames(bytes: Uint8Array): ReadonlyMap<number, string> | null {
  // The names stand in the clear text, so this works without `eexec` and decrypts nothing.
  return builtinCodes(clearPart(bytes).clearText);
}

function clearPart(bytes: Uint8Array) {
  const file = bytes[0] === SEGMENT_MARK ? joinSegments(bytes) : bytes;
  return { file, clearText: latin1Text(file.subarray(0, MAX_CLEAR_TEXT)) };
}

function openParts(bytes: Uint8Array) {
  const { file, clearText } = clearPart(bytes);
  const marker = clearText.indexOf("eexec");
  if (marker < 0) throw new Error("type1: no eexec");
  const data = decrypt(encryptedPart(file, marker + 5), FILE_KEY, 4);
  return { clearText, data, text: latin1Text(data) };
}

/**
 * Whether every glyph has a name and every charstring ends where it should. Readers get by without, but not all of them.
 * It throws where `readType1Font` does.
 */
export function isStrictType1(bytes: Uint8Array): boolean {
  const { text } = openParts(bytes);
  const entry = /(?:\bdup\s+\d{1,7}|\/(\S*))\s+(\d{1,7})\s+(?:RD|-\|) /g;
  for (let found = entry.exec(text); found; found = entry.exec(text)) {
    // Jumps over the binary data, whose bytes could look like an entry by chance.
    entry.lastIndex += Number(found[2]);
    const rest = text.slice(entry.lastIndex, entry.lastIndex + 16);
    // The name is undefined for a subroutine, which is fine, but empty for a glyph written as a
    // bare slash. A length past the end leaves no text to match and fails too.
    if (found[1] === "" || !/^\s*(?:NP|ND|\|-?|noaccess|readonly|put|def)\s/.test(rest)) return false;
  }
  return true;
}

/** The program as it stands without its segments' heads. */
export function joinSegments(bytes: Uint8Array): Uint8Array {
  const segments = type1Segments(bytes);
  return joinBytes(segments.map(({ data }) => data));
}

export interface Type1Segment {
  readonly isEncrypted: boolean;
  readonly data: Uint8Array;
}

/** The segments of a font file as Windows has them: each has a head of six bytes, a mark, its kind and its length. */
export function type1Segments(bytes: Uint8Array): readonly Type1Segment[] {
  const segments: Type1Segment[] = [];
  // Stops at the closing mark, at a byte that isn't a mark, or when fewer than six bytes remain.
  for (let at = 0; at + 6 <= bytes.length && bytes[at] === SEGMENT_MARK && bytes[at + 1] !== LAST_SEGMENT; ) {
    // The length is little-endian. The view adds `byteOffset` because `bytes` may itself start
    // inside a larger buffer.
    const length = new DataView(bytes.buffer, bytes.byteOffset + at).getUint32(2, true);
    // A segment cut short is dropped whole; those before it are kept.
    if (at + 6 + length > bytes.length) break;
    segments.push({ isEncrypted: bytes[at + 1] === ENCRYPTED, data: bytes.subarray(at + 6, at + 6 + length) });
    at += 6 + length;
  }
  return segments;
}

/** Fonts hold it in bytes or in hexadecimal digits. */
function encryptedPart(file: Uint8Array, from: number): Uint8Array {
  let start = from;
  while (start < file.length && [32, 9, 10, 13].includes(file[start])) start++;
  const rest = file.subarray(start);
  // Four hexadecimal digits at the start decide for the whole part; otherwise the bytes are taken
  // as they are.
  if (!/^[\da-f]{4}/i.test(latin1Text(rest.subarray(0, 4)))) return rest;
  const digits = latin1Text(rest).replace(/[^\da-f]/gi, "");
  // An odd digit at the end is dropped: five digits give two bytes.
  return Uint8Array.from({ length: digits.length >> 1 }, (_, i) => Number.parseInt(digits.slice(2 * i, 2 * i + 2), 16));
}

/** Section 7 of the Type 1 font format. */
function decrypt(bytes: Uint8Array, key: number, dropped: number): Uint8Array {
  const out = new Uint8Array(bytes.length);
  let state = key;
  for (let at = 0; at < bytes.length; at++) {
    out[at] = bytes[at] ^ (state >> 8);
    // The encrypted byte moves the state on, so decryption must start at the first byte, even
    // though the first `dropped` bytes of the result are thrown away.
    state = ((bytes[at] + state) * 52_845 + 22_719) & 0xffff;
  }
  return out.subarray(dropped);
}

interface PrivatePart {
  readonly data: Uint8Array;
  /** As `data`, one character for each byte. */
  readonly text: string;
  readonly randomBytes: number;
}

function readSubroutines({ data, text, randomBytes }: PrivatePart, end: number): ReadonlyMap<number, Uint8Array> {
  const subroutines = new Map<number, Uint8Array>();
  const start = text.indexOf("/Subrs");
  // Subroutines are expected before the charstrings; a mark behind them counts as none.
  if (start < 0 || start > end) return subroutines;
  const entry = /dup\s+(\d{1,7})\s+(\d{1,7})\s+(?:RD|-\|) /g;
  entry.lastIndex = start;
  for (let looks = 0; looks < MAX_LOOKS; looks++) {
    const found = entry.exec(text);
    if (!found || found.index > end) break;
    const length = Number(found[2]);
    // A length that can't be right ends the reading, and what was read so far stays in use.
    if (length > MAX_CHARSTRING || entry.lastIndex + length > data.length) break;
    const stored = data.subarray(entry.lastIndex, entry.lastIndex + length);
    // Some fonts have another set for printers of high resolution behind the first one.
    const number = Number(found[1]);
    if (!subroutines.has(number)) subroutines.set(number, decrypt(stored, CHARSTRING_KEY, randomBytes));
    // Moves on even if the number was known, or the search would go through binary data.
    entry.lastIndex += length;
  }
  return subroutines;
}

function readCharstrings({ data, text, randomBytes }: PrivatePart, start: number) {
  const programs: Uint8Array[] = [];
  const glyphs = new Map<string, number>();
  const entry = /\/([^\s/]{1,127})\s+(\d{1,7})\s+(?:RD|-\|) /g;
  entry.lastIndex = start;
  while (programs.length < MAX_GLYPHS) {
    const found = entry.exec(text);
    if (!found) break;
    const length = Number(found[2]);
    if (length > MAX_CHARSTRING || entry.lastIndex + length > data.length) break;
    const stored = data.subarray(entry.lastIndex, entry.lastIndex + length);
    // `push` gives the new length, so the first glyph gets number 1. If a name comes twice, the
    // later program has it, though both are counted.
    glyphs.set(found[1], programs.push(decrypt(stored, CHARSTRING_KEY, randomBytes)));
    entry.lastIndex += length;
  }
  return { programs, glyphs };
}

/** Null for a font in the standard encoding. */
function builtinCodes(clearText: string): ReadonlyMap<number, string> | null {
  if (/\/Encoding\s+StandardEncoding\b/.test(clearText)) return null;
  const codes = new Map<number, string>();
  // When a code is listed twice the last name wins.
  for (const [, code, name] of clearText.matchAll(/dup\s+(\d{1,3})\s*\/([^\s/]{1,127})\s+put/g)) {
    if (codes.size === MAX_CODES) break;
    codes.set(Number(code), name);
  }
  // Without a single entry the font is treated like one in the standard encoding.
  return codes.size > 0 ? codes : null;
}
