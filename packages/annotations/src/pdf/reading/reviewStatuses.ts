import { REVIEW_STATUS_NAMES, REVIEW_STATUSES } from "../../model/markupRecord";
import type { ReviewDecision } from "../../model/reviewData";
import { readPdfDate } from "../../xfdf/reader/dates";
import { textIn, textOrNameIn } from "./entryValues";
import type { MarkupEntry, ReplyTargets } from "./markupEntries";

/** What a review note says; null for a state that is none of a review. */
export function decisionIn({ annotation }: MarkupEntry): ReviewDecision | null {
  const state = textOrNameIn(annotation, "State")?.toLowerCase();
  const status = REVIEW_STATUSES.find((known) => REVIEW_STATUS_NAMES[known].toLowerCase() === state);
  if (!status) return null;
  return { status, author: textIn(annotation, "T") ?? "", date: readPdfDate(textIn(annotation, "M")) };
}

/** The newest decision about each markup that a file's review notes tell; of equal dates the last one counts. */
export function newestDecisions(entries: readonly MarkupEntry[], replies: ReplyTargets): Map<string, ReviewDecision> {
  const newest = new Map<string, ReviewDecision>();
  const timeOf = (decision: ReviewDecision | undefined) => decision?.date ?? Number.NEGATIVE_INFINITY;
  for (const entry of entries) {
    const reviewed = replies.reviewedBy(entry);
    const decision = reviewed && decisionIn(entry);
    if (decision && timeOf(decision) >= timeOf(newest.get(reviewed.id))) newest.set(reviewed.id, decision);
  }
  return newest;
}
