/*
 * Turns a pasted picture into the PNG or JPEG that a stamp can hold, or says why it can't. The
 * checks go from cheap to costly: the size of the file, then the dimensions in its head, and only
 * then a decoding by the browser. A file that is of a fitting type, upright and small enough is
 * kept byte for byte; others are drawn on a canvas and encoded again. Failures come back as
 * refusals, not as exceptions.
 */
import type { Refusal } from "@app/model/refusal";
import type { MarkupPicture } from "@quorvel/annotations/model/markupRecord";
import { bytesToBase64, viewBytes } from "@quorvel/core/bytes";
import type { Size } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { uprightWay } from "@quorvel/core/pictures/jpegOrientation";
import { jpegSize } from "@quorvel/core/pictures/jpegSegments";
import { pictureType, pngSize } from "@quorvel/core/pictures/pictureHeader";

/**
 * Side and area are limited separately: 16,000 by 4000 pixels passes the first but not the second,
 * with 64 million.
 */
const PASTE_PICTURE_LIMITS = {
  maxBytes: 31_457_280,
  maxPixels: 50_000_000,
  maxSide: 16_384,
  /** Larger pictures are kept smaller. */
  keepSide: 4096,
} as const;

/**
 * What may be taken from the clipboard, which is more than a stamp can hold: the last three types
 * are turned into PNG.
 */
export const pictureTypes: readonly string[] = ["image/png", "image/jpeg", "image/gif", "image/webp", "image/bmp"];

const UNREADABLE: Refusal = { ok: false, reason: "That image could not be read." };
const TOO_LARGE: Refusal = { ok: false, reason: "That image is too large to paste." };
const JPEG_QUALITY = 0.92;

export type PastedPicture =
  { readonly ok: true; readonly picture: MarkupPicture; readonly isMadeSmaller: boolean } | Refusal;

/** Makes a picture ready for a stamp, which holds PNG and JPEG files alone. Its longer side gets `keepSide` pixels at most. */
export async function readPastedPicture(
  blob: Blob,
  keepSide: number = PASTE_PICTURE_LIMITS.keepSide,
): Promise<PastedPicture> {
  const { maxBytes } = PASTE_PICTURE_LIMITS;
  // Asked before `arrayBuffer`, so that a huge file isn't read into memory. The message says 30
  // MB, computed from the limit.
  if (blob.size > maxBytes) {
    const megabytes = Math.round(maxBytes / 1024 / 1024);
    return { ok: false, reason: `That image is too large to paste (over ${megabytes} MB).` };
  }
  try {
    const bytes = new Uint8Array(await blob.arrayBuffer());
    const size = pictureSize(bytes);
    const refusal = size ? refusalOf(size) : UNREADABLE;
    // A size that can't be read ends here too, so the code below may rely on one.
    if (!size || refusal) return refusal ?? UNREADABLE;
    const mimeType = storedType(bytes);
    // A PDF shows a photo as it is stored, whichever way the camera was held.
    const isUpright = uprightWay(bytes) === IDENTITY_MATRIX;
    // All three conditions are needed to keep the bytes; a small photo that was taken sideways is
    // still encoded anew.
    if (mimeType && isUpright && Math.max(size.width, size.height) <= keepSide) {
      return { ok: true, picture: pictureOf(bytes, mimeType, size), isMadeSmaller: false };
    }
    return await encodedAnew(blob, mimeType ?? "image/png", keepSide);
  } catch {
    return UNREADABLE;
  }
}

/** The type of the file itself, whatever it was said to be; null for one that a stamp can't hold. */
function storedType(bytes: Uint8Array): MarkupPicture["mimeType"] | null {
  // One byte is enough because `pictureSize` has already recognised the file: among the kinds it
  // knows, only PNG starts with 137 and only JPEG with 255.
  if (bytes[0] === 137) return "image/png";
  return bytes[0] === 255 ? "image/jpeg" : null;
}

function refusalOf({ width, height }: Size): Refusal | null {
  const { maxSide, maxPixels } = PASTE_PICTURE_LIMITS;
  if (width <= 0 || height <= 0) return UNREADABLE;
  // A picture exactly at a limit still passes.
  return Math.max(width, height) > maxSide || width * height > maxPixels ? TOO_LARGE : null;
}

function keptSize({ width, height }: Size, keepSide: number): Size {
  // The 1 keeps small pictures from being enlarged. A strip of 10,000 by 1 pixels would get a
  // height of 0 by rounding, which no canvas can encode, so each side stays at least 1.
  const factor = Math.min(1, keepSide / Math.max(width, height));
  const scaled = (side: number) => Math.max(1, Math.round(side * factor));
  return { width: scaled(width), height: scaled(height) };
}

async function encodedAnew(blob: Blob, mimeType: MarkupPicture["mimeType"], keepSide: number): Promise<PastedPicture> {
  // The browser applies the orientation stored in a photo while decoding. Width and height may
  // therefore be swapped against the head, and from here on only the bitmap's size counts.
  const bitmap = await createImageBitmap(blob);
  try {
    // The head of a file may lie.
    const refusal = refusalOf(bitmap);
    if (refusal) return refusal;
    const size = keptSize(bitmap, keepSide);
    const canvas = new OffscreenCanvas(size.width, size.height);
    const context = canvas.getContext("2d");
    if (!context) return UNREADABLE;
    context.imageSmoothingQuality = "high";
    context.drawImage(bitmap, 0, 0, size.width, size.height);
    const encoded = await canvas.convertToBlob({ type: mimeType, quality: JPEG_QUALITY });
    const picture = pictureOf(new Uint8Array(await encoded.arrayBuffer()), mimeType, size);
    // False for a picture that was only turned or changed in type, so nobody is told of a loss of
    // size.
    return { ok: true, picture, isMadeSmaller: Math.max(bitmap.width, bitmap.height) > keepSide };
  } finally {
    // Frees the decoded pixels at once, also after a refusal or an error.
    bitmap.close();
  }
}

function pictureOf(bytes: Uint8Array, mimeType: MarkupPicture["mimeType"], { width, height }: Size): MarkupPicture {
  return { mimeType, dataBase64: bytesToBase64(bytes), pixelWidth: width, pixelHeight: height };
}

/** The size that a picture's file gives in its first bytes; null for a file of no known kind. */
export function pictureSize(bytes: Uint8Array): Size | null {
  const view = viewBytes(bytes);
  // Bytes past the end are undefined and match nothing, so short files need no check here. The
  // view throws in that case, hence the tests of `length` before it is read.
  const startsWith = (start: readonly number[], at = 0) => start.every((byte, index) => bytes[at + index] === byte);
  const hasText = (text: string, at = 0) =>
    startsWith(
      [...text].map((letter) => letter.charCodeAt(0)),
      at,
    );
  const { length } = bytes;
  const type = pictureType(bytes);
  if (type) return type === "png" ? pngSize(bytes) : jpegSize(bytes);
  if (length >= 10 && hasText("GIF8")) return { width: view.getUint16(6, true), height: view.getUint16(8, true) };
  if (length >= 26 && hasText("BM")) {
    // A negative height in a BMP only means that its rows run from top to bottom.
    return { width: Math.abs(view.getInt32(18, true)), height: Math.abs(view.getInt32(22, true)) };
  }
  if (length < 30 || !hasText("RIFF") || !hasText("WEBP", 8)) return null;
  // This kind of WebP stores each side less one, in three bytes.
  if (hasText("VP8X", 12)) return { width: uint24(view, 24) + 1, height: uint24(view, 27) + 1 };
  if (hasText("VP8L", 12) && bytes[20] === 47) {
    // Two sides of 14 bits each, again less one: the width in the lowest bits, the height right
    // above it.
    const packed = view.getUint32(21, true);
    return { width: (packed & 0x3fff) + 1, height: ((packed >>> 14) & 0x3fff) + 1 };
  }
  if (hasText("VP8 ", 12) && startsWith([157, 1, 42], 23)) {
    // The upper two bits of each number are a scaling hint and not part of the size.
    return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
  }
  return null;
}

function uint24(view: DataView, at: number): number {
  // Low byte first: the bytes 4, 1, 0 give 4 + 256 = 260.
  return view.getUint16(at, true) | (view.getUint8(at + 2) << 16);
}
