const WINDOW_BYTES = 16_777_216;

/** Reads a file piece by piece, so that a big one can be given up. */
export async function readFileChunked(file: Blob, signal?: AbortSignal): Promise<Uint8Array> {
  const bytes = new Uint8Array(file.size);
  for (let start = 0; start < bytes.length; start += WINDOW_BYTES) {
    if (signal?.aborted) throw new Error("Reading was cancelled. Nothing was changed.");
    bytes.set(new Uint8Array(await file.slice(start, start + WINDOW_BYTES).arrayBuffer()), start);
  }
  return bytes;
}
