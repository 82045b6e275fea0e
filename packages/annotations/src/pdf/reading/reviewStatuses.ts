import { REVIEW_STATUS_NAMES, REVIEW_STATUSES, type ReviewStatus } from "../../model/markupRecord";
import { textOrNameIn } from "./entryValues";
import type { MarkupEntry, ReplyTargets } from "./markupEntries";

/** The statuses that a file's review notes tell, by markup; the last one counts. */
export function reviewStatuses(entries: readonly MarkupEntry[], replies: ReplyTargets): Map<string, ReviewStatus> {
  const statuses = new Map<string, ReviewStatus>();
  for (const entry of entries) {
    const reviewed = replies.reviewedBy(entry);
    if (!reviewed) continue;
    const state = textOrNameIn(entry.annotation, "State")?.toLowerCase();
    const status = REVIEW_STATUSES.find((known) => REVIEW_STATUS_NAMES[known].toLowerCase() === state);
    if (status) statuses.set(reviewed.id, status);
  }
  return statuses;
}
