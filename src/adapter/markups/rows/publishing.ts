import type { MarkupReaction, MarkupReply, MarkupRow } from "@app/model/markupRow";
import { withRunTotals } from "@app/model/measuring/rules/measuredRuns";
import type { StatusSet } from "@app/model/review-statuses/statusSets";
import { appStore } from "@app/state/app-store/appStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { isReaction } from "@quorvel/annotations/model/moves-and-reactions/reactions";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { richRunsIfSame } from "@quorvel/annotations/rich-text/runs/parseRuns";
import { idleMoment } from "@quorvel/core/events/idleMoment";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { isSameList } from "@quorvel/core/isSameList";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import { afterPaint, whileInSight } from "@quorvel/viewer/layers/page-overlays/moments";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { hubStore } from "../../models/hubStore";
import { isStruckForReplacement } from "./markupKind";
import { type Belongings, isoTime, markupRow } from "./rowOfMarkup";
import { publishScaleRatios } from "./scaleTexts";

/** Of one markup; more are left out. */
const MAX_REACTIONS = 20_000;

/** A row with the markups that it was made from. */
interface MadeRow {
  readonly row: MarkupRow;
  readonly markup: Annotation;
  /** The members of its group, and all answers to it, to them and to one another. */
  readonly children: readonly Annotation[];
}

interface MadeRows {
  readonly byId: ReadonlyMap<string, MadeRow>;
  /** They name the statuses in the rows. */
  readonly statusModels: readonly StatusSet[];
  /** They decide how exactly a row tells its scale. */
  readonly scaleRatios: readonly number[];
}

const madeRows = new WeakMap<OpenDrawing, MadeRows>();

/** Makes the rows of the drawing in front anew. */
export function publish(adapter: Adapter): void {
  publishRows(adapter, false);
}

/** The same after markups changed, and nothing else: the rows of all others stay the very same records. */
export function publishChanged(adapter: Adapter): void {
  publishRows(adapter, true);
}

const awaitingRows = new WeakSet<OpenDrawing>();

/** The page answers input meanwhile. */
const SLICE_MS = 8;

/** Rows wait so long at most for a moment without input or painting. */
const PATIENCE_MS = 100;

/** For thousands that were moved or restyled at once: their rows come once they themselves are on the screen. */
export function publishAfterPaint(adapter: Adapter): void {
  const open = adapter.state.doc;
  if (!open || awaitingRows.has(open)) return;
  awaitingRows.add(open);
  const canBegin = afterPaint().then(() => whileInSight((done) => void idleMoment(PATIENCE_MS).then(done)));
  void canBegin.then(() => {
    awaitingRows.delete(open);
    if (adapter.state.doc !== open) return;
    if (open.pageMoveCarry) publishChanged(adapter);
    else adapter.trackBackgroundWork(publishInPieces(adapter, pauseEvery(SLICE_MS)), "reading");
  });
}

/** For thousands of new or changed markups: their rows are made piece by piece, and shown all at once. */
export async function publishInPieces(adapter: Adapter, pause: () => Promise<void>): Promise<void> {
  const open = adapter.state.doc;
  if (!open) return;
  const { store } = open.drawing;
  const { revision } = store;
  const markups = store.all();
  publishScaleRatios(markups, open.pageScales.values());
  const { statusModels } = hubStore.get();
  const { scaleRatios } = appStore.get();
  const before = madeRows.get(open);
  const known = rowsStillTold(before, statusModels, scaleRatios);
  const made = new Map<string, MadeRow>();
  for (const { markup, belongings } of listed(markups)) {
    await pause();
    // Whoever published meanwhile has shown them all.
    if (adapter.state.doc !== open || madeRows.get(open) !== before) return;
    const children = threadOf(store, markup.id);
    const kept = keptRow(known, markup, children);
    made.set(markup.id, kept ?? { row: markupRow(adapter, markup, belongings), markup, children });
  }
  const all = { byId: made, statusModels, scaleRatios };
  const hasChanged = store.revision !== revision;
  if (!hasChanged && hubStore.get().statusModels === statusModels && !open.pageMoveCarry) {
    showRows(adapter, open, all);
    return;
  }
  madeRows.set(open, all);
  // After a change of a few markups somebody would have published: these are thousands again.
  if (hasChanged && !open.pageMoveCarry) await publishInPieces(adapter, pause);
  else publishChanged(adapter);
}

function showRows(adapter: Adapter, open: OpenDrawing, made: MadeRows): void {
  madeRows.set(open, made);
  const rows = Array.from(made.byId.values(), ({ row }) => row);
  appStore.set({ markups: withRunTotals(rows) });
  if (rows.some(({ run }) => run)) adapter.scheduleRunLabels(rows);
}

function publishRows(adapter: Adapter, keepsOthers: boolean): void {
  const open = adapter.state.doc;
  if (!open) return;
  const carry = open.pageMoveCarry;
  open.pageMoveCarry = null;
  const { store } = open.drawing;
  const markups = store.all();
  publishScaleRatios(markups, open.pageScales.values());
  const { statusModels } = hubStore.get();
  const { scaleRatios } = appStore.get();
  const before = madeRows.get(open);
  const known = keepsOthers && !carry ? rowsStillTold(before, statusModels, scaleRatios) : null;
  const made = new Map<string, MadeRow>();
  for (const { markup, belongings } of listed(markups)) {
    const children = threadOf(store, markup.id);
    made.set(markup.id, keptRow(known, markup, children) ?? { row: newRow(markup, belongings), markup, children });
  }
  showRows(adapter, open, { byId: made, statusModels, scaleRatios });

  function newRow(markup: Annotation, belongings: Belongings): MarkupRow {
    const before = carry?.rows.get(markup.id);
    const isUnchanged = carry?.markups.get(markup.id) === markup || carry?.moved.has(markup.id);
    // Others of its group may have gone with their page, or come back.
    const isAlone = !before?.props?.members && markup.inReplyTo === null && store.childrenOf(markup.id).length === 0;
    if (!before || !isUnchanged || !isAlone) return markupRow(adapter, markup, belongings);
    const { reactions: _, ...row } = before;
    const { replies, reactions } = belongings;
    return { ...row, page: markup.page + 1, replies, ...(reactions.length > 0 && { reactions }) };
  }
}

/** The rows made before, unless all rows would be worded anew. */
function rowsStillTold(
  before: MadeRows | undefined,
  statusModels: MadeRows["statusModels"],
  scaleRatios: MadeRows["scaleRatios"],
): MadeRows["byId"] | null {
  return before?.statusModels === statusModels && before.scaleRatios === scaleRatios ? before.byId : null;
}

function keptRow(
  known: MadeRows["byId"] | null,
  markup: Annotation,
  children: readonly Annotation[],
): MadeRow | undefined {
  const made = known?.get(markup.id);
  return made?.markup === markup && isSameList(made.children, children) ? made : undefined;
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

function threadOf(store: AnnotationStore, id: string): readonly Annotation[] {
  const children = store.childrenOf(id);
  const isDeep = children.some((child) => store.childrenOf(child.id).length > 0);
  if (!isDeep) return children;
  const thread = new Set(children);
  // A set is walked in the order of adding, those added on the way included.
  for (const markup of thread) for (const answer of store.childrenOf(markup.id)) thread.add(answer);
  return [...thread];
}

/** What a thread of answers, or a group, begins with; null for a ring of markups that answer one another. */
function headOf(markup: Annotation, markups: ReadonlyMap<string, Annotation>): Annotation | null {
  const passed = new Set([markup]);
  let head = markup;
  for (;;) {
    const above = head.inReplyTo && markups.get(head.inReplyTo);
    if (!above) return head;
    if (passed.has(above)) return null;
    passed.add(above);
    head = above;
  }
}

/**
 * The markups that have rows, each with all that answers it, its group's members or another answer. One whose head is
 * missing stands for itself.
 */
function listed(markups: readonly Annotation[]): Listed[] {
  const byId = new Map(markups.map((markup) => [markup.id, markup]));
  const replies = new Map<string, MarkupReply[]>();
  const reactions = new Map<string, MarkupReaction[]>();
  const replaced = new Set<string>();
  const rows: Annotation[] = [];
  for (const markup of markups) {
    const { inReplyTo } = markup;
    const head = inReplyTo && byId.has(inReplyTo) ? headOf(markup, byId) : null;
    if (!inReplyTo || !head) {
      if (markup.type !== "unknown" && markup.type !== "redact") rows.push(markup);
    } else if (!isCommentReply(markup)) {
      if (isStruckForReplacement(markup)) replaced.add(inReplyTo);
    } else if (isReaction(markup)) {
      addTo(reactions, inReplyTo, reactionOf(markup), MAX_REACTIONS);
    } else {
      addTo(replies, head.id, replyOf(markup));
    }
  }
  return rows.map((markup) => ({
    markup,
    belongings: {
      replies: inTheirOrder(replies.get(markup.id) ?? []),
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

/** As they were written: what people wrote apart from each other arrives at each of them in another order. */
function inTheirOrder(replies: MarkupReply[]): MarkupReply[] {
  const second = ({ date }: MarkupReply) => Math.floor(Date.parse(date) / 1000); // files and messages tell no more
  return replies.every((reply) => !Number.isNaN(second(reply)))
    ? replies.sort((a, b) => second(a) - second(b))
    : replies;
}

function replyOf({ id, author, createdAt, contents, richContents }: Annotation): MarkupReply {
  const rich = richRunsIfSame(contents, richContents);
  return { id, author: author ?? "", date: isoTime(createdAt), text: contents, ...(rich?.length && { rich }) };
}

function reactionOf({ id, author, createdAt, contents }: Annotation): MarkupReaction {
  return { id, author: author ?? "", date: isoTime(createdAt), emoji: contents.trim() };
}
