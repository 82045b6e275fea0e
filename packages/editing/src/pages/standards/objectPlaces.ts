/** What people know the objects by that reports name as "36 0 R": the sheet that has them, and their own names. */
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { textEntry } from "../frame/dictionaryEntries";

/**
 * Once this many are known the walks end, and objects not reached by then go without a page.
 */
const MAX_OBJECTS = 2_000_000;
/**
 * Matches only at the start, so "9 0 R /Link" gives "9 0 R" and "page 2: no trim box" gives
 * nothing.
 */
const REFERENCE = /^\d+ \d+ R\b/;
/** They lead to other pages. */
const WAYS_OUT = new Set(
  ["Parent", "P", "Dest", "D", "A", "AA", "Next", "Prev", "B", "Popup", "IRT"].map((key) => PDFName.of(key)),
);

/** "36 0 R" becomes "36 0 R (page 3, Arial)". Other texts stay as they are. */
export function placedObjects(
  document: PDFDocument,
  sheets: readonly string[],
): (objects: readonly string[]) => string[] {
  // Filled at the first text with a reference and then kept for later calls, so changes to the
  // document after that don't show.
  let pages: ReadonlyMap<string, number> | null = null;
  return (objects) =>
    objects.map((text) => {
      const ref = REFERENCE.exec(text)?.[0];
      if (!ref) return text;
      pages ??= pagesOfObjects(document);
      const page = pages.get(ref);
      // Pages count from 0 here: index 2 without a sheet name becomes "page 3".
      const sheet = page === undefined ? "" : (sheets[page] ?? `page ${page + 1}`);
      const told = [sheet, nameOf(document, ref)].filter(Boolean).join(", ");
      return told ? `${text} (${told})` : text;
    });
}

/** The first page that leads to each object. */
function pagesOfObjects(document: PDFDocument): Map<string, number> {
  const pages = new Map<string, number>();
  for (const [page, { node, ref }] of document.getPages().entries()) {
    // Overwrites what an earlier page may have set, so a page always belongs to itself.
    pages.set(`${ref}`, page);
    // Resources can be inherited from a parent node, which the walk doesn't enter, so they are
    // added by hand.
    const waiting: PDFObject[] = [node, node.Resources() ?? document.context.obj({})];
    for (let value = waiting.pop(); value && pages.size < MAX_OBJECTS; value = waiting.pop()) {
      if (value instanceof PDFRef) {
        // Keeps the first page for shared objects and ends cycles.
        if (pages.has(`${value}`)) continue;
        pages.set(`${value}`, page);
      }
      const found = document.context.lookup(value);
      if (found instanceof PDFArray) waiting.push(...found.asArray());
      const dict = found instanceof PDFStream ? found.dict : found;
      if (dict instanceof PDFDict)
        for (const [key, entry] of dict.entries()) if (!WAYS_OUT.has(key)) waiting.push(entry);
    }
  }
  return pages;
}

/**
 * Gives "" for an object that is missing, isn't a dictionary or has no name.
 */
function nameOf({ context }: PDFDocument, ref: string): string {
  const [number = 0, generation = 0] = ref.split(" ").map(Number);
  const found = context.lookup(PDFRef.of(number, generation));
  const dict = found instanceof PDFStream ? found.dict : found;
  if (!(dict instanceof PDFDict)) return "";
  // Drops the tag of an embedded subset: "ABCDEF+Arial" becomes "Arial".
  const font = (nameEntry(dict, "BaseFont") ?? nameEntry(dict, "FontName"))?.replace(/^[A-Z]{6}\+/, "");
  // A font name wins; otherwise the first of these keys with a text that isn't empty.
  return font ?? ["T", "Name", "Title", "F"].map((key) => textEntry(dict, key)).find(Boolean) ?? "";
}
