/*
 * Works out where the data of an inline image stops without searching for "EI", which image bytes
 * may contain by chance. The image's first filter picks the method: a size computed from the
 * sides, an end marker, or a walk through the compressed data itself. A written length serves as a
 * shortcut or a last resort. Each method returns a position just behind the data, or null where
 * the bytes or entries don't settle it, so that the caller can fall back on another way.
 */
import { jpegEnd } from "@quorvel/core/pictures/jpegSegments";
import { inflate } from "@quorvel/pdf/objects/stream-decoding/inflate";
import { isArrayOperand, isDictOperand, isNameOperand, type Operand } from "./contentOp";

type Entries = ReadonlyMap<string, Operand>;

const ABBREVIATIONS: ReadonlyMap<string, string> = new Map([
  ["BitsPerComponent", "BPC"],
  ["ColorSpace", "CS"],
  ["DecodeParms", "DP"],
  ["Filter", "F"],
  ["Height", "H"],
  ["ImageMask", "IM"],
  ["Length", "L"],
  ["Width", "W"],
]);

/**
 * Names missing here, full ones included, are used as they stand.
 */
const FILTERS: ReadonlyMap<string, string> = new Map([
  ["AHx", "ASCIIHexDecode"],
  ["A85", "ASCII85Decode"],
  ["LZW", "LZWDecode"],
  ["Fl", "FlateDecode"],
  ["RL", "RunLengthDecode"],
  ["DCT", "DCTDecode"],
]);

/**
 * An indexed space counts as one component, since each pixel holds a single index into the
 * palette.
 */
const COMPONENTS: ReadonlyMap<string, number> = new Map([
  ...["G", "DeviceGray", "CalGray", "I", "Indexed"].map((space) => [space, 1] as const),
  ...["RGB", "DeviceRGB", "CalRGB", "Lab"].map((space) => [space, 3] as const),
  ...["CMYK", "DeviceCMYK"].map((space) => [space, 4] as const),
]);

const [TILDE, GREATER] = [126, 62];
const CHECKSUM_BYTES = 4;
const FIRST_PIECE = 4096;

/** The place behind an inline image's data as its entries and the data itself tell it, null where they don't. */
export function imageDataEnd(
  bytes: Uint8Array,
  start: number,
  entries: Entries,
  isFollowedByEnd: (at: number) => boolean,
): number | null {
  // With several filters the first is the outermost encoding, so it alone decides how the stored
  // bytes end.
  const filter = firstOf(entryOf(entries, "Filter") ?? null);
  const stated = statedEnd(bytes, start, entries);
  // Uncompressed data has no end marker, so the computed size goes before the written length.
  if (filter === null) return rawEnd(bytes, start, entries) ?? stated;
  if (!isNameOperand(filter)) return null;
  const name = FILTERS.get(filter.name) ?? filter.name;
  if (name === "ASCIIHexDecode") return placeBehind(bytes.indexOf(GREATER, start), 1);
  if (name === "ASCII85Decode") return asciiEnd(bytes, start);
  if (name === "RunLengthDecode") return runLengthEnd(bytes, start);
  // The length is believed here only if the end operator follows it; otherwise the data is walked,
  // which costs more.
  if (stated !== null && isFollowedByEnd(stated)) return stated;
  if (name === "FlateDecode") return zlibEnd(bytes, start);
  if (name === "LZWDecode") return lzwEnd(bytes, start, entries);
  return name === "DCTDecode" ? jpegEnd(bytes, start) : stated;
}

function entryOf(entries: Entries, key: string): Operand | undefined {
  // The short key wins when both spellings are present.
  return entries.get(ABBREVIATIONS.get(key)!) ?? entries.get(key);
}

function firstOf(value: Operand): Operand {
  return isArrayOperand(value) ? (value[0] ?? null) : value;
}

function statedEnd(bytes: Uint8Array, start: number, entries: Entries): number | null {
  const length = entryOf(entries, "Length");
  if (typeof length !== "number" || !Number.isInteger(length) || length < 0) return null;
  return start + length <= bytes.length ? start + length : null;
}

function rawEnd(bytes: Uint8Array, start: number, entries: Entries): number | null {
  const [width, height] = [entryOf(entries, "Width"), entryOf(entries, "Height")];
  const bits = pixelBits(entries);
  if (!isSide(width) || !isSide(height) || bits === null) return null;
  // Each row is padded to whole bytes: 9 pixels of 1 bit take 2 bytes, so 2 rows take 4.
  const end = start + Math.ceil((width * bits) / 8) * height;
  return end <= bytes.length ? end : null;
}

function isSide(value: Operand | undefined): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 1;
}

function pixelBits(entries: Entries): number | null {
  // A mask has one bit a pixel, whatever its other entries say.
  if (entryOf(entries, "ImageMask") === true) return 1;
  const bits = entryOf(entries, "BitsPerComponent");
  const space = firstOf(entryOf(entries, "ColorSpace") ?? null);
  const components = isNameOperand(space) ? COMPONENTS.get(space.name) : undefined;
  return typeof bits === "number" && [1, 2, 4, 8, 16].includes(bits) && components ? bits * components : null;
}

function placeBehind(found: number, length: number): number | null {
  return found < 0 ? null : found + length;
}

function asciiEnd(bytes: Uint8Array, start: number): number | null {
  let at = bytes.indexOf(TILDE, start);
  while (at >= 0 && bytes[at + 1] !== GREATER) at = bytes.indexOf(TILDE, at + 1);
  return placeBehind(at, 2);
}

function runLengthEnd(bytes: Uint8Array, start: number): number | null {
  // A length byte below 128 is followed by that many bytes plus one, a higher one by a single byte
  // to repeat. So 3 moves on by 5, and 255 by 2.
  for (let at = start; at < bytes.length; at += bytes[at] < 128 ? bytes[at] + 2 : 2) {
    if (bytes[at] === 128) return at + 1;
  }
  return null;
}

function zlibEnd(bytes: Uint8Array, start: number): number | null {
  const [method, flags] = [bytes[start], bytes[start + 1]];
  // A zlib header names method 8 and is a multiple of 31 as a 16-bit number: 120 and 156 give
  // 30876, which is 996 times 31. Data that needs a preset dictionary is refused.
  if ((method & 15) !== 8 || (method * 256 + flags) % 31 !== 0 || (flags & 32) !== 0) return null;
  const done = { complete: false, end: 0 };
  // The decoder reserves room for all that it is given, and most images are small.
  for (let size = FIRST_PIECE; ; size *= 8) {
    const piece = bytes.subarray(start, start + size);
    try {
      inflate(piece, undefined, done);
    } catch {
      return null; // damaged, or too large
    }
    const end = start + done.end + CHECKSUM_BYTES;
    if (done.complete) return end <= bytes.length ? end : null;
    // The piece already held all that is left, so a larger one can't complete it.
    if (start + size >= bytes.length) return null;
  }
}

/**
 * Follows only the widths of the codes and builds no table, as the end code can be recognised
 * without decoding anything.
 */
function lzwEnd(bytes: Uint8Array, start: number, entries: Entries): number | null {
  const [clear, last, first] = [256, 257, 258];
  const parameters = firstOf(entryOf(entries, "DecodeParms") ?? null);
  const stored = isDictOperand(parameters) ? parameters.entries : null;
  // Codes widen one entry early unless the parameters say 0.
  const early = (stored?.get("EarlyChange") ?? stored?.get("EC")) === 0 ? 0 : 1;
  let [width, next, isFirst] = [9, first, true];
  let [bits, held] = [0, 0];
  for (let at = start; at < bytes.length; ) {
    while (bits < width && at < bytes.length) {
      // Fewer than 12 bits are left over before a byte is added, so 24 bits are enough and the
      // shift can't overflow.
      held = ((held << 8) | bytes[at++]) & 0xffffff;
      bits += 8;
    }
    if (bits < width) return null;
    bits -= width;
    const code = (held >> bits) & ((1 << width) - 1);
    // The rest of the byte that holds the end code is padding, and `at` is already behind it.
    if (code === last) return at;
    if (code === clear) {
      [width, next, isFirst] = [9, first, true];
      continue;
    }
    // The first code after a clear adds no table entry; each later one adds one.
    if (!isFirst) next++;
    isFirst = false;
    // With early change, 9 bits become 10 once `next` is 511. Width stays at 12 even if no clear
    // code comes.
    if (next + early >= 1 << width && width < 12) width++;
  }
  return null;
}
