import { REVIEW_STATUS_NAMES, REVIEW_STATUSES, type ReviewStatus } from "@quorvel/annotations/model/markupRecord";
import type { CustomStatus } from "../markupRow";
import { currentStatusValues, readStatusRecords, type StatusRecord } from "./statusRecords";
import { reviewStatusSet, type StatusSet, storedReviewSet } from "./statusSets";
import { type StatusTone, statusTone } from "./statusTone";

/** What a markup's row shows of one status set. */
export interface StatusPill extends CustomStatus {
  readonly tone: StatusTone;
}

function reviewStatusName(status: ReviewStatus): string {
  return REVIEW_STATUS_NAMES[status];
}

/** The review status of a name in any case; "open" for every other text. */
export function reviewStatusId(name: string): ReviewStatus {
  return REVIEW_STATUSES.find((status) => status === name.toLowerCase()) ?? "open";
}

/** A markup's values in the sets beside Review, from the list that its data keeps. */
export function customStatuses(storedList: unknown, sets: readonly StatusSet[]): CustomStatus[] {
  return shownValues(readStatusRecords(storedList), sets);
}

function shownValues(records: readonly StatusRecord[], sets: readonly StatusSet[]): CustomStatus[] {
  return [...currentStatusValues(withoutReview(records))].flatMap(([id, value]) => {
    const set = sets.find((known) => known.id === id);
    return set?.hidden ? [] : { set: id, setName: set?.name ?? id, value };
  });
}

/** The markup's own status decides the Review set, never its records. */
function withoutReview(records: readonly StatusRecord[]): StatusRecord[] {
  return records.filter(({ model }) => model !== reviewStatusSet.id);
}

/** The Review pill first, also when it says "None". */
export function statusPills(
  reviewStatus: ReviewStatus,
  records: readonly StatusRecord[],
  sets: readonly StatusSet[],
): StatusPill[] {
  const review = {
    set: reviewStatusSet.id,
    setName: storedReviewSet(sets).name,
    value: reviewStatusName(reviewStatus),
  };
  return [review, ...shownValues(records, sets)].map((pill) => ({ ...pill, tone: statusTone(pill.set, pill.value) }));
}

/** The current value of every set that has one, and of the Review set always, by set id. */
export function currentStatusMap(reviewStatus: ReviewStatus, records: readonly StatusRecord[]): Map<string, string> {
  return currentStatusValues(withoutReview(records)).set(reviewStatusSet.id, reviewStatusName(reviewStatus));
}

/** The text on a pill; a cleared set says "None". */
export function statusDisplay({ value }: Pick<StatusPill, "value">): string {
  return value;
}
