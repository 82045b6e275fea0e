import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { isView } from "./destination";

const PLACE_KEY = PDFName.of("D");
/** Their destinations are pages of other files, which only have numbers. */
const TO_OTHER_FILES: ReadonlySet<string | null> = new Set(["GoToR", "GoToE"]);

/**
 * Some programs write the number of a page into destinations where the page itself belongs. It would be another page's
 * number once pages move, so this writes the pages, and gives how many.
 */
export function settleNumberedPages(document: PDFDocument): number {
  let count = 0;
  const { context } = document;
  const pages = document.getPages();
  const { Root } = context.trailerInfo;
  const visited = new Set<PDFObject>();
  const pending: PDFObject[] = Root ? [Root] : [];
  for (let value = pending.pop(); value; value = pending.pop()) {
    const object = context.lookup(value);
    const parts = object instanceof PDFStream ? object.dict : object;
    if (!(parts instanceof PDFDict || parts instanceof PDFArray) || visited.has(parts)) continue;
    visited.add(parts);
    if (parts instanceof PDFDict) {
      const leadsOut = parts.has(PLACE_KEY) && TO_OTHER_FILES.has(nameEntry(parts, "S"));
      for (const [key, part] of parts.entries()) if (!(leadsOut && key === PLACE_KEY)) pending.push(part);
      continue;
    }
    const page = parts.size() > 1 ? parts.get(0) : undefined;
    const target = page instanceof PDFNumber && isView(parts.lookup(1)) ? pages[page.asNumber()] : undefined;
    if (target) {
      parts.set(0, target.ref);
      count++;
    }
    for (const part of parts.asArray()) pending.push(part);
  }
  return count;
}
