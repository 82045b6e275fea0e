import type { StandardDecryptor } from "../../security/standard-handler/standardDecryptor";
import { isDictValue, isNameValue, type PdfDict, type PdfValue } from "../syntax/pdfValue";
import { InflateError, inflate, inflateBroken, MAX_DECODED_BYTES } from "./inflate";
import { undoPredictor } from "./predictor";

const MAX_FILTERS = 32;
const MAX_PARAMETER = 1_048_575;

/** What decoding needs of the reader whose file holds the stream. */
export interface StreamSource {
  readonly bytes: Uint8Array;
  /** Null when the file isn't encrypted. */
  readonly crypt: StandardDecryptor | null;
  readonly encryptNum: number | null;
  readonly encryptMetadata: boolean;
}

/** The bytes that may still be decrypted and inflated. What was decoded of a stream that then fails is spent too. */
export interface DecodeBudget {
  left: number;
}

type Resolve = (value: PdfValue | undefined) => PdfValue | undefined;

/**
 * The data of a stream that has no filter or one FlateDecode; null for any other, a broken or a too large one.
 * Data that is stored plain is a view of the file's bytes. With `onBreak`, which is then called, a broken stream gives what
 * stands before the break.
 */
export function decodeFlateStream(
  source: StreamSource,
  resolve: Resolve,
  dict: PdfDict,
  budget: DecodeBudget,
  limit = MAX_DECODED_BYTES,
  onBreak?: () => void,
): Uint8Array | null {
  const filters = filtersOf(resolve, dict);
  if (!dict.stream || !filters) return null;
  const { start, end } = dict.stream;
  const isPlain = isStoredPlain(source, resolve, dict);
  if (!isPlain && end - start > Math.min(MAX_DECODED_BYTES, budget.left)) return null;
  const data = isPlain ? source.bytes.subarray(start, end) : decrypted(source, dict, filters);
  if (!data) return null;
  if (!isPlain) budget.left -= data.length;

  if (filters.length === 0) return data.length <= limit ? data : null;
  if (filters.length > 1 || !isFlate(filters[0])) return null;
  const inflated = inflateWithin(budget, data, limit, onBreak);
  return inflated && withoutPredictor(resolve, dict, inflated);
}

/** A stream's bytes as stored, still filtered, but decrypted; null where they can't be. */
export function storedBytes(source: StreamSource, resolve: Resolve, dict: PdfDict): Uint8Array | null {
  if (!dict.stream) return null;
  if (isStoredPlain(source, resolve, dict)) return source.bytes.subarray(dict.stream.start, dict.stream.end);
  const filters = filtersOf(resolve, dict);
  return filters && decrypted(source, dict, filters);
}

/** The filters in the order in which they were named; null for more than a sound file has. */
function filtersOf(resolve: Resolve, dict: PdfDict): (PdfValue | undefined)[] | null {
  const filter = resolve(dict.entries.get("Filter"));
  if (filter === undefined || filter === null) return [];
  if (!Array.isArray(filter)) return [filter];
  return filter.length > MAX_FILTERS ? null : filter.map(resolve);
}

/** Cross-reference streams are never encrypted, and metadata streams aren't when the file says so. */
function isStoredPlain(source: StreamSource, resolve: Resolve, dict: PdfDict): boolean {
  if (!source.crypt) return true;
  const type = nameOf(resolve(dict.entries.get("Type")));
  return type === "XRef" || (type === "Metadata" && !source.encryptMetadata) || keepsItselfPlain(resolve, dict);
}

/** Whether a stream's own crypt filter leaves it as it is, as that of the metadata does in many protected files. */
function keepsItselfPlain(resolve: Resolve, dict: PdfDict): boolean {
  const at = filtersOf(resolve, dict)?.findIndex((filter) => nameOf(filter) === "Crypt") ?? -1;
  if (at < 0) return false;
  const parameters = parametersOf(resolve, dict, at);
  return (nameOf(resolve(parameters?.entries.get("Name"))) ?? "Identity") === "Identity";
}

/** What the dictionary tells of how one of its filters works. */
function parametersOf(resolve: Resolve, { entries }: PdfDict, filter: number): PdfDict | null {
  const stored = resolve(entries.get("DecodeParms")) ?? resolve(entries.get("DP"));
  const parameters = Array.isArray(stored) ? resolve(stored[filter]) : stored;
  return isDictValue(parameters) ? parameters : null;
}

function decrypted(
  { bytes, crypt, encryptNum }: StreamSource,
  { stream }: PdfDict,
  filters: readonly (PdfValue | undefined)[],
): Uint8Array | null {
  if (!crypt || !stream || stream.num === encryptNum) return null;
  if (filters.some((filter) => nameOf(filter) === "Crypt")) return null; // another crypt filter than the file's: not supported
  return crypt.decryptStream(stream.num, stream.gen, bytes.subarray(stream.start, stream.end));
}

function inflateWithin(budget: DecodeBudget, data: Uint8Array, limit: number, onBreak?: () => void): Uint8Array | null {
  const most = Math.min(MAX_DECODED_BYTES, limit, budget.left);
  if (most <= 0) return null;
  try {
    const inflated = inflate(data, most);
    budget.left -= inflated.length;
    return inflated;
  } catch (error) {
    if (!(error instanceof InflateError)) return null;
    budget.left -= error.decodedBytes;
    return onBreak && !error.isTooLarge ? readableStart(budget, data, most, onBreak) : null;
  }
}

function readableStart(budget: DecodeBudget, data: Uint8Array, most: number, onBreak: () => void): Uint8Array | null {
  try {
    const start = inflateBroken(data, Math.min(most, budget.left));
    budget.left -= start.length;
    onBreak();
    return start.length > 0 ? start : null;
  } catch {
    return null;
  }
}

function withoutPredictor(resolve: Resolve, dict: PdfDict, data: Uint8Array): Uint8Array {
  const parameters = parametersOf(resolve, dict, 0);
  if (!parameters) return data;
  const read = (key: string, fallback: number) => {
    const value = resolve(parameters.entries.get(key));
    const isUsable = typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= MAX_PARAMETER;
    return isUsable ? value : fallback;
  };
  return undoPredictor(data, read("Predictor", 1), read("Colors", 1), read("BitsPerComponent", 8), read("Columns", 1));
}

function isFlate(filter: PdfValue | undefined): boolean {
  const name = nameOf(filter);
  return name === "FlateDecode" || name === "Fl";
}

function nameOf(value: PdfValue | undefined): string | undefined {
  return isNameValue(value) ? value.name : undefined;
}
