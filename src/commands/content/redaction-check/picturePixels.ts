import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix, transformPoint } from "@quorvel/core/geometry/matrix";
import { inflateRect, rectContainsPoint, transformRect } from "@quorvel/core/geometry/rect";
import { CHECK_LIMITS } from "./redactionFindings";

/** A picture as the renderer decoded it, by its samples. */
export interface PicturePixels {
  readonly width: number;
  readonly height: number;
  /** A number for each pixel that differs where its colour does. Rows count from the top. */
  colourAt(column: number, row: number): number;
}

const MAX_BITMAP_PIXELS = 16_000_000;

interface DecodedPicture {
  readonly width?: number;
  readonly height?: number;
  readonly data?: Uint8Array | Uint8ClampedArray | null;
  readonly bitmap?: ImageBitmap | null;
}

/** Null for a picture that can't be looked at. */
export function readPicturePixels(picture: unknown): PicturePixels | null {
  if (typeof picture !== "object" || picture === null) return null;
  const { width = 0, height = 0, data, bitmap } = picture as DecodedPicture;
  if (ArrayBuffer.isView(data)) return samplesOf(data, width, height);
  const pixels = bitmap ? bitmap.width * bitmap.height : 0;
  if (!bitmap || pixels === 0 || pixels > MAX_BITMAP_PIXELS) return null;
  try {
    const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext("2d", { willReadFrequently: true });
    if (!context) return null;
    context.drawImage(bitmap, 0, 0);
    return samplesOf(context.getImageData(0, 0, bitmap.width, bitmap.height).data, bitmap.width, bitmap.height);
  } catch {
    return null;
  }
}

/** The renderer keeps four or three samples of each pixel, or single bits in rows of whole bytes. */
function samplesOf(data: Uint8Array | Uint8ClampedArray, width: number, height: number): PicturePixels | null {
  const pixels = width * height;
  if (!(pixels > 0)) return null;
  const channels = data.length >= pixels * 4 ? 4 : data.length >= pixels * 3 ? 3 : 0;
  if (channels > 0) {
    const colourAt = (column: number, row: number) => {
      const at = (row * width + column) * channels;
      return (data[at] << 16) | (data[at + 1] << 8) | data[at + 2];
    };
    return { width, height, colourAt };
  }
  const rowBytes = Math.ceil(width / 8);
  if (data.length < rowBytes * height) return null;
  const colourAt = (column: number, row: number) => (data[row * rowBytes + (column >> 3)] >> (7 - (column & 7))) & 1;
  return { width, height, colourAt };
}

const THINNEST = 1e-9;
/** In page units: a pixel on the edge of an area may count either way. */
const ROUNDING = 1e-4;

/**
 * Whether a picture that fills the unit square of the matrix has more than one colour left under the area. A pixel is under
 * it when its middle is.
 */
export function pixelsUnder(picture: PicturePixels, ctm: Matrix, area: Rect): "left" | "clean" | "unknown" {
  if (Math.abs(ctm[0] * ctm[3] - ctm[1] * ctm[2]) < THINNEST) return "unknown";
  const { width, height } = picture;
  const { x1, y1, x2, y2 } = transformRect(invertMatrix(ctm), area);
  const columns = [Math.max(0, Math.floor(x1 * width)), Math.min(width, Math.ceil(x2 * width))];
  const rows = [Math.max(0, Math.floor((1 - y2) * height)), Math.min(height, Math.ceil((1 - y1) * height))];
  const count = (columns[1] - columns[0]) * (rows[1] - rows[0]);
  const step = Math.max(1, Math.ceil(Math.sqrt(count / CHECK_LIMITS.pixels)));
  const inner = inflateRect(area, -ROUNDING);
  let first: number | null = null;
  for (let row = rows[0]; row < rows[1]; row += step) {
    for (let column = columns[0]; column < columns[1]; column += step) {
      const middle = transformPoint(ctm, { x: (column + 0.5) / width, y: 1 - (row + 0.5) / height });
      if (!rectContainsPoint(inner, middle)) continue;
      const colour = picture.colourAt(column, row);
      first ??= colour;
      if (colour !== first) return "left";
    }
  }
  return step === 1 ? "clean" : "unknown";
}
