/*
 * Appends an incremental update to a copy of the file's bytes, so the objects already there stay
 * where they are. The checks come first, then each usable swap is written, and a trailer pointing
 * back at the previous section closes the update.
 */
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isRefValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { refText } from "../icon-looks/iconLookForm";
import { WIDGET_LIMITS } from "../icon-looks/widgetLimits";
import type { AppearanceSwap } from "../widgetLook";
import { findStartXref, trailerSecurityText } from "./lastSection";
import { ObjectWriter } from "./objectWriter";
import { sizeOf, usableSwaps, writeSwap } from "./writeSwap";

/** The file with an update behind it that swaps the looks; null when it can't be updated or nothing is left to swap. */
export function appendSwapUpdate(
  objects: PdfObjects,
  file: Uint8Array,
  swaps: readonly AppearanceSwap[],
): Uint8Array | null {
  const root = objects.trailer?.entries.get("Root");
  const size = sizeOf(objects);
  const lastSection = findStartXref(file);
  if (file.length > WIDGET_LIMITS.maxFileBytes || !isRefValue(root) || size === null || lastSection === null)
    return null;
  // Empty for a plain file, but null for an encrypted one whose entries can't be found, which
  // stops the update.
  const security = objects.encrypted ? trailerSecurityText(file, lastSection) : "";
  if (security === null) return null;

  const handler = objects.security()?.handler ?? null;
  // A look that names an existing stream needs no handler; a drawn one in an encrypted file is
  // skipped without it.
  const isWritable = ({ look }: AppearanceSwap) => "stream" in look || !objects.encrypted || handler !== null;
  const writer = new ObjectWriter(file);
  // Each swap returns the next free object number, and the last one becomes `/Size`.
  let free = size;
  for (const swap of usableSwaps(swaps, size)) {
    if (isWritable(swap)) free = writeSwap(writer, swap, free, { handler });
  }
  if (writer.isEmpty) return null;
  const entries = [`/Size ${free}`, `/Root ${refText(root)}`, `/Prev ${lastSection}`];
  if (security) entries.push(security);
  return writer.finish(`<< ${entries.join(" ")} >>`);
}
