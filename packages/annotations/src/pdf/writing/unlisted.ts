import { type MarkupEntry, ReplyTargets } from "../reading/markupEntries";

/** Whether a file holds the annotation of any markup but these. */
export function hasUnlisted(entries: readonly MarkupEntry[], ids: ReadonlySet<string>): boolean {
  const replies = new ReplyTargets(entries);
  return entries.some((entry) => {
    const { id, givenId } = replies.reviewedBy(entry) ?? entry;
    return !ids.has(id) && !ids.has(givenId);
  });
}
