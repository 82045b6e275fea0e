/*
 * Presents a file and some bytes in memory as one longer file; the file's own part is read only
 * when a slice's `arrayBuffer` is called.
 */
import { joinBytes } from "@quorvel/core/bytes";
import { readByteRange } from "./blobs";
import type { BlobLike } from "./ranges";

/** Lets a file be read as if the bytes stood at its end already, without holding it. */
export function withAppendedBytes(file: BlobLike, appended: Uint8Array): BlobLike {
  if (appended.length === 0) return file;
  const baseSize = file.size;
  const size = baseSize + appended.length;
  const placeOf = (position: number) =>
    Number.isFinite(position) ? Math.min(Math.max(Math.floor(position), 0), size) : 0;
  return {
    size,
    slice(start = 0, end = size) {
      const from = placeOf(start);
      const to = Math.max(from, placeOf(end));
      // Positions behind `baseSize` count from the start of `appended`: with 10 bytes in the file,
      // 8 to 13 takes 0 to 3 here.
      const added = appended.subarray(Math.max(0, from - baseSize), Math.max(0, to - baseSize));
      const arrayBuffer = async () => {
        const before = await readByteRange(file, from, Math.min(to, baseSize));
        return (added.length > 0 ? joinBytes([before, added]) : before).buffer as ArrayBuffer;
      };
      return { size: to - from, arrayBuffer };
    },
  };
}
