import { lacksId, markupEntries } from "@quorvel/annotations/pdf/reading/markupEntries";
import { settleNumberedPages } from "@quorvel/editing/pages/navigation/destinations";
import { dictValue, pdfTextString } from "@quorvel/pdf/files/page-copy";
import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import type { EditedObjects } from "./editedObjects";

/**
 * Some annotations are known by their page and place alone. Before pages move they get these ids for good: the drawing's
 * markups would no longer find them, and the next save would write them a second time. False when they can't all be read,
 * and when links among them give pages by numbers, which change.
 */
export async function nameMarkups(
  reader: RangedPdfReader,
  objects: EditedObjects,
  pageCount: number,
): Promise<boolean> {
  const file = await reader.markupFile({ from: 0, to: pageCount });
  if (!file?.complete || file.pages !== pageCount) return false;
  const document = await loadPdfAsIs(file.bytes);
  if (settleNumberedPages(document) > 0) return false;
  for (const { ref, id } of markupEntries(document).filter(lacksId)) {
    const stored = ref && (await objects.entriesOf({ kind: "ref", num: ref.objectNumber, gen: ref.generationNumber }));
    if (!ref || !stored) return false;
    stored.set("NM", pdfTextString(id));
    objects.put({ num: ref.objectNumber, gen: ref.generationNumber, value: dictValue(stored) });
  }
  return true;
}
