import { holdsAt } from "../syntax/byteSearch";
import { isDigit, isRegular, isWhitespace } from "../syntax/pdfCharacters";
import { MAX_OBJECT_NUMBER } from "../syntax/pdfValue";

/** The object headers ("12 0 obj") that stand anywhere in a file. */
export interface ScannedHeaders {
  /** Of every header, in file order. */
  readonly offsets: readonly number[];
  /** The last header of each number, the numbers in the order of their first one. */
  readonly last: ReadonlyMap<number, ScannedHeader>;
}

export interface ScannedHeader {
  readonly offset: number;
  readonly gen: number;
}

const MAX_GENERATION_DIGITS = 5;
const MAX_NUMBER_DIGITS = 8;
const END_MARK = "%%EOF";

const [O, B, J] = [0x6f, 0x62, 0x6a];

/** Walks the whole file once. */
export function scanHeaders(bytes: Uint8Array): ScannedHeaders {
  const offsets: number[] = [];
  const last = new Map<number, ScannedHeader>();
  for (let at = 2; at < bytes.length; at += stepFrom(bytes[at])) {
    if (bytes[at] !== J || bytes[at - 1] !== B || bytes[at - 2] !== O || isRegular(bytes[at + 1])) continue;
    const header = headerBefore(bytes, at - 2);
    if (!header) continue;
    offsets.push(header.offset);
    last.set(header.num, { offset: header.offset, gen: header.gen });
  }
  return { offsets, last };
}

/** Whether the header of just this object stands at a place, or behind whitespace there. */
export function startsObject(bytes: Uint8Array, place: number, num: number, gen: number): boolean {
  let at = place;
  for (const number of [num, gen]) {
    while (isWhitespace(bytes[at])) at++;
    const start = at;
    while (isDigit(bytes[at])) at++;
    if (at === start || integerIn(bytes, start, at) !== number) return false;
  }
  while (isWhitespace(bytes[at])) at++;
  return holdsAt(bytes, "obj", at);
}

/** How far the last letter of the next "obj" is away at least, when this byte isn't one. */
function stepFrom(byte: number): number {
  if (byte === B) return 1;
  return byte === O ? 2 : 3;
}

function headerBefore(bytes: Uint8Array, keyword: number): (ScannedHeader & { readonly num: number }) | null {
  const generationEnd = whitespaceBefore(bytes, keyword);
  const generation = digitsBefore(bytes, generationEnd, MAX_GENERATION_DIGITS);
  const numberEnd = whitespaceBefore(bytes, generation);
  const offset = digitsBefore(bytes, numberEnd, MAX_NUMBER_DIGITS);
  const hasAllParts =
    generationEnd < keyword && generation < generationEnd && numberEnd < generation && offset < numberEnd;
  if (!hasAllParts || !canStartHeader(bytes, offset)) return null;
  const num = integerIn(bytes, offset, numberEnd);
  return num > MAX_OBJECT_NUMBER ? null : { num, offset, gen: integerIn(bytes, generation, generationEnd) };
}

/** Updates are sometimes appended right behind the end mark, without a line end. */
function canStartHeader(bytes: Uint8Array, offset: number): boolean {
  if (offset === 0 || !isRegular(bytes[offset - 1])) return true;
  return offset >= END_MARK.length && holdsAt(bytes, END_MARK, offset - END_MARK.length);
}

function whitespaceBefore(bytes: Uint8Array, end: number): number {
  let start = end;
  while (start > 0 && isWhitespace(bytes[start - 1])) start--;
  return start;
}

function digitsBefore(bytes: Uint8Array, end: number, most: number): number {
  let start = end;
  while (start > 0 && end - start < most && isDigit(bytes[start - 1])) start--;
  return start;
}

function integerIn(bytes: Uint8Array, start: number, end: number): number {
  let integer = 0;
  for (let at = start; at < end; at++) integer = integer * 10 + bytes[at] - 0x30;
  return integer;
}
