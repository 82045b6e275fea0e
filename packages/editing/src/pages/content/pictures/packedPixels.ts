import { inflate } from "@quorvel/pdf/objects/stream-decoding/inflate";
import { undoPredictor } from "@quorvel/pdf/objects/stream-decoding/predictor";

/** The most that a picture may decode to, in bytes. */
const MAX_PICTURE_BYTES = 128 * 1024 * 1024;

const HIGHEST_PNG_FILTER = 4;

/** Undoes zlib compression. Null for bad data, and for more than `cap` bytes. */
function inflateCapped(bytes: Uint8Array, cap: number): Uint8Array | null {
  try {
    return inflate(bytes, cap);
  } catch {
    return null; // it throws at the first error
  }
}

/** Undoes the filters that PNG gives each row. Null when rows are missing or a filter is unknown. */
export function undoPngPredictors(
  data: Uint8Array,
  rowBytes: number,
  bytesPerPixel: number,
  rows: number,
): Uint8Array | null {
  const length = (rowBytes + 1) * rows;
  if (data.length < length) return null;
  for (let at = 0; at < length; at += rowBytes + 1) if (data[at] > HIGHEST_PNG_FILTER) return null;
  return undoPredictor(data.subarray(0, length), 15, bytesPerPixel, 8, rowBytes / bytesPerPixel);
}

export type UnpackFailure = "stream not readable or larger than declared" | "predictor not supported";

/** The rows of a picture that is packed with zlib. */
export function unpackRows(
  bytes: Uint8Array,
  predictor: number,
  rowBytes: number,
  bytesPerPixel: number,
  rows: number,
): Uint8Array | UnpackFailure {
  const data = inflateCapped(bytes, Math.min(MAX_PICTURE_BYTES, (rowBytes + 1) * rows + 16));
  if (!data) return "stream not readable or larger than declared";
  if (predictor <= 1) {
    const length = rowBytes * rows;
    return data.length < length ? "stream not readable or larger than declared" : data.subarray(0, length);
  }
  if (predictor < 10) return "predictor not supported";
  return undoPngPredictors(data, rowBytes, bytesPerPixel, rows) ?? "stream not readable or larger than declared";
}
