import { canBeHeld, scanFile } from "@app/state/app-store/fileReading";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import { blobByteReader } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { MAX_PAGES, TooManyPagesError } from "@quorvel/pdf/files/pageLimit";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { MARKUP_FILE_LIMITS } from "@quorvel/pdf/files/ranged-reader/rangedReaderLimits";
import { listsPageTwice, withReachablePages } from "@quorvel/pdf/files/reachablePages";

/** What the viewer reads of a file that needn't be held; null for one that can't be read, or added to, without that. */
export async function readableByParts(file: BlobLike): Promise<BlobLike | null> {
  const reader = await rangedReader(file);
  return reader && reachedBy(reader, file);
}

/** Whether a file is worked on without being held. Signatures are judged from the whole of it, where that can be held. */
export async function staysOnDisk(file: BlobLike): Promise<boolean> {
  try {
    const reader = await rangedReader(file);
    if (!reader || !(await reachedBy(reader, file))) return false;
    if (!canBeHeld(file)) return true;
    // What is drawn on one sheet would stand on others, too. Only a file that is held can be mended.
    if (await listsPageTwice(reader)) return false;
    return !(await scanFile(file, looksSigned, () => reader.signedByForm()));
  } catch {
    return false; // reading it whole tells why
  }
}

/** Null unless its pages are reached, and updates can be appended. */
async function reachedBy(reader: RangedPdfReader, file: BlobLike): Promise<BlobLike | null> {
  const { updateTarget } = await import("@quorvel/annotations/pdf/writing/fileUpdate");
  const end = await updateTarget(file, reader);
  return end && withReachablePages(file, reader, end);
}

async function rangedReader(file: BlobLike): Promise<RangedPdfReader | null> {
  const reader = await RangedPdfReader.open(blobByteReader(file), MARKUP_FILE_LIMITS);
  // The renderer would go through them all before it shows the first.
  if (((await reader?.pageCount()) ?? 0) > MAX_PAGES) throw new TooManyPagesError();
  return reader?.isIndexWhole && !reader.encrypted ? reader : null;
}
