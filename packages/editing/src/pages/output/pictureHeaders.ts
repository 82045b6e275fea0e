import { frameSize, jpegSegments } from "@quorvel/core/pictures/jpegSegments";

/** What the first bytes of a PNG or JPEG file say of the picture. */
export interface PictureHeader {
  readonly type: "png" | "jpg";
  /** In pixels. */
  readonly width: number;
  readonly height: number;
  /** The resolution that the file declares. */
  readonly dpi: number | null;
}

const PNG_START = [137, 80, 78, 71];
const PNG_CHUNKS = 8;
/** The resolution stands before the pixels; what lies further on isn't searched. */
const MAX_CHUNK_OFFSET = 4096;

const METRES_PER_INCH = 0.0254;
const CENTIMETRES_PER_INCH = 2.54;

/** Null for every other file, and for one that breaks off before it tells the picture's size. */
export function readPictureHeader(bytes: Uint8Array): PictureHeader | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes.length > 24 && PNG_START.every((byte, index) => bytes[index] === byte)) {
    return { type: "png", width: view.getUint32(16), height: view.getUint32(20), dpi: pngResolution(view) };
  }
  return bytes.length > 4 && view.getUint16(0) === 0xffd8 ? jpegHeader(bytes, view) : null;
}

function pngResolution(view: DataView): number | null {
  for (let offset = PNG_CHUNKS; offset + 8 <= view.byteLength && offset < MAX_CHUNK_OFFSET; ) {
    const [length, type] = [view.getUint32(offset), chunkType(view, offset + 4)];
    if (type === "IDAT" || offset + 12 + length > view.byteLength) return null;
    const isPerMetre = type === "pHYs" && length >= 9 && view.getUint8(offset + 16) === 1;
    // Files hold whole pixels per metre, so 300 dpi reads as 299.9994.
    if (isPerMetre) return Math.round(view.getUint32(offset + 8) * METRES_PER_INCH) || null;
    offset += 12 + length;
  }
  return null;
}

function chunkType(view: DataView, offset: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(offset + index)));
}

const APP0 = 0xe0;

function jpegHeader(bytes: Uint8Array, view: DataView): PictureHeader | null {
  let dpi: number | null = null;
  for (const segment of jpegSegments(bytes)) {
    const size = frameSize(bytes, segment);
    if (size) return { type: "jpg", ...size, dpi };
    const { marker, start, end } = segment;
    if (marker === APP0 && end - start >= 12 && end <= bytes.length) dpi = jfifResolution(view, start) ?? dpi;
  }
  return null;
}

function jfifResolution(view: DataView, start: number): number | null {
  if (view.getUint16(start) !== 0x4a46) return null;
  const [units, density] = [view.getUint8(start + 7), view.getUint16(start + 8)];
  if (units === 1) return density || null;
  return units === 2 ? Math.round(density * CENTIMETRES_PER_INCH) || null : null;
}
