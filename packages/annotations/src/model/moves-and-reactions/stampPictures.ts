import { base64ToBytes } from "@quorvel/core/bytes";
import type { Size } from "@quorvel/core/geometry/geometry";
import { jpegSize } from "@quorvel/core/pictures/jpegSegments";
import { pngSize } from "@quorvel/core/pictures/pictureHeader";
import type { MarkupPicture } from "../markupRecord";

const DATA_URL = /^data:image\/(png|jpe?g);base64,/i;
/** A multiple of 4, as Base64 goes. */
const CHARACTERS_READ = 65_536;
const MOST_PIXELS = 50_000_000;
const NO_SIZE: Size = Object.freeze({ width: 0, height: 0 });

/** A stamp's picture from a data URL of a PNG or JPEG file; null for everything else. */
export function stampImageFromDataUrl(text: string): MarkupPicture | null {
  const match = DATA_URL.exec(text);
  if (!match) return null;
  const mimeType = match[1].toLowerCase() === "png" ? "image/png" : "image/jpeg";
  const dataBase64 = text.slice(match[0].length).replace(/\s+|%0A/gi, "");
  const { width, height } = imagePixelSize(dataBase64, mimeType);
  return { mimeType, dataBase64, pixelWidth: width, pixelHeight: height };
}

/** A file of some kilobytes can stand for billions of pixels, of which each takes four bytes to be drawn. */
export function canBeDecoded({ pixelWidth, pixelHeight }: Pick<MarkupPicture, "pixelWidth" | "pixelHeight">): boolean {
  return pixelWidth * pixelHeight <= MOST_PIXELS;
}

/** Read from the head of the file; 0 by 0 when that doesn't tell it. */
export function imagePixelSize(dataBase64: string, mimeType: MarkupPicture["mimeType"]): Size {
  const head = decodedHead(dataBase64);
  if (!head) return NO_SIZE;
  return (mimeType === "image/png" ? pngSize(head) : jpegSize(head)) ?? NO_SIZE;
}

function decodedHead(dataBase64: string): Uint8Array | null {
  const length = Math.min(dataBase64.length, CHARACTERS_READ);
  try {
    return base64ToBytes(dataBase64.slice(0, length - (length % 4)));
  } catch {
    return null;
  }
}
