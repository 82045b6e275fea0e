import { statusRecordsKey } from "@quorvel/annotations/model/dataKeys";
import type { ReviewStatus } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { reviewStatusId } from "./statusPills";
import { appendStatusRecord, readStatusRecords } from "./statusRecords";
import { reviewStatusSet, STATUS_LIMITS } from "./statusSets";

export interface StatusWriting {
  /** The markups of the open drawing, if there is one. */
  readonly store: Pick<AnnotationStore, "get" | "update"> | null;
  readonly author: string;
  readonly setReviewStatus: (markupId: string, status: ReviewStatus) => void;
  /** Tells a live review about the change; left out while none is open. */
  readonly shareStatus?: (markupId: string, setId: string, value: string) => void;
}

/** Gives a markup a value in one status set. */
export function chooseStatus(markupId: string, setId: string, value: string, writing: StatusWriting): void {
  if (setId === reviewStatusSet.id) {
    writing.setReviewStatus(markupId, reviewStatusId(value));
    return;
  }
  const { store } = writing;
  const markup = store?.get(markupId);
  if (!store || !markup) return;
  const records = readStatusRecords(markup.data[statusRecordsKey]);
  const author = writing.author.slice(0, STATUS_LIMITS.author);
  const next = appendStatusRecord(records, { model: setId, value, author, date: new Date().toISOString() });
  if (next === records) return;
  const data = { ...markup.data, [statusRecordsKey]: next };
  store.update(markupId, { data }, { origin: "user", source: "status" });
  writing.shareStatus?.(markupId, setId, value);
}
