import { lacksId, markupEntries } from "@quorvel/annotations/pdf/reading/markupEntries";
import { pdfTextString } from "@quorvel/pdf/files/page-copy/textStrings";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { dictValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { EditedObjects } from "./editedObjects";

/**
 * Some annotations are known by their page and place alone. Before pages move they get these ids for good: the drawing's
 * markups would no longer find them, and the next save would write them a second time. False when one can't get its id.
 */
export async function nameMarkups(markups: PDFDocument, objects: EditedObjects): Promise<boolean> {
  for (const { ref, id } of markupEntries(markups).filter(lacksId)) {
    const stored = ref && (await objects.entriesOf({ kind: "ref", num: ref.objectNumber, gen: ref.generationNumber }));
    if (!ref || !stored) return false;
    stored.set("NM", pdfTextString(id));
    objects.put({ num: ref.objectNumber, gen: ref.generationNumber, value: dictValue(stored) });
  }
  return true;
}
