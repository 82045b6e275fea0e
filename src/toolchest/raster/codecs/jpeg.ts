import { decodeJpeg } from "@quorvel/editing/pages/content/pictures/jpeg";
import type { PictureSize, RasterPicture } from "../picture";

const HEADER_BYTES = 65_536;
/** Markers in the range of frame headers that begin something else. */
const NO_FRAMES = [0xc4, 0xc8, 0xcc];
/** The decoder needs a lot of memory for each pixel. */
const MAX_PIXELS = 4_000_000;

export function isJpeg(bytes: Uint8Array): boolean {
  return bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff;
}

/** As the file's head tells it; null when that isn't near its start. */
export function jpegSize(bytes: Uint8Array): PictureSize | null {
  const head = bytes.subarray(0, HEADER_BYTES);
  for (let at = 2; at + 9 <= head.length; ) {
    const marker = head[at + 1];
    if (head[at] !== 0xff || marker === 0xff) {
      at++;
      continue;
    }
    const sizeAt = (offset: number) => head[at + offset] * 256 + head[at + offset + 1];
    if (marker >= 0xc0 && marker <= 0xcf && !NO_FRAMES.includes(marker)) return { width: sizeAt(7), height: sizeAt(5) };
    at += 2 + Math.max(2, sizeAt(2));
  }
  return null;
}

/** Null for a picture that is damaged or too large. */
export function decodeJpegPicture(bytes: Uint8Array): RasterPicture | null {
  const size = jpegSize(bytes);
  if (!size || size.width < 1 || size.height < 1 || size.width * size.height > MAX_PIXELS) return null;
  const decoded = decodeJpeg(bytes);
  if (decoded?.width !== size.width || decoded.height !== size.height) return null;
  return { ...size, channels: 3, data: Uint8Array.from(decoded.data) };
}
