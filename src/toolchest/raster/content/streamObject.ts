import { inflate } from "@quorvel/pdf/objects/stream-decoding/inflate";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { entryList, entryName, entryNumber, type MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import type { MarkupDictValue } from "../../btx/dictionary/markupDictValue";
import { parseMarkupDictionary } from "../../btx/dictionary/syntax";

const MAX_HEAD = 8192;
const MAX_PLAIN_OBJECT = 65_536;
/** How far from the end the word that ends a stream may begin. */
const TAIL = 64;

/** A PDF object as a resource of a tool holds it. */
export interface StoredStream {
  readonly dictionary: MarkupDictionary;
  /** Still filtered; null for an object without a stream. */
  readonly data: Uint8Array | null;
}

/** Null for bytes that don't begin with a dictionary. */
export function readStoredStream(bytes: Uint8Array): StoredStream | null {
  const head = latin1Text(bytes.subarray(0, MAX_HEAD));
  const mark = /stream(?:\r\n|\n|\r)/.exec(head);
  try {
    if (!mark)
      return { dictionary: parseMarkupDictionary(latin1Text(bytes.subarray(0, MAX_PLAIN_OBJECT))), data: null };
    const dictionary = parseMarkupDictionary(head.slice(0, mark.index));
    return { dictionary, data: streamData(bytes.subarray(mark.index + mark[0].length), dictionary) };
  } catch {
    return null; // what names it draws nothing
  }
}

/** What an object without a stream holds, be it a dictionary or not. */
export function readStoredValue(bytes: Uint8Array): MarkupDictValue | undefined {
  const text = latin1Text(bytes.subarray(0, MAX_PLAIN_OBJECT));
  try {
    return parseMarkupDictionary(`<</Value ${text}\n>>`).get("Value");
  } catch {
    return undefined;
  }
}

/** Without the line end before the word that ends the stream, unless the stream's length counts it in. */
function streamData(rest: Uint8Array, dictionary: MarkupDictionary): Uint8Array {
  const tailStart = Math.max(0, rest.length - TAIL);
  const word = latin1Text(rest.subarray(tailStart)).lastIndexOf("endstream");
  const end = word < 0 ? rest.length : tailStart + word;
  let trimmed = end;
  while (trimmed > 0 && (rest[trimmed - 1] === 10 || rest[trimmed - 1] === 13)) trimmed--;
  const stated = entryNumber(dictionary.get("Length")) ?? trimmed;
  return rest.subarray(0, stated > trimmed && stated <= end ? stated : trimmed);
}

/** The names of a stream's filters in their order; null for more than one can have. */
export function filterNames(dictionary: MarkupDictionary): readonly string[] | null {
  const filter = dictionary.get("Filter");
  if (filter === undefined || filter === null) return [];
  const names = (entryList(filter) ?? [filter]).map(entryName);
  return names.length <= 4 && names.every((name) => name !== null) ? names : null;
}

/** The content of a stream that is stored plain or inflated; null for any other, and for more than `limit` bytes. */
export function streamContent({ dictionary, data }: StoredStream, limit: number): Uint8Array | null {
  const filters = filterNames(dictionary);
  if (!data || !filters || filters.length > 1) return null;
  if (filters.length === 0) return data.length <= limit ? data : null;
  if (filters[0] !== "FlateDecode" && filters[0] !== "Fl") return null;
  try {
    return inflate(data, limit);
  } catch {
    return null; // damaged or too large
  }
}

/** Where dictionaries name a resource, this stands before its id. */
const REFERENCE = "BBObjPtr_";

/** The id of the resource that a value names. */
export function resourceIdOf(value: MarkupDictValue | undefined): string | null {
  const name = entryName(value);
  return name?.startsWith(REFERENCE) ? name.slice(REFERENCE.length) : name;
}
