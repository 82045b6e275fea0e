import type { PDFObject } from "@cantoo/pdf-lib";

/** An object as it is written into a file. */
export function objectBytes(object: PDFObject): Uint8Array {
  const bytes = new Uint8Array(object.sizeInBytes());
  object.copyBytesInto(bytes, 0);
  return bytes;
}
