import { leftOutIds, untoldIds } from "@app/model/measuring/rules/leftOutMarkups";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { markupOnMovedPages } from "@quorvel/annotations/model/markupPages";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { writeXfdfCommands } from "@quorvel/annotations/xfdf/documents";
import { type PageIndex, pageNumberOf } from "@quorvel/core/pageCounting";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import { readId } from "../protocol/readRecords";
import { isChangeRequest } from "./ChangeRequests";
import type { LocalMarkup } from "./SharedDocument";

/** Review states are changes of their own, and where a markup came from is the server's to say. */
const NOT_SENT: readonly string[] = [
  MARKUP_DATA_KEYS.status,
  MARKUP_DATA_KEYS.history,
  MARKUP_DATA_KEYS.statuses,
  MARKUP_DATA_KEYS.source,
];

/** Records never change: each is written once. */
const written = new WeakMap<Annotation, { readonly page: PageIndex; readonly payload: string }>();

export interface LocalMarkupOptions {
  /** Those stay in when they are hidden, with the answers to them. */
  readonly sharedIds: ReadonlySet<string>;
  readonly hidesAll: boolean;
  /** The ids of the markups on hidden layers. */
  readonly unseen?: ReadonlySet<string>;
  /** Where a page of the drawing stands in the session's document; -1 when it isn't there. */
  readonly way?: (page: PageIndex) => PageIndex;
}

/** The markups of a drawing as a session sends them, each before the answers to it. */
export function collectLocalMarkups(
  markups: readonly Annotation[],
  { sharedIds, hidesAll, unseen, way = (page) => page }: LocalMarkupOptions,
): LocalMarkup[] {
  const untold = untoldIds(markups, leftOutIds(markups, hidesAll, unseen), (id) => sharedIds.has(id));
  const collected = markups.flatMap((markup): LocalMarkup[] => {
    const { id, type } = markup;
    if (type === "unknown" || isChangeRequest(markup) || untold.has(id)) return [];
    const page = way(markup.page);
    if (page < 0 || readId(id) === null) return []; // a server's answers about such an id are no answers
    const parentId = isCommentReply(markup) ? markup.inReplyTo : null;
    return [{ id, page: pageNumberOf(page), parentId, payload: payloadOf(markup, way) }];
  });
  return [...collected.filter(({ parentId }) => !parentId), ...collected.filter(({ parentId }) => parentId)];
}

/** The XFDF text that stands for a markup in a session. */
export function payloadOf(markup: Annotation, way: (page: PageIndex) => PageIndex = (page) => page): string {
  const page = way(markup.page);
  const known = written.get(markup);
  if (known?.page === page) return known.payload;
  const moved = markupOnMovedPages(markup, way) ?? markup;
  const isSent = NOT_SENT.every((key) => moved.data[key] === undefined);
  const sent = isSent ? moved : { ...moved, data: withoutSessionData(moved.data) };
  const payload = writeXfdfCommands({ add: [sent], modify: [], delete: [] });
  written.set(markup, { page, payload });
  return payload;
}

export function withoutSessionData(data: Annotation["data"]): Annotation["data"] {
  return Object.fromEntries(Object.entries(data).filter(([key]) => !NOT_SENT.includes(key)));
}
