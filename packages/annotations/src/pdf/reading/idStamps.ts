/*
 * Gives annotations without an id of their own a lasting one, by writing the id from markupEntries
 * into their NM entry. The state kept per byte array lets stampAnnotationIds return early without
 * loading the document.
 */
import { loadPdfAsIs, PDFName, savePdfAsIs, textString } from "@quorvel/pdf/library/pdfLibrary";
import { idStampsFor, markIdStampsDone, noteMissingStamps } from "./idStampState";
import { MARKUP_SOURCE_LIMITS } from "./keptAppearance";
import { lacksId, type MarkupEntry, markupEntries } from "./markupEntries";

export function noteIdStamps(bytes: Uint8Array, entries: readonly MarkupEntry[]): void {
  noteMissingStamps(
    bytes,
    unstamped(entries).map(({ id }) => id),
  );
}

/** Writes the ids into the file, so that page edits don't change them; null when there is nothing to write. */
export async function stampAnnotationIds(bytes: Uint8Array): Promise<Uint8Array | null> {
  // Bytes that were never noted give undefined here, so they are loaded and looked through.
  if (idStampsFor(bytes)?.size === 0) return null;
  const document = await loadPdfAsIs(bytes);
  if (document.isEncrypted) return null;
  const entries = unstamped(markupEntries(document));
  if (entries.length === 0) {
    markIdStampsDone(bytes);
    return null;
  }
  for (const { annotation, id } of entries) annotation.set(PDFName.of("NM"), textString(id));
  const stamped = await savePdfAsIs(document);
  // When the limit was reached, entries without an id may remain, so the new bytes aren't marked
  // as done.
  if (entries.length < MARKUP_SOURCE_LIMITS.perFile) markIdStampsDone(stamped);
  return stamped;
}

function unstamped(entries: readonly MarkupEntry[]): MarkupEntry[] {
  return entries.filter(lacksId).slice(0, MARKUP_SOURCE_LIMITS.perFile);
}
