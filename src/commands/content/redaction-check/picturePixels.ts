import type { Matrix, Rect, Size } from "@quorvel/core/geometry/geometry";
import { invertMatrix, transformPoint } from "@quorvel/core/geometry/matrix";
import { inflateRect, rectContainsPoint, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { PackedScan } from "@quorvel/viewer/document/renderer/scans/packedScan";
import { CHECK_LIMITS } from "./redactionFindings";

/** A picture as the renderer decoded it, by its samples. */
export interface PicturePixels {
  readonly width: number;
  readonly height: number;
  /** The first of four bytes is the pixel's opacity, the others differ where its colour does. Rows count from the top. */
  pixelAt(column: number, row: number): number;
}

const OPAQUE = 0xff000000;
const COLOUR = 0x00ffffff;
const opacityOf = (pixel: number) => pixel >>> 24;

interface DecodedPicture {
  readonly width?: number;
  readonly height?: number;
  readonly data?: Uint8Array | Uint8ClampedArray | null;
  /** A buffer holds a large scan: see `PackedScan`. */
  readonly bitmap?: ImageBitmap | ArrayBuffer | null;
}

/** Null for a picture that can't be looked at. A stencil has no colours of its own: here its pixels differ by being there. */
export function readPicturePixels(picture: unknown, isStencil = false): PicturePixels | null {
  if (typeof picture !== "object" || picture === null) return null;
  const { width = 0, height = 0, data, bitmap } = picture as DecodedPicture;
  if (ArrayBuffer.isView(data)) return samplesOf(data, width, height);
  if (!bitmap || !(width * height > 0)) return null;
  if (bitmap instanceof ArrayBuffer) {
    if (bitmap.byteLength === 0) return null;
    const scan = new PackedScan(bitmap);
    const read = (top: number, rows: number) => scan.reduced({ x1: 0, y1: top, x2: scan.width, y2: top + rows }, 1);
    return new PixelBands(scan, read, scan.isStencil);
  }
  const context = new OffscreenCanvas(width, BAND_ROWS).getContext("2d", { willReadFrequently: true });
  if (!context || bitmap.width === 0) return null; // it was freed
  const read = (top: number, rows: number) => {
    context.clearRect(0, 0, width, BAND_ROWS);
    context.drawImage(bitmap, 0, -top);
    return context.getImageData(0, 0, width, rows);
  };
  return new PixelBands({ width, height }, read, isStencil);
}

const BAND_ROWS = 64;

/** Reads a picture band by band, as `pixelsUnder` goes down it: as a whole it could take gigabytes. */
class PixelBands implements PicturePixels {
  readonly width: number;
  readonly height: number;
  #top = 0;
  #pixels = new Uint32Array();

  constructor(
    { width, height }: Size,
    private readonly read: (top: number, rows: number) => ImageData,
    private readonly isStencil: boolean,
  ) {
    this.width = width;
    this.height = height;
  }

  pixelAt(column: number, row: number): number {
    const { width, height } = this;
    if (row < this.#top || (row - this.#top) * width >= this.#pixels.length) {
      this.#top = row;
      this.#pixels = new Uint32Array(this.read(row, Math.min(BAND_ROWS, height - row)).data.buffer);
    }
    const pixel = this.#pixels[(row - this.#top) * width + column];
    return this.isStencil ? OPAQUE | opacityOf(pixel) : pixel;
  }
}

/** The renderer keeps four or three samples of each pixel, or single bits in rows of whole bytes. */
function samplesOf(data: Uint8Array | Uint8ClampedArray, width: number, height: number): PicturePixels | null {
  const pixels = width * height;
  if (!(pixels > 0)) return null;
  const channels = data.length >= pixels * 4 ? 4 : data.length >= pixels * 3 ? 3 : 0;
  if (channels > 0) {
    const pixelAt = (column: number, row: number) => {
      const at = (row * width + column) * channels;
      const opacity = channels === 4 ? data[at + 3] << 24 : OPAQUE;
      return opacity | (data[at] << 16) | (data[at + 1] << 8) | data[at + 2];
    };
    return { width, height, pixelAt };
  }
  const rowBytes = Math.ceil(width / 8);
  if (data.length < rowBytes * height) return null;
  const bitAt = (column: number, row: number) => (data[row * rowBytes + (column >> 3)] >> (7 - (column & 7))) & 1;
  return { width, height, pixelAt: (column, row) => OPAQUE | bitAt(column, row) };
}

const THINNEST = 1e-9;
/** In page units: a pixel on the edge of an area may count either way. */
const ROUNDING = 1e-4;
/** In page units. The renderer makes very large pictures smaller, which blends what is beside an area into its outermost pixels. */
const FINE_PIXEL = 1;
/** In page units. The mask of a picture may be coarser, so that some of its pixels reach into an area that was redacted. */
const MASK_REACH = 1.5;

type PixelsState = "left" | "clean" | "unknown";

/**
 * Whether a picture that fills the unit square of the matrix has anything left under the area: more than one colour, or a
 * shape that only its transparent parts show, as with a signature. A pixel is under the area when its middle is.
 */
export function pixelsUnder(picture: PicturePixels, ctm: Matrix, area: Rect): PixelsState {
  if (Math.abs(ctm[0] * ctm[3] - ctm[1] * ctm[2]) < THINNEST) return "unknown";
  const opacity = { first: -1, varies: false };
  const colours = likenessUnder(picture, ctm, area, (pixel) => {
    const own = opacityOf(pixel);
    if (opacity.first < 0) opacity.first = own;
    else if (own !== opacity.first) opacity.varies = true;
    return own === 0 ? null : pixel & COLOUR;
  });
  if (colours === "left" || !opacity.varies) return colours;
  const reach = Math.min(MASK_REACH, rectWidth(area) / 4, rectHeight(area) / 4);
  return likenessUnder(picture, ctm, inflateRect(area, -reach), opacityOf) === "left" ? "left" : colours;
}

/** Whether all pixels under the area have the same value; those with null don't count. */
function likenessUnder(
  picture: PicturePixels,
  ctm: Matrix,
  area: Rect,
  read: (pixel: number) => number | null,
): PixelsState {
  const { width, height } = picture;
  const [a, b, c, d] = ctm;
  const pixel = Math.max(Math.hypot(a, b) / width, Math.hypot(c, d) / height);
  const edge = pixel <= FINE_PIXEL ? Math.min(pixel, rectWidth(area) / 4, rectHeight(area) / 4) : 0;
  const inner = inflateRect(area, -Math.max(ROUNDING, edge));
  const { x1, y1, x2, y2 } = transformRect(invertMatrix(ctm), inner);
  const columns = middlesWithin(x1, x2, width);
  const rows = middlesWithin(1 - y2, 1 - y1, height);
  const [across, down] = [columns, rows].map(([start, end]) => Math.max(0, end - start));
  const isSlanted = !isUpright(ctm);
  const limit = isSlanted ? CHECK_LIMITS.pixels : CHECK_LIMITS.uprightPixels;
  const step = Math.max(1, Math.ceil(Math.sqrt((across * down) / limit)));
  let first: number | null = null;
  for (let row = rows[0]; row < rows[1]; row += step) {
    for (let column = columns[0]; column < columns[1]; column += step) {
      if (isSlanted) {
        const middle = transformPoint(ctm, { x: (column + 0.5) / width, y: 1 - (row + 0.5) / height });
        if (!rectContainsPoint(inner, middle)) continue;
      }
      const value = read(picture.pixelAt(column, row));
      first ??= value;
      if (value !== null && value !== first) return "left";
    }
  }
  return step === 1 ? "clean" : "unknown";
}

/** Whether the picture's sides run along those of the page. */
function isUpright([a, b, c, d]: Matrix): boolean {
  return (b === 0 && c === 0) || (a === 0 && d === 0);
}

/** The first of so many pixels whose middle lies between two shares of their length, and the one after the last. */
function middlesWithin(start: number, end: number, pixels: number): readonly [number, number] {
  return [Math.max(0, Math.ceil(start * pixels - 0.5)), Math.min(pixels, Math.floor(end * pixels - 0.5) + 1)];
}
