import { decodeFlateStream } from "../stream-decoding/decode";
import { Lexer } from "../syntax/lexer";
import { Parser } from "../syntax/parser";
import {
  isDictValue,
  isNameValue,
  isRefValue,
  isStringValue,
  MAX_OBJECT_NUMBER,
  type PdfDict,
  type PdfValue,
} from "../syntax/pdfValue";
import { decryptValue } from "./decryptValue";
import { type IndirectObject, parseIndirectObject } from "./indirectObject";
import { isReadable, MAX_DECODED_TOTAL, type ObjectStreamIndex, type ReaderState, type XrefEntry } from "./readerState";
import { type ScannedHeaders, scanHeaders } from "./scanHeaders";

const MAX_REF_CHAIN = 16;
const MAX_OBJECTS_PER_STREAM = 1_000_000;
/** How many streams' Length entries may lead to one another. */
const MAX_LENGTH_DEPTH = 2;
/** How many times its stored length a stream may decode to at any time: drawings seldom pass a quarter of it. */
const FREE_GROWTH = 64;

/** The value of object `num`, or undefined. */
export function getObject(state: ReaderState, num: number): PdfValue | undefined {
  if (!Number.isInteger(num) || num < 0 || num > MAX_OBJECT_NUMBER) return undefined;
  if (state.cache.has(num)) return state.cache.get(num);
  state.cache.set(num, undefined); // an object that needs itself to be read finds itself missing
  try {
    state.cache.set(num, load(state, num));
  } catch {
    // Stays missing: the file nests its objects deeper than they can be read.
  }
  return state.cache.get(num);
}

/** Follows references to a direct value; undefined where they end nowhere. */
export function resolve(state: ReaderState, value: PdfValue | undefined): PdfValue | undefined {
  let target = value;
  for (let step = 0; step < MAX_REF_CHAIN && isRefValue(target); step++) target = getObject(state, target.num);
  return isRefValue(target) ? undefined : target;
}

export function dictOf(state: ReaderState, value: PdfValue | undefined): PdfDict | undefined {
  const target = resolve(state, value);
  return isDictValue(target) ? target : undefined;
}

export function arrayOf(state: ReaderState, value: PdfValue | undefined): PdfValue[] | undefined {
  const target = resolve(state, value);
  return Array.isArray(target) ? target : undefined;
}

export function numberOf(state: ReaderState, value: PdfValue | undefined): number | undefined {
  const target = resolve(state, value);
  return typeof target === "number" && Number.isFinite(target) ? target : undefined;
}

export function integerOf(state: ReaderState, value: PdfValue | undefined): number | undefined {
  const number = numberOf(state, value);
  return Number.isInteger(number) ? number : undefined;
}

export function nameOf(state: ReaderState, value: PdfValue | undefined): string | undefined {
  const target = resolve(state, value);
  return isNameValue(target) ? target.name : undefined;
}

export function stringBytesOf(state: ReaderState, value: PdfValue | undefined): Uint8Array | undefined {
  const target = resolve(state, value);
  return isStringValue(target) ? target.bytes : undefined;
}

/** Decodes a stream that the reader itself needs. See `decodeFlateStream` for `onBreak`. */
export function decodeOwnStream(state: ReaderState, dict: PdfDict, onBreak?: () => void): Uint8Array | null {
  return decodeFlateStream(state, (value) => resolve(state, value), dict, state.ownDecoding, undefined, onBreak);
}

/**
 * Decodes a stream that a caller asks for. Each request fills the budget up again by what the stored length allows, so
 * that a reader can serve a drawing for as long as it is open, and only streams that swell beyond measure use it up.
 */
export function decodeRequestedStream(state: ReaderState, dict: PdfDict, limit?: number): Uint8Array | null {
  const budget = state.requestedDecoding;
  const stored = dict.stream ? dict.stream.end - dict.stream.start : 0;
  budget.left = Math.min(MAX_DECODED_TOTAL, budget.left + FREE_GROWTH * stored);
  return decodeFlateStream(state, (value) => resolve(state, value), dict, budget, limit);
}

/** The headers found by walking the whole file, which happens once and only when the cross-reference data fails. */
export function scannedHeaders(state: ReaderState): ScannedHeaders {
  state.scanned ??= scanHeaders(state.bytes);
  return state.scanned;
}

/** The object whose header stands at `offset`, as stored. */
export function parseAt(state: ReaderState, offset: number, lengthDepth = 0): IndirectObject | undefined {
  return parseIndirectObject(state.bytes, offset, state.work, (length) => lengthOf(state, length, lengthDepth));
}

/** The decoded object stream `num` with the places of its members; null when it can't be used. */
export function objectStream(state: ReaderState, num: number, lengthDepth = 0): ObjectStreamIndex | null {
  const known = state.streams.get(num);
  if (known !== undefined) return known;
  state.streams.set(num, null); // until it is read, it can't hold what is needed to read it
  const dict = objectStreamDict(state, num, lengthDepth);
  const index = dict ? indexMembers(state, dict) : null;
  state.streams.set(num, index);
  return index;
}

function load(state: ReaderState, num: number): PdfValue | undefined {
  const entry = state.xref.get(num);
  if (entry?.kind === "stream") return memberOf(state, entry, num);
  if (entry && entry.offset <= 0) return undefined;
  if (!entry && state.isChainWhole) return undefined;
  const listed = entry && parseAt(state, entry.offset);
  if (entry && (listed?.num !== num || listed.gen !== entry.gen)) state.disputed.set(num, `at ${entry.offset}`);
  const object = listed?.num === num ? listed : scannedObject(state, num);
  return object && decryptObject(state, object);
}

function scannedObject(state: ReaderState, num: number, lengthDepth = 0): IndirectObject | undefined {
  const header = scannedHeaders(state).last.get(num);
  return header && parseAt(state, header.offset, lengthDepth);
}

function decryptObject(state: ReaderState, { num, gen, value }: IndirectObject): PdfValue {
  const isPlain = !state.crypt || num === state.encryptNum || state.plain.has(num) || isCrossReferenceStream(value);
  return isPlain ? value : decryptValue(state.crypt!, value, num, gen);
}

function isCrossReferenceStream(value: PdfValue): boolean {
  const type = isDictValue(value) && value.stream ? value.entries.get("Type") : undefined;
  return isNameValue(type) && type.name === "XRef";
}

function lengthOf(state: ReaderState, length: PdfValue | undefined, depth: number): number | undefined {
  const value = isRefValue(length) && depth < MAX_LENGTH_DEPTH ? lengthObject(state, length.num, depth + 1) : length;
  return typeof value === "number" && Number.isInteger(value) && value >= 0 ? value : undefined;
}

/** Read past the cache, since the object that needs it may be read with half of the cross-reference data. */
function lengthObject(state: ReaderState, num: number, depth: number): PdfValue | undefined {
  const entry = state.xref.get(num);
  if (entry?.kind === "stream") return memberOf(state, entry, num, depth);
  const offset = entry ? entry.offset : state.scanned?.last.get(num)?.offset;
  const object = offset === undefined ? undefined : parseAt(state, offset, depth);
  return object?.num === num ? object.value : undefined;
}

function memberOf(
  state: ReaderState,
  entry: XrefEntry & { readonly kind: "stream" },
  num: number,
  lengthDepth = 0,
): PdfValue | undefined {
  const stream = isReadable(state) ? objectStream(state, entry.stream, lengthDepth) : null;
  const listed = stream?.members[entry.index];
  const isThere = listed?.num === num;
  if (!isThere && state.isChainWhole) state.disputed.set(num, `${entry.index} in ${entry.stream}`);
  const offset = isThere ? listed.offset : stream?.offsets.get(num);
  if (!stream || offset === undefined || stream.first + offset >= stream.data.length) return undefined;
  return new Parser(new Lexer(stream.data, stream.first + offset, stream.data.length, state.work)).value();
}

/** Reads what the object streams in use hold of former states, too: most programs do so whenever they need one of them. */
export function readFormerMembers(state: ReaderState): void {
  for (const stream of [...state.streams.values()]) {
    for (const { num, offset } of stream?.members ?? []) {
      const entry = state.xref.get(num);
      if (entry?.kind === "stream" && state.streams.get(entry.stream) === stream) continue;
      new Parser(new Lexer(stream!.data, stream!.first + offset, stream!.data.length, state.work)).value();
    }
  }
}

function objectStreamDict(state: ReaderState, num: number, lengthDepth: number): PdfDict | undefined {
  const entry = state.xref.get(num);
  if (entry?.kind !== "offset" || entry.offset <= 0) return undefined;
  const listed = parseAt(state, entry.offset, lengthDepth)?.value;
  const value = isObjectStream(listed) ? listed : scannedObject(state, num, lengthDepth)?.value;
  return isObjectStream(value) ? value : undefined;
}

export function isObjectStream(value: PdfValue | undefined): value is PdfDict {
  return isDictValue(value) && value.stream !== undefined && value.entries.has("First");
}

function indexMembers(state: ReaderState, dict: PdfDict): ObjectStreamIndex | null {
  // Where the number of its objects can't be read, their list tells it as well.
  const count = integerOf(state, dict.entries.get("N")) ?? MAX_OBJECTS_PER_STREAM;
  const first = integerOf(state, dict.entries.get("First")) ?? -1;
  // The renderer shows what stands before the break, too.
  const noteBreak = () => {
    state.work.lossy = true;
  };
  const data = count < 0 || first < 0 ? null : decodeOwnStream(state, dict, noteBreak);
  if (!data) return null;
  const offsets = new Map<number, number>();
  const members: { num: number; offset: number }[] = [];
  const lexer = new Lexer(data, 0, Math.min(first, data.length), state.work);
  for (let i = 0; i < Math.min(count, MAX_OBJECTS_PER_STREAM); i++) {
    const num = lexer.token();
    const offset = lexer.token();
    if (num?.kind !== "int" || offset?.kind !== "int") break;
    if (offset.n < (members.at(-1)?.offset ?? 0)) state.work.ambiguous = true;
    members.push({ num: num.n, offset: offset.n });
    if (num.n <= MAX_OBJECT_NUMBER && !offsets.has(num.n)) offsets.set(num.n, offset.n);
  }
  // Some readers find nothing in a stream whose list is out of order or shorter than it says.
  if (members.length < count) state.work.ambiguous = true;
  return { data, offsets, members, first };
}
