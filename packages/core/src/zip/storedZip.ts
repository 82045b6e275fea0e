import { Zip, ZipPassThrough } from "fflate";

const STORED_ZIP_LIMITS = { entries: 65_535, bytes: 2_147_483_648 } as const;

export interface ZippedFile {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** An archive of files as they are, in parts that follow each other. Fails with a sentence when it would be too large. */
export function storedZip(files: readonly ZippedFile[], date = new Date()): Uint8Array[] {
  if (files.length > STORED_ZIP_LIMITS.entries) throw new Error("There are too many files for one zip.");
  if (files.reduce((total, { bytes }) => total + bytes.length, 0) > STORED_ZIP_LIMITS.bytes) {
    throw new Error("The files are larger than 2 GB together.");
  }
  const parts: Uint8Array[] = [];
  const zip = new Zip((error, part) => {
    if (error) throw error;
    parts.push(part);
  });
  for (const { name, bytes } of files) {
    const entry = new ZipPassThrough(name);
    entry.mtime = date;
    zip.add(entry);
    entry.push(bytes, true);
  }
  zip.end();
  return parts;
}
