import { withMissingLooks } from "@quorvel/annotations/pdf/writing/missingLooks";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { hasFieldFlag } from "@quorvel/forms/fields/fieldFlags";
import { HIDDEN } from "@quorvel/forms/fields/model/formDesign";
import { fileFields, inherited, numberIn } from "@quorvel/forms/fields/writing/fileFields";
import { FieldWriter } from "@quorvel/forms/fields/writing/fillFields";
import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";

/** The file with its markups and form fields drawn that other programs leave to whoever shows them. */
export async function withLooks(bytes: Uint8Array): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  const hasMarkups = (await withMissingLooks(bytes, document)) !== null;
  const hasFields = await drawMissingFields(document);
  return hasMarkups || hasFields ? savePdf(document) : bytes;
}

/** False when there are none. Most are fields that nobody has filled in. */
async function drawMissingFields(document: PDFDocument): Promise<boolean> {
  const writer = new FieldWriter(document);
  for (const field of [...fileFields(document).values()].flat()) {
    const widgets = field.widgets.filter(({ dict, page }) => {
      const isHidden = (numberIn(dict.lookup(PDFName.of("F"))) ?? 0) & HIDDEN;
      return page !== null && !isHidden && !dict.has(PDFName.of("AP"));
    });
    // What was typed into such a field is never shown.
    const isSecret = hasFieldFlag(numberIn(inherited(document, field, "Ff")) ?? 0, "password");
    if (widgets.length > 0 && !isSecret) writer.drawAnew({ ...field, widgets });
  }
  if (writer.isUnchanged) return false;
  await writer.drawLooks(null);
  return true;
}
