import { frameSize, jpegSegments } from "@quorvel/core/pictures/jpegSegments";

/** What the first bytes of a picture say. */
export interface ImageInfo {
  readonly kind: "png" | "jpg";
  /** In pixels. */
  readonly w: number;
  readonly h: number;
  /** 72 where the file doesn't tell. */
  readonly dpiX: number;
  readonly dpiY: number;
}

const USUAL_DPI = 72;
const PNG_START = [137, 80, 78, 71];
const PNG_CHUNKS = 8;
const JPEG_START = 0xffd8;
const APP0 = 0xe0;
const METRES_PER_INCH = 0.0254;
const CENTIMETRES_PER_INCH = 2.54;

/** Null for what is neither a PNG nor a JPEG file. */
export function imageInfo(bytes: Uint8Array): ImageInfo | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes.length > 24 && PNG_START.every((byte, at) => bytes[at] === byte)) {
    return { kind: "png", w: view.getUint32(16), h: view.getUint32(20), ...pngResolution(view) };
  }
  return bytes.length > 4 && view.getUint16(0) === JPEG_START ? jpegInfo(bytes, view) : null;
}

type Resolution = Pick<ImageInfo, "dpiX" | "dpiY">;

function pngResolution(view: DataView): Resolution {
  for (let at = PNG_CHUNKS; at + 8 <= view.byteLength; at += 12 + view.getUint32(at)) {
    const type = textAt(view, at + 4, 4);
    if (type === "IDAT" || type === "IEND") break;
    const isPerMetre = type === "pHYs" && view.getUint32(at) === 9 && at + 17 <= view.byteLength;
    if (!isPerMetre || view.getUint8(at + 16) !== 1) continue;
    return resolution(view.getUint32(at + 8) * METRES_PER_INCH, view.getUint32(at + 12) * METRES_PER_INCH);
  }
  return resolution(0, 0);
}

function resolution(dpiX: number, dpiY: number): Resolution {
  return { dpiX: dpiX || USUAL_DPI, dpiY: dpiY || USUAL_DPI };
}

function textAt(view: DataView, offset: number, length: number): string {
  return String.fromCharCode(...Array.from({ length }, (_, at) => view.getUint8(offset + at)));
}

function jpegInfo(bytes: Uint8Array, view: DataView): ImageInfo | null {
  let found = resolution(0, 0);
  for (const segment of jpegSegments(bytes)) {
    const size = frameSize(bytes, segment);
    if (size) return { kind: "jpg", w: size.width, h: size.height, ...found };
    const { marker, start, end } = segment;
    if (marker !== APP0 || end - start < 12 || end > bytes.length || textAt(view, start, 4) !== "JFIF") continue;
    const [units, x, y] = [view.getUint8(start + 7), view.getUint16(start + 8), view.getUint16(start + 10)];
    if (x === 0 || y === 0) continue;
    if (units === 1) found = { dpiX: x, dpiY: y };
    if (units === 2) found = { dpiX: x * CENTIMETRES_PER_INCH, dpiY: y * CENTIMETRES_PER_INCH };
  }
  return null;
}

const OFFICE_KINDS = ["docx", "xlsx", "pptx"] as const;

export type CreateKind = "image" | (typeof OFFICE_KINDS)[number];

/** What a file can be turned into a PDF as; null when it can't. Pictures are known by their bytes, whatever their name. */
export function createKind(name: string, bytes: Uint8Array): CreateKind | null {
  if (imageInfo(bytes)) return "image";
  const ending = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  const isZip = bytes[0] === 0x50 && bytes[1] === 0x4b;
  return (isZip && OFFICE_KINDS.find((kind) => kind === ending)) || null;
}
