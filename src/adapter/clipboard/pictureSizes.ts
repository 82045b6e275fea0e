/*
 * Reads a picture's width and height from its header, without decoding the pixels. PNG and JPEG go
 * to the library's readers. GIF, BMP and WebP are read here, each after a length check that covers
 * its furthest read.
 */
import type { Size } from "@quorvel/core/geometry";
import { jpegSize } from "@quorvel/core/pictures/jpegSegments";
import { pictureType, pngSize } from "@quorvel/core/pictures/pictureHeader";

/** The size that a picture's file gives in its first bytes; null for a file of no known kind. */
export function pictureSize(bytes: Uint8Array): Size | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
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
    // A negative height only says that the rows are stored from the top down.
    return { width: Math.abs(view.getInt32(18, true)), height: Math.abs(view.getInt32(22, true)) };
  }
  // The furthest reads below end at byte 30: three bytes from 27, or two from 28.
  if (length < 30 || !hasText("RIFF") || !hasText("WEBP", 8)) return null;
  if (hasText("VP8X", 12)) return { width: uint24(view, 24) + 1, height: uint24(view, 27) + 1 };
  if (hasText("VP8L", 12) && bytes[20] === 47) {
    const packed = view.getUint32(21, true);
    // Each side is stored less one in 14 bits, so a packed value of 0 means 1 by 1.
    return { width: (packed & 0x3fff) + 1, height: ((packed >>> 14) & 0x3fff) + 1 };
  }
  if (hasText("VP8 ", 12) && startsWith([157, 1, 42], 23)) {
    return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
  }
  return null;
}

function uint24(view: DataView, at: number): number {
  return view.getUint16(at, true) | (view.getUint8(at + 2) << 16);
}
