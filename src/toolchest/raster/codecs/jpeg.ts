import { jpegSize } from "@quorvel/core/pictures/jpegSegments";
import { decodeJpeg } from "@quorvel/editing/pages/content/pictures/jpeg";
import type { RasterPicture } from "../picture";

/** The decoder needs a lot of memory for each pixel. */
const MAX_PIXELS = 4_000_000;

export function isJpeg(bytes: Uint8Array): boolean {
  return bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff;
}

/** Null for a picture that is damaged or too large. */
export function decodeJpegPicture(bytes: Uint8Array): RasterPicture | null {
  const size = jpegSize(bytes);
  if (!size || size.width < 1 || size.height < 1 || size.width * size.height > MAX_PIXELS) return null;
  const decoded = decodeJpeg(bytes);
  if (decoded?.width !== size.width || decoded.height !== size.height) return null;
  return { ...size, channels: 3, data: Uint8Array.from(decoded.data) };
}
