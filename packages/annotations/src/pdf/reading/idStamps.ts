import { loadPdf, PDFName, savePdf, textString } from "@quorvel/pdf/library/pdfLibrary";
import { MARKUP_SOURCE_LIMITS } from "./keptAppearance";
import { lacksId, type MarkupEntry, markupEntries } from "./markupEntries";

/** The ids that are still to be stamped, by the very bytes of the file. */
const missingStamps = new WeakMap<Uint8Array, ReadonlySet<string>>();

/** The ids that the annotations of a file have only by their place; undefined for bytes that were never read. */
export function idStampsFor(bytes: Uint8Array): ReadonlySet<string> | undefined {
  return missingStamps.get(bytes);
}

export function noteIdStamps(bytes: Uint8Array, entries: readonly MarkupEntry[]): void {
  missingStamps.set(bytes, new Set(unstamped(entries).map(({ id }) => id)));
}

export function markIdStampsDone(bytes: Uint8Array): void {
  missingStamps.set(bytes, new Set());
}

/** Bytes made from others that needed no stamps need none either. */
export function carryIdStampState(from: Uint8Array, to: Uint8Array): void {
  if (missingStamps.get(from)?.size === 0 && !missingStamps.has(to)) markIdStampsDone(to);
}

/** Writes the ids into the file, so that page edits don't change them; null when there is nothing to write. */
export async function stampAnnotationIds(bytes: Uint8Array): Promise<Uint8Array | null> {
  if (missingStamps.get(bytes)?.size === 0) return null;
  const document = await loadPdf(bytes);
  if (document.isEncrypted) return null;
  const entries = unstamped(markupEntries(document));
  if (entries.length === 0) {
    markIdStampsDone(bytes);
    return null;
  }
  for (const { annotation, id } of entries) annotation.set(PDFName.of("NM"), textString(id));
  const stamped = await savePdf(document);
  if (entries.length < MARKUP_SOURCE_LIMITS.perFile) markIdStampsDone(stamped);
  return stamped;
}

function unstamped(entries: readonly MarkupEntry[]): MarkupEntry[] {
  return entries.filter(lacksId).slice(0, MARKUP_SOURCE_LIMITS.perFile);
}
