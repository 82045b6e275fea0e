import { reviewStatusId } from "@app/model/review-statuses/statusPills";
import { reviewStatusSet, STATUS_LIMITS } from "@app/model/review-statuses/statusSets";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { markupOnMovedPages } from "@quorvel/annotations/model/markupPages";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import { MARKUP_LIMITS } from "@quorvel/annotations/model/reviewData";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { SessionMarkup, SessionStatus } from "../protocol/sessionRecords";
import { markupIn } from "./inFile";
import { payloadOf, withoutSessionData } from "./localMarkups";
import type { RemoteChange, RemoteMarkup } from "./RemoteNews";
import type { AppliedMarkup } from "./SharedDocument";

/** The drawing that other people's markups go into. */
export interface SheetsOfSession {
  /** By an attendee's id. */
  readonly nameOf: (id: string) => string;
  /** Whose markup it is, which its own text can say wrongly. */
  readonly authorOf: (markup: SessionMarkup, told: string | null) => string | null;
  /** Makes a markup from elsewhere ready for the store. */
  readonly prepare: (markup: Annotation) => Annotation;
  /** Where a page of the session's document stands in the drawing, and the other way round; -1 where it isn't there. */
  readonly toDrawing: (page: PageIndex) => PageIndex;
  readonly toSession: (page: PageIndex) => PageIndex;
  readonly pageIds: readonly string[];
  /** Markups that were read before they are applied. */
  readonly ahead: Map<SessionMarkup, Annotation | null>;
  /** A markup as the drawing's file brought it along. */
  readonly inFile: (id: string) => Annotation | undefined;
  /** The review states that a markup had before the session told of any. */
  readonly reviewsOf: (id: string) => MarkupData;
}

export const REMOTE_CHANGE = { origin: "remote", source: "session", keepDates: true } as const;
const { status, history, statuses, source } = MARKUP_DATA_KEYS;

/** Brings a drawing in line with the session, as one change that isn't the person's own. Gives what stands there now. */
export function applyRemoteMarkups(
  store: AnnotationStore,
  { put, remove }: RemoteChange,
  sheets: SheetsOfSession,
): AppliedMarkup[] {
  const puts = put.flatMap((remote) => {
    const record = recordOf(remote, store.get(remote.markup.id), sheets);
    return record ? [{ remote, record }] : [];
  });
  const removed = remove.filter((id) => store.has(id));
  store.transaction(() => {
    // The store takes the answers along. Those that the server doesn't name are still in the session.
    const gone = store.remove(removed);
    const named = new Set(removed);
    store.put(gone.filter(({ id }) => !named.has(id)));
    store.put(puts.map(({ record }) => record));
  }, REMOTE_CHANGE);
  return [
    ...removed.map((id) => ({ id, payload: null, told: "" })),
    ...puts.flatMap(({ remote: { markup, payloadChanged }, record }) =>
      payloadChanged ? [{ id: markup.id, payload: payloadOf(record, sheets.toSession), told: markup.payload }] : [],
    ),
  ];
}

/** Reads a markup that will soon be applied. */
export function readMarkupAhead(store: AnnotationStore, markup: SessionMarkup, sheets: SheetsOfSession): void {
  const local = store.get(markup.id);
  if (local && payloadOf(local, sheets.toSession) === markup.payload) return;
  const record = readPayload(markup, sheets);
  if (record) payloadOf(record, sheets.toSession);
  sheets.ahead.set(markup, record);
}

/** Null for what can't be read, or has no place in the drawing. */
function recordOf(
  { markup, payloadChanged }: RemoteMarkup,
  local: Annotation | undefined,
  sheets: SheetsOfSession,
): Annotation | null {
  const isSame = local && (!payloadChanged || payloadOf(local, sheets.toSession) === markup.payload);
  const ahead = sheets.ahead.get(markup);
  const record = isSame ? local : ahead === undefined ? readPayload(markup, sheets) : ahead;
  if (!record) return null;
  const data = withSessionData(record.data, sheets.reviewsOf(markup.id), markup, sheets.nameOf);
  const author = sheets.authorOf(markup, record.author);
  const isSameRecord = author === record.author && JSON.stringify(data) === JSON.stringify(record.data);
  return isSameRecord ? record : { ...record, author, data };
}

/** Null for what can't be read, or has no place in the drawing. */
export function readPayload(
  markup: SessionMarkup,
  { prepare, toDrawing, pageIds, inFile }: SheetsOfSession,
): Annotation | null {
  const { id } = markup;
  try {
    const read = markupIn(markup, inFile(id));
    // Unknown kinds are never sent from here either. They would be taken for deleted ones.
    if (!read || read.type === "unknown" || read.inReplyTo === id) return null;
    if (toDrawing(read.page) >= pageIds.length) return null;
    const placed = markupOnMovedPages(read, toDrawing);
    return placed && prepare(placed);
  } catch (error) {
    console.warn(`The session's markup ${id} could not be read:`, error);
    return null;
  }
}

/** The review states in a markup's data. */
export function reviewsIn(data: MarkupData): MarkupData {
  return Object.fromEntries([status, history, statuses].flatMap((key) => (key in data ? [[key, data[key]]] : [])));
}

/** What the session tells of a markup beside its payload. Where it tells no review states, the `former` ones stand. */
export function withSessionData(
  data: MarkupData,
  former: MarkupData,
  markup: SessionMarkup,
  nameOf: (id: string) => string,
): MarkupData {
  const isReview = ({ model }: SessionStatus) => model === reviewStatusSet.id;
  const others = markup.statuses.filter((entry) => !isReview(entry));
  const reviews = markup.statuses.filter(isReview);
  const author = (entry: SessionStatus) => nameOf(entry.author);
  const changes = reviews.map((entry) => ({
    status: reviewStatusId(entry.value),
    author: author(entry),
    date: entry.date,
  }));
  const newest = changes.reduce((latest, change) => (change.date >= latest.date ? change : latest), changes[0]);
  // As before anybody gave one: redoing what was undone finds nobody else's doing there.
  const isOpenAgain = newest?.status === "open" && former[status] === undefined;
  return {
    ...withoutSessionData(data),
    ...former,
    ...(others.length > 0 && {
      [statuses]: others
        .slice(-STATUS_LIMITS.records)
        .map((entry) => ({ model: entry.model, value: entry.value, author: author(entry), date: entry.date })),
    }),
    ...(newest && { [history]: changes.slice(-MARKUP_LIMITS.history) }),
    ...(newest && !isOpenAgain && { [status]: newest.status }),
    ...(markup.source === "revit" && { [source]: "revit" }),
  };
}
