import { readPictureHeader } from "@quorvel/core/pictures/pictureHeader";
import { PagesError } from "../../frame/pagesError";
import type { PictureFile } from "../pageDrawing";

/** Of the picture of a watermark. */
export const WATERMARK_PICTURE_LIMITS = { bytes: 20_971_520, pixels: 40_000_000, side: 20_000 } as const;

/** The kind and size of a PNG or JPEG file; null for another one. */
export function imageHeaderSize(
  bytes: Uint8Array,
): { readonly type: PictureFile["type"]; readonly width: number; readonly height: number } | null {
  const header = readPictureHeader(bytes);
  return header && { type: header.type, width: header.width, height: header.height };
}

export function checkedPicture(data: Uint8Array): PictureFile {
  if (data.length > WATERMARK_PICTURE_LIMITS.bytes)
    throw new PagesError("size", "The image is too large (over 20 MB).");
  const size = imageHeaderSize(data);
  if (!size) throw new PagesError("unreadable", "The image is not a PNG or JPEG file.");
  const { type, width, height } = size;
  const isSide = (side: number) => side >= 1 && side <= WATERMARK_PICTURE_LIMITS.side;
  if (!isSide(width) || !isSide(height) || width * height > WATERMARK_PICTURE_LIMITS.pixels) {
    throw new PagesError("size", "The image has too many pixels (over 40 million).");
  }
  return { type, data };
}
