import type { FileState, FileToken } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { readerAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";

const FAILED = "The drawing could not be read from disk";

/**
 * A big drawing on the disk, read through the shell part by part. What is added to the file later doesn't disturb it. Once
 * another file lies there, the former can be read for as long as the shell holds it.
 */
export function fileOnShell(desktop: QuorvelDesktop, token: FileToken, state: FileState): BlobLike {
  const read = async (start: number, end: number) => {
    const part = await desktop.readRange(token, start, end - start, state).catch((cause: Error) => {
      throw new Error(`${FAILED}: ${cause.message}`, { cause });
    });
    if (part?.length !== end - start) throw new Error(`${FAILED} (it changed while it was open?).`);
    return part;
  };
  return readerAsBlob({ length: state.size, read });
}
