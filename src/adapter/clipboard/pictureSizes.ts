import type { Size } from "@quorvel/core/geometry";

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
  if (length >= 24 && startsWith([137, 80, 78, 71])) return { width: view.getUint32(16), height: view.getUint32(20) };
  if (length >= 4 && startsWith([255, 216])) return jpegSize(view);
  if (length >= 10 && hasText("GIF8")) return { width: view.getUint16(6, true), height: view.getUint16(8, true) };
  if (length >= 26 && hasText("BM")) {
    return { width: Math.abs(view.getInt32(18, true)), height: Math.abs(view.getInt32(22, true)) };
  }
  if (length < 30 || !hasText("RIFF") || !hasText("WEBP", 8)) return null;
  if (hasText("VP8X", 12)) return { width: uint24(view, 24) + 1, height: uint24(view, 27) + 1 };
  if (hasText("VP8L", 12) && bytes[20] === 47) {
    const packed = view.getUint32(21, true);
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

/** A JPEG tells its size in the first of its segments that begins a frame. */
function jpegSize(view: DataView): Size | null {
  let at = 2;
  while (at + 9 <= view.byteLength) {
    if (view.getUint8(at) !== 255) return null;
    const marker = view.getUint8(at + 1);
    if (marker === 255) {
      at++;
    } else if (marker === 1 || (marker >= 208 && marker <= 216)) {
      at += 2;
    } else {
      const isFrame = marker >= 192 && marker <= 207 && ![196, 200, 204].includes(marker);
      if (isFrame) return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) };
      const length = view.getUint16(at + 2);
      if (length < 2) return null;
      at += 2 + length;
    }
  }
  return null;
}
