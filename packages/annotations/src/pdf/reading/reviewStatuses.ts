import { REVIEW_STATUS_NAMES, REVIEW_STATUSES } from "../../model/markupRecord";
import { byDecisionDate, type ReviewDecision } from "../../model/reviewData";
import { readPdfDate } from "../../xfdf/reader/dates";
import { reviewNoteId } from "../writing/reviewNote";
import { textIn, textOrNameIn } from "./entryValues";
import type { MarkupEntry, ReplyTargets } from "./markupEntries";

/** What a review note says; null for a state that is none of a review. */
export function decisionIn({ annotation }: MarkupEntry): ReviewDecision | null {
  const state = textOrNameIn(annotation, "State")?.toLowerCase();
  const status = REVIEW_STATUSES.find((known) => REVIEW_STATUS_NAMES[known].toLowerCase() === state);
  if (!status) return null;
  return { status, author: textIn(annotation, "T") ?? "", date: readPdfDate(textIn(annotation, "M")) };
}

/**
 * The markups whose state a note tells: to people a group is one comment, so that a decision about a member is one about
 * its first, too. What was decided here about a member was decided before there was a group.
 */
export function decidedBy(note: MarkupEntry, replies: ReplyTargets): MarkupEntry[] {
  const reviewed = replies.reviewedBy(note);
  if (!reviewed) return [];
  const head = note.givenId.startsWith(reviewNoteId(reviewed)) ? null : replies.headOf(reviewed);
  return head ? [reviewed, head] : [reviewed];
}

/** The decisions about each markup that a file's review notes tell, the oldest first; of equal dates the last one counts. */
export function decisionsAbout(entries: readonly MarkupEntry[], replies: ReplyTargets): Map<string, ReviewDecision[]> {
  const decisions = new Map<string, ReviewDecision[]>();
  for (const entry of entries) {
    const about = decidedBy(entry, replies);
    const decision = about.length > 0 ? decisionIn(entry) : null;
    if (decision) for (const { id } of about) decisions.set(id, [...(decisions.get(id) ?? []), decision]);
  }
  for (const about of decisions.values()) about.sort(byDecisionDate);
  return decisions;
}
