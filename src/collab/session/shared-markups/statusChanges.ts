import { currentStatusMap } from "@app/model/review-statuses/statusPills";
import { readStatusRecords } from "@app/model/review-statuses/statusRecords";
import { NO_STATUS, reviewStatusSet } from "@app/model/review-statuses/statusSets";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, REVIEW_STATUS_NAMES } from "@quorvel/annotations/model/markupRecord";
import { readReviewStatus, readStatusHistory } from "@quorvel/annotations/model/reviewData";

export interface StatusChoice {
  readonly id: string;
  /** The id of a status set. */
  readonly model: string;
  readonly value: string;
}

/**
 * The review states that this author gave since the last call. `lengths` remembers how long the history of each markup was:
 * what stands there at the first look isn't news.
 */
export function statusOpsSince(
  markups: readonly Annotation[],
  author: string,
  lengths: Map<string, number>,
): StatusChoice[] {
  return markups.flatMap(({ id, data }) => {
    const history = readStatusHistory(data[MARKUP_DATA_KEYS.history]);
    const before = lengths.get(id) ?? history.length;
    lengths.set(id, history.length);
    return history
      .slice(before)
      .filter((change) => change.author === author)
      .map(({ status }) => ({ id, model: reviewStatusSet.id, value: REVIEW_STATUS_NAMES[status] }));
  });
}

/** The review states that a markup has in place of others. A session only adds to them: undone ones are given over by these. */
export function statusesInstead(before: Annotation, after: Annotation): StatusChoice[] {
  const [former, now] = [before, after].map(({ data }) =>
    currentStatusMap(
      readReviewStatus(data[MARKUP_DATA_KEYS.status]),
      readStatusRecords(data[MARKUP_DATA_KEYS.statuses]),
    ),
  ) as [Map<string, string>, Map<string, string>];
  return [...new Set([...former.keys(), ...now.keys()])].flatMap((model) => {
    const value = now.get(model) ?? NO_STATUS;
    return value === (former.get(model) ?? NO_STATUS) ? [] : { id: after.id, model, value };
  });
}
