import { stampAnnotationIds } from "@quorvel/annotations/pdf/reading/idStamps";
import { markupEntries } from "@quorvel/annotations/pdf/reading/markupEntries";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";

/** A file in which every markup says its own id, so that it is known again after a change. */
export async function withMarkupIds(bytes: Uint8Array): Promise<Uint8Array> {
  return (await stampAnnotationIds(bytes)) ?? bytes;
}

/**
 * Tells by a markup's id whether a change of the file has taken it away. With `all`, those that no file holds as annotations
 * went too. `kept` stay whatever the change did to their annotations.
 */
export async function takenMarkups(
  before: Uint8Array,
  after: Uint8Array,
  all = false,
  kept: ReadonlySet<string> = new Set(),
): Promise<(id: string) => boolean> {
  const [former, left] = await Promise.all([markupIds(before), markupIds(after)]);
  return (id) => !left.has(id) && !kept.has(id) && (all || former.has(id));
}

async function markupIds(bytes: Uint8Array): Promise<ReadonlySet<string>> {
  return new Set(markupEntries(await loadPdfAsIs(bytes)).map(({ id }) => id));
}
