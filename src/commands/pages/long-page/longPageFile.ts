/*
 * Cuts a document with a finished long page down to that page and reports in words what was lost.
 * Bookmarks are sorted out first, while page indexes still have their old meaning; then signatures
 * are cleared and the other pages dropped. Form fields and links are counted on the page before
 * and after, and the difference is what could not come along.
 */
import { countText } from "@app/model/wording";
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { pageAnnotations } from "@quorvel/annotations/pdf/reading/markupEntries";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { clearSignatures } from "@quorvel/editing/pages/frame/signatures";
import type { OutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { readOutlineFrom } from "@quorvel/editing/pages/navigation/outlines/readOutline";
import { writeOutlineTo } from "@quorvel/editing/pages/navigation/outlines/writing";
import { applyPlanToDoc } from "@quorvel/editing/pages/sequence/apply-plan/applyPlan";
import { planSubset } from "@quorvel/editing/pages/sequence/pagePlan";
import { PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";

/** Leaves nothing but the long page in a document. Gives what of it led elsewhere, and so is gone, in words. */
export async function keepLongPage(document: PDFDocument, at: PageIndex): Promise<string[]> {
  const before = countsOn(document, at);
  const bookmarks = keepBookmarks(document, at);
  clearSignatures(document);
  await applyPlanToDoc(document, planSubset(document.getPageCount(), [at]), []);
  // The long page was at index at and is the only page now, hence 0.
  const after = countsOn(document, 0);
  const [fields, links] = [before.fields - after.fields, before.links - after.links];
  return [
    ...(fields > 0
      ? [`${countText(fields, "form field")} ${fields === 1 ? "is" : "are"} not carried onto the long page`]
      : []),
    ...(links > 0 ? [`${countText(links, "link")} to other places not carried`] : []),
    ...(bookmarks > 0 ? [`${countText(bookmarks, "bookmark")} to other places not carried`] : []),
  ];
}

function countsOn(document: PDFDocument, page: PageIndex): { readonly fields: number; readonly links: number } {
  const kinds = pageAnnotations(document.getPages()[page].node).map((stored) => {
    const annotation = document.context.lookup(stored);
    // Entries that aren't dictionaries give null, which counts neither as a field nor as a link.
    return annotation instanceof PDFDict ? nameEntry(annotation, "Subtype") : null;
  });
  const count = (kind: string) => kinds.filter((other) => other === kind).length;
  return { fields: count("Widget"), links: count("Link") };
}

/** Tells how many went. */
function keepBookmarks(document: PDFDocument, at: PageIndex): number {
  const { items } = readOutlineFrom(document);
  // Without bookmarks the outline isn't touched.
  if (items.length === 0) return 0;
  let dropped = 0;
  const kept = (list: readonly OutlineItem[]): OutlineItem[] =>
    list.flatMap((item) => {
      // Children are settled before their parent, so a bookmark that goes doesn't take its branch
      // with it: if a parent leads elsewhere and both its children lead to the long page, the two
      // move up one level and one is counted as dropped.
      const children = kept(item.children);
      if (item.dest?.page === at) return [{ ...item, children }];
      dropped++;
      return children; // they take its place
    });
  const carried = kept(items);
  // The old outline is detached first, so that only the carried items are in the new one.
  document.catalog.delete(PDFName.of("Outlines"));
  writeOutlineTo(document, carried);
  return dropped;
}
