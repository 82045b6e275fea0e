import { readFile, stat } from "node:fs/promises";
import { displayName } from "./paths";

/** Larger drawings are not read whole. */
export const MAX_FILE_BYTES = 2 ** 30;

/** The size of a drawing in bytes. A missing file fails with the system's own error, whose code tells it apart. */
export async function statPdf(path: string): Promise<number> {
  const found = await stat(path);
  if (!found.isFile()) throw new Error(`${displayName(path)} is not a file.`);
  return found.size;
}

export async function readPdf(path: string): Promise<Uint8Array> {
  if ((await statPdf(path)) > MAX_FILE_BYTES) throw new Error(`${displayName(path)} is larger than 1 GB.`);
  return bufferBytes(await readFile(path));
}

/** Without a copy, unless the buffer shares its memory: a message carries all the memory behind an array. */
export function bufferBytes({ buffer, byteOffset, length }: Buffer): Uint8Array {
  const isWhole = byteOffset === 0 && length === buffer.byteLength;
  const bytes = new Uint8Array(buffer, byteOffset, length);
  return isWhole ? bytes : bytes.slice();
}
