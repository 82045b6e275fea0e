import { type BlobLike, type ByteRange, type ByteRangeReader, clampRange } from "./ranges";

/** Reads a file by ranges. */
export function blobByteReader(file: BlobLike): ByteRangeReader {
  return { length: file.size, read: (start, end) => readByteRange(file, start, end) };
}

export function isBlobLike(value: unknown): value is BlobLike {
  if (typeof value !== "object" || value === null || value instanceof Uint8Array) return false;
  return "size" in value && typeof value.size === "number" && "slice" in value && typeof value.slice === "function";
}

/** The most that is read at once: the page stands still while it takes in what has come. */
const PIECE_BYTES = 2_097_152;

/** Lets what a reader reads be read the way a file is. Reading fails when the file has become shorter. */
export function readerAsBlob(reader: ByteRangeReader): BlobLike {
  return {
    size: reader.length,
    slice(start, end) {
      const range = clampRange(start, end, reader.length) ?? { start: 0, end: 0 };
      return { size: range.end - range.start, arrayBuffer: () => readPieces(reader, range) };
    },
  };
}

async function readPieces(reader: ByteRangeReader, { start, end }: ByteRange): Promise<ArrayBuffer> {
  const bytes = new Uint8Array(end - start);
  for (let from = start; from < end; from += PIECE_BYTES) {
    const to = Math.min(from + PIECE_BYTES, end);
    const piece = await reader.read(from, to);
    if (piece.length !== to - from) throw new Error("the file has become shorter");
    bytes.set(piece, from - start);
  }
  return bytes.buffer;
}

/** What is read as a file, for the browser, which keeps it outside the page's memory. */
export async function asBlob(source: BlobLike, start = 0, end = source.size): Promise<Blob> {
  if (source instanceof Blob) return source.slice(start, end);
  const parts: Blob[] = [];
  for (let from = start; from < end; from += PIECE_BYTES) {
    const piece = await readByteRange(source, from, Math.min(from + PIECE_BYTES, end));
    parts.push(new Blob([piece as Uint8Array<ArrayBuffer>]));
  }
  return new Blob(parts);
}

/** Lets bytes in memory be read the way a file is. */
export function bytesAsBlob(bytes: Uint8Array): BlobLike {
  return {
    size: bytes.length,
    slice(start, end) {
      const part = bytes.subarray(start, end);
      return { size: part.length, arrayBuffer: async () => new Uint8Array(part).buffer };
    },
  };
}

export interface CountingSource {
  readonly src: BlobLike;
  /** The bytes read through `src` so far. */
  readonly read: number;
}

export function countingSource(source: BlobLike): CountingSource {
  const count = { read: 0 };
  const src: BlobLike = {
    size: source.size,
    slice(start, end) {
      const slice = source.slice(start, end);
      const arrayBuffer = async () => {
        const buffer = await slice.arrayBuffer();
        count.read += buffer.byteLength;
        return buffer;
      };
      return { size: slice.size, arrayBuffer };
    },
  };
  return Object.assign(count, { src });
}

/** The bytes from `from` up to `to`, excluded, as far as the source has them. */
export async function readByteRange(source: BlobLike, from: number, to: number): Promise<Uint8Array> {
  const range = clampRange(from, to, source.size);
  if (!range) return new Uint8Array();
  const { start, end } = range;
  const isBig = end - start > PIECE_BYTES;
  return new Uint8Array(
    await (isBig ? readPieces(blobByteReader(source), range) : source.slice(start, end).arrayBuffer()),
  );
}
