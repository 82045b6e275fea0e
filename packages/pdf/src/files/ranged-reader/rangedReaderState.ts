import type { PdfDict } from "../../objects/syntax/pdfValue";
import type { StandardDecryptor } from "../../security/standard-handler/standardDecryptor";
import type { ByteRangeReader } from "../byte-ranges/ranges";
import type { ObjectSpan } from "../page-extract/minimalPdf";
import type { RangedReaderLimits } from "./rangedReaderLimits";

/** Where an object stands: in the file, or in an object stream. Null marks a free number. */
export type RangedEntry = { readonly offset: number; readonly gen: number } | { readonly stream: number } | null;

/** What small files need so that objects of an encrypted file can be read in them. */
export interface SmallFileSecurity {
  /** The Encrypt dictionary, when it is an object of its own. */
  readonly objects: ReadonlyMap<number, ObjectSpan>;
  /** The trailer entries that name it and the file's ID. */
  readonly trailer: string;
  readonly handler: StandardDecryptor;
}

/** What a ranged reader knows of its file. It only ever grows. */
export interface RangedReaderState {
  readonly source: ByteRangeReader;
  readonly limits: RangedReaderLimits;
  readonly entries: Map<number, RangedEntry>;
  /** Where objects and cross-reference sections start, sorted, and the file's length: an object ends at the next. */
  starts: Float64Array;
  /** False when a limit or damage kept cross-reference sections from being read. */
  isIndexWhole: boolean;
  /** The newest one. */
  trailer: PdfDict | null;
  reads: number;
  fetchedBytes: number;
  /** The decoded data of object streams so far. */
  decodedBytes: number;
  /** Null marks an object that can't be read. One that a limit kept from being read isn't in here. */
  readonly spans: Map<number, ObjectSpan | null>;
  /** The members of object streams that were decoded. */
  readonly members: Map<number, ReadonlyMap<number, Uint8Array> | null>;
  security: SmallFileSecurity | null;
}

export function newRangedState(source: ByteRangeReader, limits: RangedReaderLimits): RangedReaderState {
  return {
    source,
    limits,
    entries: new Map(),
    starts: new Float64Array(),
    isIndexWhole: false,
    trailer: null,
    reads: 0,
    fetchedBytes: 0,
    decodedBytes: 0,
    spans: new Map(),
    members: new Map(),
    security: null,
  };
}

/**
 * Every read of the file goes through here. Null when the range is empty, the reader's budget is spent, or the source
 * gives less than was asked for: a part would pass for a whole object.
 */
export async function readRange(state: RangedReaderState, start: number, end: number): Promise<Uint8Array | null> {
  const { source, limits } = state;
  const from = Math.max(0, Math.floor(start));
  const to = Math.min(Math.floor(end), source.length);
  const budget = limits.maxBytes + limits.maxXrefBytes + limits.tailBytes;
  if (!(from < to) || state.reads >= limits.maxReads || state.fetchedBytes + to - from > budget) return null;
  state.reads += 1;
  const bytes = (await source.read(from, to)).subarray(0, to - from);
  state.fetchedBytes += bytes.length;
  return bytes.length === to - from ? bytes : null;
}
