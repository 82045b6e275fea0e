import { scanFile } from "@app/state/app-store/fileReading";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import { blobByteReader } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { TooManyPagesError } from "@quorvel/pdf/files/pageLimit";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { MARKUP_FILE_LIMITS } from "@quorvel/pdf/files/ranged-reader/rangedReaderLimits";
import { listsPageTwice, tellsTooManyPages, withReachablePages } from "@quorvel/pdf/files/reachablePages";

/** What the viewer reads of a file that needn't be held; null for one that can't be read, or added to, without that. */
export async function readableByParts(file: BlobLike): Promise<BlobLike | null> {
  const reader = await rangedReader(file);
  const { updateTarget } = await import("@quorvel/annotations/pdf/writing/fileUpdate");
  const end = reader && (await updateTarget(file, reader));
  return reader && end && withReachablePages(file, reader, end);
}

/** Whether a file can be worked on without being held: its pages are reached, and updates can be appended. */
export async function isReadByParts(file: BlobLike): Promise<boolean> {
  return (await readableByParts(file)) !== null;
}

/** Whether a file holds a signature. One whose form doesn't tell is looked through. */
export function isSignedShownFile(file: BlobLike): Promise<boolean> {
  return scanFile(file, looksSigned, async () => (await rangedReader(file))?.signedByForm() ?? null);
}

/** Whether what is drawn on one sheet would stand on others, too. Only a file that is held can be mended. */
export async function hasSharedPages(file: BlobLike): Promise<boolean> {
  const reader = await rangedReader(file);
  return reader !== null && listsPageTwice(reader);
}

async function rangedReader(file: BlobLike): Promise<RangedPdfReader | null> {
  const reader = await RangedPdfReader.open(blobByteReader(file), MARKUP_FILE_LIMITS);
  // The renderer would go through them all before it shows the first.
  if (reader && (await tellsTooManyPages(reader))) throw new TooManyPagesError();
  return reader?.isIndexWhole && !reader.encrypted ? reader : null;
}
