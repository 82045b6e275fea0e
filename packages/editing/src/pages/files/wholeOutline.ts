import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { PagesError } from "../frame/pagesError";
import type { OutlineItem } from "../navigation/outlines/outlineItem";
import { readOutlineFrom } from "../navigation/outlines/readOutline";

/** Far more than any drawing has. */
const LIMITS = { items: 1_000_000, depth: 500 } as const;

/** The bookmarks of a file, all of them and with what other files can take over. */
export function wholeOutline(document: PDFDocument): readonly OutlineItem[] {
  const { items, isWhole } = readOutlineFrom(document, { ...LIMITS, names: true, actions: true });
  if (!isWhole) throw new PagesError("size", "The file has more bookmarks than can be taken over.");
  return items;
}
