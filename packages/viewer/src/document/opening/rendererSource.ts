/*
 * Turns a drawing's source into what the renderer needs to load it, and into what the document
 * later gets of the same file. `rendererSource` picks one of three ways: a web address that the
 * renderer fetches itself, bytes in memory given as a copy or by ranges, or a file read by ranges.
 * The caller passes `options` to the renderer, and asks `documentOptions` and `size` with the
 * length learned from it, which only the web way uses. `abort` stops the local range source, where
 * there is one.
 */
import { BlobRangeSource } from "@quorvel/pdf/files/byte-ranges/blobRangeSource";
import { blobByteReader, isBlobLike } from "@quorvel/pdf/files/byte-ranges/blobs";
import { HttpRangeReader } from "@quorvel/pdf/files/byte-ranges/httpRangeReader";
import { MemoryRangeSource } from "@quorvel/pdf/files/byte-ranges/memoryRangeSource";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import {
  blobRangeTransport,
  memoryRangeTransport,
  RANGE_CHUNK_BYTES,
} from "@quorvel/pdf/files/byte-ranges/rangeTransports";
import { AbortError } from "../abortError";
import type { RendererLibrary, RendererOptions } from "../renderer/rendererLibrary";
import type { DocumentOptions, DrawingSource, OpenDrawingOptions } from "./openingOptions";

const LOCAL_RANGE_MIN_BYTES = 4_194_304;

/** One way of giving a file to the renderer. */
export interface RendererSource {
  readonly options: RendererOptions;
  /** The file, when the renderer gets it in one piece. */
  readonly bytes?: Uint8Array;
  /** Stops reading. */
  abort(): void;
  /** What the document gets of the file; `webLength` is what the renderer learned of a web file's length. */
  documentOptions(webLength: number | undefined): DocumentOptions;
  size(webLength: number | undefined): number | undefined;
}

/**
 * Whatever is neither a file nor bytes is turned into text and taken for an address, so both
 * checks must come before that.
 */
export async function rendererSource(
  library: RendererLibrary,
  source: DrawingSource,
  options: OpenDrawingOptions,
): Promise<RendererSource> {
  if (isBlobLike(source)) return blobSource(library, source, options);
  if (source instanceof Uint8Array) return memorySource(library, source, options);
  return webSource(String(source), options);
}

function webSource(url: string, options: OpenDrawingOptions): RendererSource {
  const { disableRange = false, rangeChunkSize = RANGE_CHUNK_BYTES, httpHeaders, withCredentials = false } = options;
  const ranged = (length: number | undefined) => {
    // Without a known length, or with 0, no range can be asked for, and the document gets no
    // reader of its own.
    if (!length || disableRange) return undefined;
    const credentials = withCredentials ? "include" : "same-origin";
    return new HttpRangeReader(url, length, { headers: { ...httpHeaders }, credentials });
  };
  // With ranges, streaming and fetching ahead are off, so that only the chunks asked for are
  // loaded. `disableRange` turns both on again.
  return {
    options: {
      url,
      rangeChunkSize,
      disableRange,
      disableStream: !disableRange,
      disableAutoFetch: !disableRange,
      httpHeaders,
      withCredentials,
    },
    abort() {},
    documentOptions: (webLength) => ({ fileLength: webLength, ranged: ranged(webLength) }),
    size: (webLength) => webLength,
  };
}

function memorySource(library: RendererLibrary, bytes: Uint8Array, options: OpenDrawingOptions): RendererSource {
  const { localRangeMinBytes = LOCAL_RANGE_MIN_BYTES, onLocalRanges } = options;
  const described = { documentOptions: () => ({ bytes }), size: () => bytes.length };
  // By default 4,194,303 bytes go in one piece, and 4,194,304 go by ranges if the library has a
  // transport for them.
  if (bytes.length < localRangeMinBytes || !library.PDFDataRangeTransport) {
    // The renderer gets a copy, since the document goes on using `bytes` and the renderer may take
    // over the buffer it is given.
    return { ...described, bytes, options: { data: bytes.slice() }, abort() {} };
  }
  const source = new MemoryRangeSource(bytes);
  onLocalRanges?.(source);
  return {
    ...described,
    options: rangeOptions(memoryRangeTransport(library.PDFDataRangeTransport, source)),
    abort: () => source.abort(),
  };
}

async function blobSource(
  library: RendererLibrary,
  blob: BlobLike,
  { signal, onBlobRanges, staysRanged }: OpenDrawingOptions,
): Promise<RendererSource> {
  if (!library.PDFDataRangeTransport) throw new Error("This renderer cannot read a file by range");
  const source = new BlobRangeSource(blob);
  const abort = () => source.abort();
  // The signal is heeded here only while the first reads run; later the caller has to call
  // `abort`.
  signal?.addEventListener("abort", abort, { once: true });
  onBlobRanges?.(source);
  const [firstChunk] = await Promise.all([source.read(0, RANGE_CHUNK_BYTES), source.primeTail(RANGE_CHUNK_BYTES)]);
  signal?.removeEventListener("abort", abort);
  // Asked before the check for a missing chunk, so that a stopped reading isn't reported as an
  // unreadable file.
  if (source.aborted) throw new AbortError();
  // The renderer would wait for ever for a file that was moved or taken away.
  if (!firstChunk && blob.size > 0) throw new Error("The file could not be read");
  return {
    options: rangeOptions(blobRangeTransport(library.PDFDataRangeTransport, source, firstChunk)),
    abort,
    // Without `staysRanged` the document gets the blob alone, and no reader for its pieces.
    documentOptions: () => ({ blob, ...(staysRanged && { ranged: blobByteReader(blob), staysRanged }) }),
    size: () => blob.size,
  };
}

function rangeOptions(range: RendererOptions["range"]): RendererOptions {
  return { range, rangeChunkSize: RANGE_CHUNK_BYTES, disableStream: true, disableAutoFetch: true };
}
