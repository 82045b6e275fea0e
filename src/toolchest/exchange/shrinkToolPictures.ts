import { readBtx } from "../btx/file/readBtx";
import { type LargeJpeg, largeJpegResource } from "../raster/toolPictures";
import { keepOriginal } from "./originals";

const MAX_SHRUNK = 4;
const MAX_TRIED = 8;
const TARGET_BYTES = 800_000;
const TARGET_PIXELS = 1_000_000;
const TRIES = 5;
const FIRST_QUALITY = 0.86;
const QUALITY = 0.8;

export type EncodeJpeg = (
  jpeg: Uint8Array,
  size: { readonly width: number; readonly height: number },
  quality: number,
) => Promise<Uint8Array | null>;

/**
 * Makes the first large pictures of a file small enough for the chest, by the places of the tool and of the picture in
 * it. The originals are kept beside it, for placing.
 */
export async function shrinkPictures(file: Uint8Array): Promise<ReadonlyMap<string, Uint8Array>> {
  const shrunk = new Map<string, Uint8Array>();
  let tried = 0;
  for (const [place, item] of itemsOf(file).entries()) {
    if (shrunk.size === MAX_SHRUNK || tried === MAX_TRIED) break;
    const picture = largeJpegResource(item);
    if (!picture) continue;
    tried++;
    const smaller = await fitJpeg(picture, recodeJpeg);
    if (!smaller) continue;
    shrunk.set(`${place}:${picture.index}`, smaller);
    await keepOriginal(smaller, picture.bytes);
  }
  return shrunk;
}

/** None for a file that can't be read: the import says why. */
function itemsOf(file: Uint8Array) {
  try {
    return readBtx(file)[0]?.items ?? [];
  } catch {
    return [];
  }
}

/** The picture in fewer bytes; null when it stays too large. */
export async function fitJpeg({ bytes, width, height }: LargeJpeg, encode: EncodeJpeg): Promise<Uint8Array | null> {
  let scale = Math.min(1, 0.9 * Math.sqrt(TARGET_BYTES / bytes.length), Math.sqrt(TARGET_PIXELS / (width * height)));
  for (let attempt = 0; attempt < TRIES; attempt++) {
    const side = (length: number) => Math.max(1, Math.round(length * scale));
    const size = { width: side(width), height: side(height) };
    const smaller = await encode(bytes, size, attempt === 0 ? FIRST_QUALITY : QUALITY);
    if (smaller && smaller.length > 0 && smaller.length <= TARGET_BYTES) return smaller;
    scale *= smaller?.length ? Math.min(0.85, 0.9 * Math.sqrt(TARGET_BYTES / smaller.length)) : 0.7;
  }
  return null;
}

export const recodeJpeg: EncodeJpeg = async (jpeg, { width, height }, quality) => {
  try {
    const file = new Blob([jpeg as Uint8Array<ArrayBuffer>], { type: "image/jpeg" });
    const picture = await createImageBitmap(file, {
      resizeWidth: width,
      resizeHeight: height,
      resizeQuality: "high",
    });
    const canvas = new OffscreenCanvas(width, height);
    canvas.getContext("2d")?.drawImage(picture, 0, 0);
    picture.close();
    const encoded = await canvas.convertToBlob({ type: "image/jpeg", quality });
    return new Uint8Array(await encoded.arrayBuffer());
  } catch {
    return null;
  }
};
