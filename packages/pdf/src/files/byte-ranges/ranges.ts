/** What a file is read through when it is never held whole. */
export interface ByteRangeReader {
  readonly length: number;
  /** The bytes from `start` up to `end`, excluded. It may give more, which the caller cuts, and it may fail. */
  read(start: number, end: number): Promise<Uint8Array>;
}

/** A file, or anything read the way a file is. */
export interface BlobLike {
  readonly size: number;
  slice(start: number, end: number): BlobSlice;
}

export interface BlobSlice {
  readonly size: number;
  arrayBuffer(): Promise<ArrayBuffer>;
}

export interface ByteRange {
  readonly start: number;
  readonly end: number;
}

/** A range within a source, or null when it is empty or has no bounds. */
export function clampRange(start: number, end: number, length: number): ByteRange | null {
  if (!Number.isFinite(start) || !Number.isFinite(end)) return null;
  const from = Math.min(Math.max(Math.floor(start), 0), length);
  const to = Math.min(Math.ceil(end), length);
  return from < to ? { start: from, end: to } : null;
}

/** Gives a buffer's memory back at once, where the platform can, instead of when it is next collected. */
export function releaseBuffer(buffer: ArrayBuffer & { transfer?(length: number): ArrayBuffer }): void {
  if (buffer.byteLength === 0) return;
  try {
    buffer.transfer?.(0);
  } catch {
    // A buffer that can't be moved is collected later.
  }
}
