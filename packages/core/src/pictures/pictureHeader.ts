import { viewBytes } from "../bytes";
import type { Size } from "../geometry/geometry";
import { frameSize, jpegSegments } from "./jpegSegments";

/** What the first bytes of a PNG or JPEG file say of the picture. */
export interface PictureHeader extends Size {
  readonly type: "png" | "jpg";
  /** In pixels an inch, as the file declares it. */
  readonly resolution: Resolution | null;
}

interface Resolution {
  readonly x: number;
  readonly y: number;
}

const PNG_START = [0x89, 0x50, 0x4e, 0x47];
const JPEG_START = [0xff, 0xd8, 0xff];
const PNG_CHUNKS = 8;
/** The resolution stands before the pixels, among a few others. */
const MAX_CHUNKS = 64;
const APP0 = 0xe0;

const METRES_PER_INCH = 0.0254;
const CENTIMETRES_PER_INCH = 2.54;

/** Null for every other file. */
export function pictureType(bytes: Uint8Array): PictureHeader["type"] | null {
  const beginsWith = (start: readonly number[]) => start.every((byte, index) => bytes[index] === byte);
  if (beginsWith(PNG_START)) return "png";
  return beginsWith(JPEG_START) ? "jpg" : null;
}

/** Null for every other file, and for one that breaks off before it tells the picture's size. */
export function readPictureHeader(bytes: Uint8Array): PictureHeader | null {
  const type = pictureType(bytes);
  if (type === "jpg") return jpegHeader(bytes);
  const size = type && pngSize(bytes);
  return size && { type: "png", ...size, resolution: pngResolution(viewBytes(bytes)) };
}

/** The size in pixels of a PNG file, or of one whose head is given; null when that doesn't tell it. */
export function pngSize(bytes: Uint8Array): Size | null {
  const view = viewBytes(bytes);
  if (bytes.length < 24 || textAt(view, 12) !== "IHDR") return null;
  return { width: view.getUint32(16), height: view.getUint32(20) };
}

function pngResolution(view: DataView): Resolution | null {
  for (let at = PNG_CHUNKS, chunks = 0; at + 8 <= view.byteLength && chunks < MAX_CHUNKS; chunks++) {
    const [length, type] = [view.getUint32(at), textAt(view, at + 4)];
    if (type === "IDAT" || at + 12 + length > view.byteLength) return null;
    if (type === "pHYs" && length >= 9 && view.getUint8(at + 16) === 1) {
      return resolution(view.getUint32(at + 8), view.getUint32(at + 12), METRES_PER_INCH);
    }
    at += 12 + length;
  }
  return null;
}

function jpegHeader(bytes: Uint8Array): PictureHeader | null {
  const view = viewBytes(bytes);
  let declared: Resolution | null = null;
  for (const segment of jpegSegments(bytes)) {
    const size = frameSize(bytes, segment);
    if (size) return { type: "jpg", ...size, resolution: declared };
    const { marker, start, end } = segment;
    const isWhole = end - start >= 12 && end <= bytes.length;
    if (marker === APP0 && isWhole && textAt(view, start) === "JFIF")
      declared = jfifResolution(view, start) ?? declared;
  }
  return null;
}

function jfifResolution(view: DataView, start: number): Resolution | null {
  const [units, x, y] = [view.getUint8(start + 7), view.getUint16(start + 8), view.getUint16(start + 10)];
  if (units !== 1 && units !== 2) return null;
  return resolution(x, y, units === 1 ? 1 : CENTIMETRES_PER_INCH);
}

function resolution(x: number, y: number, unitsPerInch: number): Resolution | null {
  return x > 0 ? { x: x * unitsPerInch, y: (y || x) * unitsPerInch } : null;
}

function textAt(view: DataView, offset: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(offset + index)));
}
