import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { type MarkupEntry, markupEntries, ReplyTargets } from "../reading";

/** Whether a file holds the annotation of any markup but these. */
export function hasUnlistedMarkupAnnotations(document: PDFDocument, ids: ReadonlySet<string>): boolean {
  return hasUnlisted(markupEntries(document), ids);
}

export function hasUnlisted(entries: readonly MarkupEntry[], ids: ReadonlySet<string>): boolean {
  const replies = new ReplyTargets(entries);
  return entries.some((entry) => {
    const { id, givenId } = replies.reviewedBy(entry) ?? entry;
    return !ids.has(id) && !ids.has(givenId);
  });
}
