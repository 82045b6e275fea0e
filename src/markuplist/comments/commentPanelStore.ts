/*
 * Holds what the comment panel shows and how: sort, filter, picking mode, hiding, and replies not
 * yet sent. The sort is also written to a kept setting and read back at the start. Replies belong
 * to a drawing, so the store only mirrors those of the drawing in front: a change goes to both,
 * and a change of the front drawing swaps them.
 */
import { keptText } from "@app/model/keptSetting";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { activeFilterCount } from "@quorvel/annotations/markup-list/listModel";
import type { MarkupListFilter, MarkupSortKey } from "@quorvel/annotations/markup-list/markupListRow";
import { EMPTY_MARKUP_FILTER } from "@quorvel/annotations/markup-list/markupListRow";
import { type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { NO_REPLIES, type ReplyDrafts, repliesOf } from "./replyDrafts";

/**
 * Also the list of valid ids for the kept sort: a key missing here would be read back as
 * "created".
 */
export const COMMENT_SORTS: readonly { readonly id: MarkupSortKey; readonly label: string }[] = [
  { id: "position", label: "Position" },
  { id: "created", label: "Order made" },
  { id: "modified", label: "Last activity" },
  { id: "status", label: "Status" },
  { id: "author", label: "Author" },
  { id: "type", label: "Type" },
  { id: "colour", label: "Colour" },
  { id: "subject", label: "Subject" },
  { id: "number", label: "Number" },
];

export interface CommentFilter extends MarkupListFilter {
  /** What the filter leaves out isn't drawn on the sheets either. */
  readonly hideOnSheet: boolean;
  /** Only markups that somebody reacted to. */
  readonly withReactions: boolean;
  readonly hideReactions: boolean;
}

export interface CommentPanelState extends ReplyDrafts {
  readonly sort: MarkupSortKey;
  readonly filter: CommentFilter;
  /** Several markups are being picked. */
  readonly multi: boolean;
  /** The view hides every markup. */
  readonly hideAll: boolean;
}

export const EMPTY_COMMENT_FILTER: CommentFilter = Object.freeze({
  ...EMPTY_MARKUP_FILTER,
  hideOnSheet: false,
  withReactions: false,
  hideReactions: false,
});

/**
 * A stored text that matches no id in COMMENT_SORTS gives "created".
 */
const keptSort = keptText<MarkupSortKey>(
  "quorvel-markup.comment-sort",
  (text) => COMMENT_SORTS.find(({ id }) => id === text)?.id ?? "created",
);

class CommentPanelStore extends Store<CommentPanelState> {
  constructor() {
    super({
      ...{ sort: keptSort.get(), filter: EMPTY_COMMENT_FILTER, multi: false, hideAll: false },
      ...NO_REPLIES,
    });
  }

  /**
   * Compares with the old state before passing the new one on, so the setting is written only when
   * the sort differs and not at each keystroke in a reply.
   */
  protected override replace(state: CommentPanelState): void {
    const before = this.get();
    if (state.sort !== before.sort) keptSort.set(state.sort);
    super.replace(state);
  }
}

/**
 * Has to come after keptSort, which the constructor reads.
 */
export const commentPanelStore = new CommentPanelStore();

export function useCommentPanelStore<Value>(selector: (state: CommentPanelState) => Value): Value {
  return useStore(commentPanelStore, selector);
}

/** Keeps a reply that isn't sent yet; an empty text takes it away. */
export function setReplyDraft(id: string, text: string, runs?: readonly RichTextRun[] | null): void {
  const drawing = frontDrawing();
  const replies = drawing && repliesOf(drawing);
  // Without a drawing in front, the panel's own drafts are the starting point.
  const { drafts, richDrafts } = replies?.now ?? commentPanelStore.get();
  // Formatting is kept only while it spells the same text. For the text "Check door" with runs
  // that say "Check", the runs are dropped and the plain text stays. The runs are copied so that
  // the caller's objects are not shared.
  const rich = text && runs && runsText(runs) === text ? runs.map((run) => ({ ...run })) : null;
  // An empty text becomes null in both records, which removes the draft together with its
  // formatting.
  const now = { drafts: withMember(drafts, id, text || null), richDrafts: withMember(richDrafts, id, rich) };
  commentPanelStore.set(now);
  replies?.change(now);
}

/** The panel has the half replies of the drawing in front. */
function showReplies(drawing: Drawing | null): void {
  const replies = drawing && repliesOf(drawing);
  // What is known already shows at once, so the replies of the drawing before never linger while
  // these are being read.
  commentPanelStore.set(replies?.now ?? NO_REPLIES);
  replies?.read().then(
    () => {
      // Another drawing may have come to the front during the reading, and its replies must not be
      // overwritten.
      if (frontDrawing() === drawing) commentPanelStore.set(replies.now);
    },
    (error) => console.warn("Half replies could not be read:", error),
  );
}

onFrontChange(({ drawing }) => showReplies(drawing));
// The subscription reports later changes; this call covers a drawing that is in front already.
showReplies(frontDrawing());

/**
 * Gives a changed copy and leaves the record as it was; null removes the member.
 */
function withMember<Value>(
  record: { readonly [id: string]: Value },
  id: string,
  value: Value | null,
): { readonly [id: string]: Value } {
  // Without a prototype, an id such as "__proto__" is a plain key like the others.
  const copy: { [id: string]: Value } = Object.assign(Object.create(null), record);
  if (value === null) delete copy[id];
  else copy[id] = value;
  return copy;
}

/**
 * Gives the runs to edit or send: copies of the formatted ones if they spell the text, otherwise
 * one plain run. An empty text gives no runs at all.
 */
export function draftRuns(text: string, runs?: readonly RichTextRun[] | null): RichTextRun[] {
  if (runs && text && runsText(runs) === text) return runs.map((run) => ({ ...run }));
  return text ? [{ text }] : [];
}

/**
 * Merges into the current filter, so members that the patch leaves out keep their values.
 */
export function setCommentFilter(patch: Partial<CommentFilter>): void {
  commentPanelStore.set(({ filter }) => ({ filter: { ...filter, ...patch } }));
}

/** Keeps the searched words, and what is no question of which markups show. */
export function resetCommentFilter(): void {
  commentPanelStore.set(({ filter: { text, includeReplies, hideOnSheet, hideReactions } }) => ({
    filter: { ...EMPTY_COMMENT_FILTER, text, includeReplies, hideOnSheet, hideReactions },
  }));
}

/**
 * Each of the two reaction switches adds one to the count of the list's own filter. As
 * hideReactions outlives a reset, the count can still be 1 afterwards.
 */
export function commentFilterCount(filter: CommentFilter): number {
  return activeFilterCount(filter) + (filter.withReactions ? 1 : 0) + (filter.hideReactions ? 1 : 0);
}

/**
 * Leaving the mode empties the selection both in the app's state and in the engine, so the two
 * agree; entering it keeps what is selected.
 */
export function setMultiSelect(multi: boolean): void {
  commentPanelStore.set({ multi });
  if (multi) return;
  appStore.set({ selection: [] });
  callEngine("Selecting", (adapter) => adapter.select([]));
}

export function setHideAll(hideAll: boolean): void {
  // Hiding needs a document that is ready, while showing the markups again is possible in any
  // phase.
  if (hideAll && appStore.get().doc.phase !== "ready") return;
  commentPanelStore.set({ hideAll });
}
