import { type IndirectObject, parseIndirectObject } from "../../objects/reader/indirectObject";
import { PdfObjects } from "../../objects/reader/pdfObjects";
import { lastIndexOf } from "../../objects/syntax/byteSearch";
import { isDictValue, isRefValue, type PdfDict, type PdfValue, type StreamSpan } from "../../objects/syntax/pdfValue";
import { latin1Text } from "../../objects/syntax/text";
import { blobByteReader, readByteRange } from "../byte-ranges/blobs";
import type { BlobLike, BlobSlice } from "../byte-ranges/ranges";
import { type ObjectSpan, parseLoneValue } from "../page-extract/minimalPdf";
import { RangedPdfReader } from "../ranged-reader/rangedPdfReader";
import type { RangedReaderLimits } from "../ranged-reader/rangedReaderLimits";
import type { ObjectLocation } from "../ranged-reader/spans";
import { PAGE_COPY_LIMITS } from "./pageCopyLimits";

const MAX_REF_CHAIN = 16;
/** Where "endstream" is looked for behind a stream's data, and before its object's end when it isn't there. */
const STREAM_END_BYTES = 32;
const OBJECT_END_BYTES = 1024;
/** Holds an object that is a number. */
const LENGTH_OBJECT_BYTES = 64;

/** A stretch of a file that needn't be read to be written again. */
export type BytePart = Uint8Array | BlobSlice;

/** A stream's data as stored: encoded, and encrypted when its file is. */
export interface StreamParts {
  readonly parts: readonly BytePart[];
  readonly length: number;
}

export interface SourceObject {
  readonly value: PdfValue;
  readonly stream?: StreamParts;
}

/** What pages are copied from. An object that isn't there gives undefined. */
export interface PageCopySource {
  get(num: number): Promise<SourceObject | undefined>;
}

/** What reading objects has cost. */
export interface ReadStats {
  reads: number;
  /** In bytes, like `largest`. */
  total: number;
  largest: number;
}

export interface RangedSource {
  readonly source: PageCopySource;
  readonly rf: RangedPdfReader;
  readonly stats: ReadStats;
}

/** Reads the objects of a file by range. Null when the file is encrypted or can't be read that way. */
export async function openRangedSource(
  file: BlobLike,
  limits?: Partial<RangedReaderLimits>,
): Promise<RangedSource | null> {
  const stats: ReadStats = { reads: 0, total: 0, largest: 0 };
  const rf = await RangedPdfReader.open(blobByteReader(file), limits);
  return rf && !rf.encrypted ? { source: new FileObjects(file, rf, stats), rf, stats } : null;
}

export interface MemorySource {
  readonly source: PageCopySource;
  readonly pdf: PdfObjects;
}

/** Null for bytes that can't be read and for an encrypted file, also when it could be decrypted. */
export function openMemorySource(bytes: Uint8Array): MemorySource | null {
  const pdf = PdfObjects.open(bytes);
  if (!pdf.trailer || pdf.encrypted) return null;
  const get = async (num: number): Promise<SourceObject | undefined> => {
    const value = pdf.get(num);
    if (value === undefined) return undefined;
    if (!isDictValue(value) || !value.stream) return { value };
    const data = bytes.subarray(value.stream.start, value.stream.end);
    return { value, stream: { parts: [data], length: data.length } };
  };
  return { source: { get }, pdf };
}

/** Follows references; undefined where they end nowhere. */
export async function resolveValue(source: PageCopySource, value: PdfValue | undefined): Promise<PdfValue | undefined> {
  let target = value;
  for (let step = 0; step < MAX_REF_CHAIN && isRefValue(target); step++) {
    target = (await source.get(target.num))?.value;
  }
  return isRefValue(target) ? undefined : target;
}

type FilePlace = Extract<ObjectLocation, { readonly kind: "file" }>;

/** Streams are handed on as slices of the file, unread. */
class FileObjects implements PageCopySource {
  /** What was read last: most often all of an object, its end included. */
  #last: { readonly start: number; readonly bytes: Uint8Array } = { start: 0, bytes: new Uint8Array() };

  constructor(
    private readonly file: BlobLike,
    private readonly reader: RangedPdfReader,
    private readonly stats: ReadStats,
  ) {}

  /** Fails for an object that is there but can't be read: a page copied without it would pass for whole. */
  async get(num: number): Promise<SourceObject | undefined> {
    const place = this.reader.locate(num);
    const object = place?.kind === "file" ? await this.#getOwn(num, place) : place && (await this.#getMember(num));
    if (place && !object) throw new Error(`object ${num} can't be read`);
    return object ?? undefined;
  }

  async #getOwn(num: number, place: FilePlace): Promise<SourceObject | undefined> {
    const { offset, end } = place;
    const head = await this.#read(offset, Math.min(end, offset + PAGE_COPY_LIMITS.headBytes));
    let object = parseObject(head);
    if (object?.num !== num) return undefined;
    if (offset + head.length < end && !isStream(object.value)) {
      const span = await this.#readSpan(num);
      object = span ? parseObject(span.bytes) : undefined;
    }
    if (!object) return undefined;
    if (!isStream(object.value)) return { value: object.value };
    const start = offset + object.value.stream.start;
    const dataEnd = await this.#dataEnd(start, end, object.value.entries.get("Length"));
    if (dataEnd === undefined) return undefined;
    return {
      value: { ...object.value, stream: { ...object.value.stream, start, end: dataEnd } },
      stream: { parts: [this.file.slice(start, dataEnd)], length: dataEnd - start },
    };
  }

  async #getMember(num: number): Promise<SourceObject | undefined> {
    const span = await this.#readSpan(num);
    const value = span ? parseLoneValue(span.bytes) : undefined;
    return value === undefined ? undefined : { value };
  }

  /** A wrong Length would cut the data, so it is believed only where the stream does end there. */
  async #dataEnd(start: number, end: number, length: PdfValue | undefined): Promise<number | undefined> {
    const size = isRefValue(length) ? await this.#lengthObject(length.num) : length;
    if (typeof size === "number" && Number.isSafeInteger(size) && size >= 0 && start + size <= end) {
      const behind = await this.#read(start + size, Math.min(end, start + size + STREAM_END_BYTES));
      if (/^\s*(endstream|endobj)/.test(latin1Text(behind))) return start + size;
    }
    const from = Math.max(start, end - OBJECT_END_BYTES);
    const tail = await this.#read(from, end);
    const keyword = lastIndexOf(tail, "endstream", tail.length);
    return keyword < 0 ? undefined : from + keyword;
  }

  /** Not read by `get`, which would look for the end of a stream whose Length leads back to itself for ever. */
  async #lengthObject(num: number): Promise<PdfValue | undefined> {
    const place = this.reader.locate(num);
    if (place?.kind !== "file") return place ? (await this.#getMember(num))?.value : undefined;
    return parseObject(await this.#read(place.offset, Math.min(place.end, place.offset + LENGTH_OBJECT_BYTES)))?.value;
  }

  async #readSpan(num: number): Promise<ObjectSpan | null> {
    const fetchedBefore = this.reader.fetchedBytes;
    const span = await this.reader.span(num, Number.POSITIVE_INFINITY);
    this.#count(this.reader.fetchedBytes - fetchedBefore);
    return span;
  }

  async #read(start: number, end: number): Promise<Uint8Array> {
    const last = this.#last;
    if (start < last.start || end > last.start + last.bytes.length) {
      const bytes = await readByteRange(this.file, start, end);
      this.#last = { start, bytes };
      this.#count(bytes.length);
      return bytes;
    }
    return last.bytes.subarray(start - last.start, end - last.start);
  }

  #count(size: number): void {
    if (size === 0) return;
    this.stats.reads += 1;
    this.stats.total += size;
    this.stats.largest = Math.max(this.stats.largest, size);
  }
}

function isStream(value: PdfValue): value is PdfDict & { readonly stream: StreamSpan } {
  return isDictValue(value) && value.stream !== undefined;
}

/** Reads no Length: where a stream ends is found in the file. */
function parseObject(bytes: Uint8Array): IndirectObject | undefined {
  return parseIndirectObject(bytes, 0, { left: Number.POSITIVE_INFINITY, lossy: false }, () => undefined);
}
