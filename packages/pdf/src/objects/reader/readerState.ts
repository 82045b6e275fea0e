import type { StandardDecryptor } from "../../security/standard-handler/standardDecryptor";
import type { DecodeBudget } from "../stream-decoding/decode";
import type { PdfDict, PdfValue, WorkBudget } from "../syntax/pdfValue";
import type { ScannedHeaders } from "./scanHeaders";

export type XrefEntry =
  /** `offset` is where the object's header stands; 0 and less mark a free number. */
  | { readonly kind: "offset"; readonly offset: number; readonly gen: number }
  /** `index` is the place in the object stream. Where another object stands there, the lookup goes by number. */
  | { readonly kind: "stream"; readonly stream: number; readonly index: number };

/** The decoded data of an object stream and where its members stand in it. */
export interface ObjectStreamIndex {
  readonly data: Uint8Array;
  /** By object number, counted from `first`. */
  readonly offsets: ReadonlyMap<number, number>;
  /** As `offsets`, in the order of the stream's own list, which may hold a number twice. */
  readonly members: readonly { readonly num: number; readonly offset: number }[];
  readonly first: number;
}

/** What the reader of one file knows. The functions beside this file read and fill it. */
export interface ReaderState {
  /** The whole file, which must stay unchanged while it is read. */
  readonly bytes: Uint8Array;
  readonly work: WorkBudget;
  /** Numbers of objects whose strings are plain already. */
  readonly plain: ReadonlySet<number>;
  xref: Map<number, XrefEntry>;
  /** The cross-reference sections were read to the oldest: a number without an entry is no object. */
  isChainWhole: boolean;
  /** Every value read, missing ones included. */
  readonly cache: Map<number, PdfValue | undefined>;
  /** Null marks an object stream that can't be used. */
  readonly streams: Map<number, ObjectStreamIndex | null>;
  scanned: ScannedHeaders | null;
  /** See `PdfObjects.disputed`. */
  readonly disputed: Map<number, string>;
  trailer: PdfDict | null;
  encrypted: boolean;
  /** Null while the file isn't decrypted. */
  crypt: StandardDecryptor | null;
  /** The Encrypt dictionary and the trailer's ID as stored: their strings are never encrypted. */
  encryptDict: PdfDict | null;
  id: PdfValue[] | null;
  /** The Encrypt dictionary's own object number, when it has one. */
  encryptNum: number | null;
  encryptMetadata: boolean;
  /** For what the reader itself needs and keeps: cross-reference data and object streams. */
  readonly ownDecoding: DecodeBudget;
  /** For the streams that callers ask for. */
  readonly requestedDecoding: DecodeBudget;
}

/** What reading may cost: this many bytes for each byte of the file, and an allowance for small files. */
const WORK_PER_BYTE = 8;
const WORK_EXTRA_BYTES = 32 * 1024 * 1024;

/** The most that a budget for decoding holds. */
export const MAX_DECODED_TOTAL = 256 * 1024 * 1024;

export function newReaderState(bytes: Uint8Array, plain: ReadonlySet<number> = new Set()): ReaderState {
  return {
    bytes,
    work: { left: WORK_PER_BYTE * bytes.length + WORK_EXTRA_BYTES, lossy: false },
    plain,
    xref: new Map(),
    isChainWhole: false,
    cache: new Map(),
    streams: new Map(),
    scanned: null,
    disputed: new Map(),
    trailer: null,
    encrypted: false,
    crypt: null,
    encryptDict: null,
    id: null,
    encryptNum: null,
    encryptMetadata: true,
    ownDecoding: { left: MAX_DECODED_TOTAL },
    requestedDecoding: { left: MAX_DECODED_TOTAL },
  };
}

/** Forgets what was read with less knowledge of the file than there is now. */
export function emptyCaches(state: ReaderState): void {
  state.cache.clear();
  state.streams.clear();
}

/** False for a file that stays locked: its object streams and strings can't be read. */
export function isReadable(state: ReaderState): boolean {
  return !state.encrypted || state.crypt !== null;
}
