import type { MarkupReaction, MarkupReply, MarkupRow } from "@app/model/markupRow";
import { withRunTotals } from "@app/model/measuring/rules";
import { appStore } from "@app/state/app-store";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { isReaction } from "@quorvel/annotations/model/moves-and-reactions";
import { richRunsIfSame } from "@quorvel/annotations/rich-text/runs";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../../engine/adapter";
import { isStruckForReplacement } from "./markupKind";
import { type Belongings, isoTime, markupRow } from "./markupRow";
import { publishScaleRatios } from "./scaleTexts";

/** Of one markup; more are left out. */
const MAX_REACTIONS = 20_000;

/** Makes the rows of the drawing in front anew. */
export function publish(adapter: Adapter): void {
  const open = adapter.state.doc;
  if (!open) return;
  const carry = open.pageMoveCarry;
  open.pageMoveCarry = null;
  const markups = open.drawing.store.all();
  publishScaleRatios(markups, open.pageScales.values());
  const rows = listed(markups).map(({ markup, belongings }): MarkupRow => {
    const before = carry?.rows.get(markup.id);
    const isUnchanged = carry?.markups.get(markup.id) === markup || carry?.moved.has(markup.id);
    if (!before || !isUnchanged) return markupRow(adapter, markup, belongings);
    const { reactions: _, ...row } = before;
    const { replies, reactions } = belongings;
    return { ...row, page: markup.page + 1, replies, ...(reactions.length > 0 && { reactions }) };
  });
  const withTotals = withRunTotals(rows);
  appStore.set({ markups: withTotals });
  if (rows.some(({ run }) => run)) adapter.scheduleRunLabels(rows);
}

/** The rows of a drawing that isn't open yet. */
export function publishPreview(adapter: Adapter, markups: readonly Annotation[]): void {
  const rows = listed([...new Map(markups.map((markup) => [markup.id, markup])).values()]).flatMap((entry) => {
    try {
      return [markupRow(adapter, entry.markup, entry.belongings)];
    } catch (error) {
      console.error("a markup of the preview could not be listed", error);
      return [];
    }
  });
  appStore.set({ markups: rows });
}

interface Listed {
  readonly markup: Annotation;
  readonly belongings: Belongings;
}

/** The markups that have rows, each with what answers it. One whose head is missing stands for itself. */
function listed(markups: readonly Annotation[]): Listed[] {
  const ids = new Set(markups.map(({ id }) => id));
  const replies = new Map<string, MarkupReply[]>();
  const reactions = new Map<string, MarkupReaction[]>();
  const replaced = new Set<string>();
  const rows: Annotation[] = [];
  for (const markup of markups) {
    const { inReplyTo } = markup;
    if (!inReplyTo || !ids.has(inReplyTo)) {
      if (markup.type !== "unknown" && markup.type !== "redact") rows.push(markup);
    } else if (!isCommentReply(markup)) {
      if (isStruckForReplacement(markup)) replaced.add(inReplyTo);
    } else if (isReaction(markup)) {
      addTo(reactions, inReplyTo, reactionOf(markup), MAX_REACTIONS);
    } else {
      addTo(replies, inReplyTo, replyOf(markup));
    }
  }
  return rows.map((markup) => ({
    markup,
    belongings: {
      replies: replies.get(markup.id) ?? [],
      reactions: reactions.get(markup.id) ?? [],
      headsReplacement: replaced.has(markup.id),
    },
  }));
}

function addTo<Entry>(lists: Map<string, Entry[]>, id: string, entry: Entry, limit = Number.POSITIVE_INFINITY): void {
  const list = lists.get(id) ?? [];
  if (list.length < limit) list.push(entry);
  lists.set(id, list);
}

function replyOf({ id, author, createdAt, contents, richContents }: Annotation): MarkupReply {
  const rich = richRunsIfSame(contents, richContents);
  return { id, author: author ?? "", date: isoTime(createdAt), text: contents, ...(rich?.length && { rich }) };
}

function reactionOf({ id, author, createdAt, contents }: Annotation): MarkupReaction {
  return { id, author: author ?? "", date: isoTime(createdAt), emoji: contents.trim() };
}
