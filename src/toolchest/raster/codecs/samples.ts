import { undoPredictor } from "@quorvel/pdf/objects/stream-decoding/predictor";

/** How the samples of a picture lie in its rows. */
export interface SampleLayout {
  readonly width: number;
  readonly height: number;
  readonly channels: number;
  /** Of one sample: 1, 2, 4, 8 or 16. */
  readonly bits: number;
}

const PNG_PREDICTOR = 15;
const LAST_ROW_FILTER = 4;

export function rowLength({ width, channels, bits }: SampleLayout): number {
  return Math.ceil((width * channels * bits) / 8);
}

/** Undoes the row filters of PNG. Null when a row names one that doesn't exist, or rows are missing. */
export function unfilterPngRows(filtered: Uint8Array, layout: SampleLayout): Uint8Array | null {
  const stride = rowLength(layout) + 1;
  if (filtered.length < stride * layout.height) return null;
  for (let row = 0; row < layout.height; row++) if (filtered[row * stride] > LAST_ROW_FILTER) return null;
  const rows = filtered.subarray(0, stride * layout.height);
  return undoPredictor(rows, PNG_PREDICTOR, layout.channels, layout.bits, layout.width);
}

/** Each sample in a byte of its own: full range, or as it stands where it is the number of a colour. */
export function unpackSamples(rows: Uint8Array, layout: SampleLayout, isNumber = false): Uint8Array {
  const { width, height, channels, bits } = layout;
  const perRow = width * channels;
  if (bits === 8) return rows.subarray(0, perRow * height);
  const stride = rowLength(layout);
  const out = new Uint8Array(perRow * height);
  const most = (1 << Math.min(bits, 8)) - 1;
  for (let row = 0; row < height; row++) {
    for (let i = 0; i < perRow; i++) {
      const start = row * stride;
      if (bits === 16) {
        out[row * perRow + i] = rows[start + 2 * i];
        continue;
      }
      const value = (rows[start + ((i * bits) >> 3)] >> (8 - bits - ((i * bits) & 7))) & most;
      out[row * perRow + i] = isNumber ? value : Math.round((value * 255) / most);
    }
  }
  return out;
}
