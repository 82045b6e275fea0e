import { readStatusRecords } from "@app/model/review-statuses/statusRecords";
import { HEIGHT_KEY, MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import { readStatusHistory } from "@quorvel/annotations/model/reviewData";
import { writeXfdfElement } from "@quorvel/annotations/xfdf/elements/writeElement";
import { serializeXml } from "@quorvel/core/guardedXml";
import { markupIn } from "../markupText";
import { asChosen } from "./followingMarkups";

const { status, history, statuses } = MARKUP_DATA_KEYS;
/** The markup itself is the same, too, where only somebody's change or undo has put it on top. */
const KEYS_BESIDE: readonly string[] = [status, history, statuses, HEIGHT_KEY];

/** One markup with the review states of both, and as high as the newer; null when they differ in more than these. */
export function joinReviews(newer: string, older: string): string | null {
  const [markup, other] = [markupIn(newer), markupIn(older)];
  const joined = markup && other && withReviewsOf(markup, other);
  return joined === markup ? newer : joined && textOf(joined);
}

/** As `joinReviews`, for records. Gives the same one where the other has no more review states. */
export function withReviewsOf(markup: Annotation, other: Annotation): Annotation | null {
  if (withoutReviews(markup) !== withoutReviews(other)) return null;
  const data = joinedData(markup.data, other.data);
  return JSON.stringify(data) === JSON.stringify(markup.data) ? markup : { ...markup, data };
}

function withoutReviews(markup: Annotation): string {
  const chosen = asChosen(markup) ?? markup;
  const data = Object.fromEntries(Object.entries(chosen.data).filter(([key]) => !KEYS_BESIDE.includes(key)));
  return textOf({ ...chosen, data, modifiedAt: null, author: null });
}

/** Whether only what follows other markups differs, as the rows of a legend do. */
export function isSameButFollowing(one: Annotation, other: Annotation): boolean {
  const [first, second] = [asChosen(one), asChosen(other)];
  const saidBy = (markup: Annotation) => textOf({ ...markup, modifiedAt: null });
  return first !== null && second !== null && saidBy(first) === saidBy(second);
}

function textOf(markup: Annotation): string {
  return serializeXml(writeXfdfElement(markup));
}

function joinedData(data: MarkupData, other: MarkupData): MarkupData {
  const changes = byDate([...readStatusHistory(other[history]), ...readStatusHistory(data[history])]).map(
    ({ status: id, author, date }) => ({ status: id, author, date }),
  );
  const records = byDate([...readStatusRecords(other[statuses]), ...readStatusRecords(data[statuses])]);
  const last = changes.at(-1);
  return {
    ...data,
    ...(last && { [history]: changes, [status]: last.status }),
    ...(records.length > 0 && { [statuses]: records }),
  };
}

/** Each once, the oldest first. */
function byDate<Entry extends { readonly date: string }>(entries: readonly Entry[]): Entry[] {
  const single = new Map(entries.map((entry) => [JSON.stringify(entry), entry]));
  const time = ({ date }: Entry) => Date.parse(date) || 0;
  return [...single.values()].sort((a, b) => time(a) - time(b) || (JSON.stringify(a) < JSON.stringify(b) ? -1 : 1));
}
