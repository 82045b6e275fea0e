import { reviewStatusSet } from "@app/model/review-statuses/statusSets";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, REVIEW_STATUS_NAMES } from "@quorvel/annotations/model/markupRecord";
import { readStatusHistory } from "@quorvel/annotations/model/reviewData";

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
