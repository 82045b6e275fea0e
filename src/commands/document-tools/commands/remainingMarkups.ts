import { frontDrawing } from "@app/state/drawing/front";
import { stampAnnotationIds } from "@quorvel/annotations/pdf/reading/idStamps";
import { markupEntries } from "@quorvel/annotations/pdf/reading/markupEntries";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";

/** A file in which every markup says its own id, so that it is known again after a change. */
export async function withMarkupIds(bytes: Uint8Array): Promise<Uint8Array> {
  return (await stampAnnotationIds(bytes)) ?? bytes;
}

/**
 * The markups of the drawing in front that a change of its file has left, as XFDF. With `all`, those that no file holds as
 * annotations went too. `kept` are ids of markups that stay whatever the change did to their annotations.
 */
export async function remainingMarkups(
  before: Uint8Array,
  after: Uint8Array,
  all = false,
  kept: ReadonlySet<string> = new Set(),
): Promise<string> {
  const drawing = frontDrawing();
  const [former, left] = await Promise.all([markupIds(before), markupIds(after)]);
  const markups = drawing?.store.all() ?? [];
  return writeXfdf(markups.filter(({ id }) => left.has(id) || kept.has(id) || !(all || former.has(id))));
}

async function markupIds(bytes: Uint8Array): Promise<ReadonlySet<string>> {
  return new Set(markupEntries(await loadPdfAsIs(bytes)).map(({ id }) => id));
}
