export interface ChunkedReadOptions {
  readonly windowBytes?: number;
  readonly signal?: AbortSignal;
  readonly onProgress?: (done: number, total: number) => void;
}

const LEAST_WINDOW = 65_536;
const USUAL_WINDOW = 16_777_216;

/** Reads a file piece by piece, so that a big one can be given up. */
export async function readFileChunked(
  file: Blob,
  { windowBytes = USUAL_WINDOW, signal, onProgress }: ChunkedReadOptions = {},
): Promise<{ readonly bytes: Uint8Array; readonly reads: number; readonly largestRead: number }> {
  const size = Math.max(LEAST_WINDOW, windowBytes);
  const bytes = new Uint8Array(file.size);
  let [reads, largestRead] = [0, 0];
  for (let start = 0; start < bytes.length; start += size) {
    if (signal?.aborted) throw new Error("Reading was cancelled. Nothing was changed.");
    const piece = new Uint8Array(await file.slice(start, start + size).arrayBuffer());
    bytes.set(piece, start);
    reads++;
    largestRead = Math.max(largestRead, piece.length);
    onProgress?.(start + piece.length, bytes.length);
  }
  return { bytes, reads, largestRead };
}
