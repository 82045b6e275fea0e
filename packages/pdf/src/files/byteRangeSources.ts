export { withAppendedBytes } from "./byte-ranges/appendedBytes";
export { BlobRangeSource, RANGE_WINDOW_BYTES } from "./byte-ranges/blobRangeSource";
export {
  blobByteReader,
  bytesAsBlob,
  type CountingSource,
  countingSource,
  isBlobLike,
  readByteRange,
  readerAsBlob,
} from "./byte-ranges/blobs";
export { type HttpRangeOptions, HttpRangeReader } from "./byte-ranges/httpRangeReader";
export { MemoryRangeSource } from "./byte-ranges/memoryRangeSource";
export { type BlobLike, type BlobSlice, type ByteRangeReader, releaseBuffer } from "./byte-ranges/ranges";
export {
  blobRangeTransport,
  memoryRangeTransport,
  RANGE_CHUNK_BYTES,
  type RangeTransport,
  type RangeTransportClass,
} from "./byte-ranges/rangeTransports";
export { tailStartxref } from "./byte-ranges/startxref";
