/*
 * Checks a picked file in rising order of cost, its size before its content is read and its pixels
 * from the header alone, and throws an `Error` whose message can be shown as it stands.
 */
import { imageHeaderSize, WATERMARK_PICTURE_LIMITS } from "@quorvel/editing/pages/output/stamps";

export interface StampPicture {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** Reads a picture for a watermark. Fails with a sentence. */
export async function pickedPicture(file: File): Promise<StampPicture> {
  if (file.size > WATERMARK_PICTURE_LIMITS.bytes) throw new Error("The image is over 20 MB.");
  const bytes = new Uint8Array(await file.arrayBuffer());
  const size = imageHeaderSize(bytes);
  if (!size) throw new Error("Choose a PNG or JPEG image.");
  if (size.width * size.height > WATERMARK_PICTURE_LIMITS.pixels)
    throw new Error("The image has over 40 million pixels.");
  return { name: file.name, bytes };
}
