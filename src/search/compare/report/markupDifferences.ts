/*
 * Reduces the annotations of a page to one sorted text and compares these texts page by page, so
 * their order in the file doesn't matter.
 */
import { dictsEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { arrayEntry, textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { loadPdfAsIs, type PDFDict, PDFNumber } from "@quorvel/pdf/library/pdfLibrary";

const MAX_CONTENTS = 200;

/** The pages whose markups differ between two files, which may not be encrypted. */
export async function markupDifferences(first: Uint8Array, second: Uint8Array): Promise<PageIndex[]> {
  const [before, after] = [await markupsByPage(first), await markupsByPage(second)];
  const pages = Array.from({ length: Math.max(before.length, after.length) }, (_, page) => page);
  // A page that one file lacks counts as one without markups, so it differs if the other file has
  // some there.
  return pages.filter((page) => (before[page] ?? "") !== (after[page] ?? ""));
}

async function markupsByPage(bytes: Uint8Array): Promise<string[]> {
  return (await loadPdfAsIs(bytes)).getPages().map(({ node }) =>
    [...dictsEntry(node, "Annots")]
      .filter((annotation) => !["Link", "Popup"].includes(nameEntry(annotation, "Subtype") ?? ""))
      .map(markupText)
      .sort()
      .join("\n"),
  );
}

function markupText(annotation: PDFDict): string {
  const rect = arrayEntry(annotation, "Rect");
  // Whole units hide tiny shifts: 10 and 10.4 are the same corner, 10 and 12 aren't.
  const corners = Array.from({ length: rect?.size() ?? 0 }, (_, index) => {
    const value = rect!.lookup(index);
    return value instanceof PDFNumber ? Math.round(value.asNumber()) : 0;
  });
  // Changes after the first 200 characters go unnoticed.
  const contents = (textEntry(annotation, "Contents") ?? "").slice(0, MAX_CONTENTS);
  return `${nameEntry(annotation, "Subtype")}@${corners.join(",")}#${contents}`;
}
