/*
 * Answers two questions about an opened file: whether its encryption dictionary matches that of a
 * lock, and whether an RC4 key seems to be the wrong one. The first compares entries after
 * resolving references. The second samples Flate streams as the reader hands them out, taking a
 * zlib header or a successful inflation as proof of the key. Limits on streams, filters and output
 * bound the work.
 */
import { sameBytes } from "@quorvel/core/bytes";
import type { PdfObjects } from "../../objects/reader/pdfObjects";
import { type InflateCompletion, InflateError, inflate } from "../../objects/stream-decoding/inflate";
import { isDictValue, isStringValue, type PdfDict, type PdfValue } from "../../objects/syntax/pdfValue";

const MAX_EXAMINED_STREAMS = 16;
const MAX_FILTERS = 32;
const INFLATE_LIMIT = 1_048_576;

/** Whether a file's protection is the lock's: the same check values, permissions and first ID string. */
export function sameSecurity(
  reader: PdfObjects,
  encrypt: PdfDict,
  id: PdfValue[] | null,
  lockEncrypt: PdfDict,
  lockId: PdfValue[] | null,
): boolean {
  // Anything but a string becomes null, so an entry missing on both sides counts as equal and one
  // missing on a single side does not.
  const stringOf = (value: PdfValue | undefined) => {
    const resolved = reader.resolve(value);
    return isStringValue(resolved) ? resolved.bytes : null;
  };
  const sameString = (a: PdfValue | undefined, b: PdfValue | undefined) => {
    const [own, other] = [stringOf(a), stringOf(b)];
    return own && other ? sameBytes(own, other) : own === other;
  };
  const [own, other] = [encrypt.entries, lockEncrypt.entries];
  return (
    ["O", "U", "OE", "UE", "Perms"].every((key) => sameString(own.get(key), other.get(key))) &&
    ["P", "V", "R", "Length"].every((key) => reader.resolve(own.get(key)) === reader.resolve(other.get(key))) &&
    sameString(id?.[0], lockId?.[0])
  );
}

/**
 * RC4 decrypts under any key, so a wrong one only shows in what comes out. Tells whether, of the first compressed streams,
 * none holds compressed data.
 */
export function rc4KeyLooksWrong(reader: PdfObjects): boolean {
  let examined = 0;
  for (const { num } of reader.objectNumbers()) {
    const value = reader.get(num);
    if (!isDictValue(value) || !value.stream || !isTelling(reader, value)) continue;
    const data = reader.rawStreamData(value);
    if (!data || data.length < 2) continue;
    // One convincing stream settles it. With no stream to examine the result is false too: there
    // is no evidence against the key.
    if (looksDeflated(data)) return false;
    examined++;
    if (examined === MAX_EXAMINED_STREAMS) break;
  }
  return examined > 0;
}

function isTelling(reader: PdfObjects, { entries }: PdfDict): boolean {
  const type = reader.name(entries.get("Type"));
  // Cross-reference streams are never encrypted and metadata may be left plain, so neither says
  // anything about the key.
  if (type === "XRef" || type === "Metadata") return false;
  const filter = reader.resolve(entries.get("Filter")) ?? null;
  const filters = Array.isArray(filter) ? filter : [filter];
  if (filters.length > MAX_FILTERS) return false;
  const names = filters.map((item) => reader.name(item));
  return names[0] === "FlateDecode" && !names.includes("Crypt");
}

function looksDeflated(data: Uint8Array): boolean {
  const [first, second] = data as unknown as [number, number];
  // Bytes 0x78 0x9C pass: the low four bits are 8, the high four 7, and 30876 is divisible by 31.
  // Only about one random pair in a thousand does.
  const hasZlibHeader = (first & 15) === 8 && first >> 4 <= 7 && ((first << 8) | second) % 31 === 0;
  return hasZlibHeader || inflatesWhole(data);
}

function inflatesWhole(data: Uint8Array): boolean {
  const done: InflateCompletion = { complete: false, end: 0 };
  try {
    inflate(data, INFLATE_LIMIT, done);
  } catch (error) {
    // Reaching the size limit means that much output was decoded, which speaks for the key; other
    // inflate errors speak against it.
    return error instanceof InflateError && error.isTooLarge;
  }
  // At most two bytes may follow the end: of 100 bytes, an end at 98 passes and one at 97 fails.
  return done.complete && data.length - done.end <= 2;
}
