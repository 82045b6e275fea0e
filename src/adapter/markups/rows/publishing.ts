import type { MarkupReaction, MarkupReply, MarkupRow } from "@app/model/markupRow";
import { withRunTotals } from "@app/model/measuring/rules/measuredRuns";
import { withMeasuredMembers } from "@app/model/measuring/rules/totals";
import type { StatusSet } from "@app/model/review-statuses/statusSets";
import { appStore } from "@app/state/app-store/appStore";
import { hubStore } from "@app/state/hubStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { isReaction } from "@quorvel/annotations/model/moves-and-reactions/reactions";
import { richRunsIfSame } from "@quorvel/annotations/rich-text/runs/parseRuns";
import { idleMoment } from "@quorvel/core/events/idleMoment";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { groupBy } from "@quorvel/core/groupBy";
import { isSameList } from "@quorvel/core/isSameList";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import { afterPaint, whileInSight } from "@quorvel/viewer/layers/page-overlays/moments";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { isStruckForReplacement } from "./markupKind";
import { type Belongings, madeAt, markupRow } from "./rowOfMarkup";
import { publishScaleRatios } from "./scaleTexts";

/** Of one markup; more are left out. */
const MAX_REACTIONS = 20_000;

/** A markup that has a row, with all that the row tells of. */
interface Listed {
  readonly markup: Annotation;
  /** The members of its group, and all answers to it, to them and to one another. */
  readonly thread: readonly Annotation[];
}

interface MadeRow extends Listed {
  readonly row: MarkupRow;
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
  for (const entry of listed(markups)) {
    await pause();
    // Whoever published meanwhile has shown them all.
    if (adapter.state.doc !== open || madeRows.get(open) !== before) return;
    const row = () => markupRow(adapter, entry.markup, belongingsOf(entry));
    made.set(entry.markup.id, keptRow(known, entry) ?? { ...entry, row: row() });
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
  const measured = withMeasuredMembers(rows);
  appStore.set({ markups: withRunTotals(rows, measured) });
  if (measured.some(({ run }) => run)) adapter.scheduleRunLabels(measured);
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
  for (const entry of listed(markups)) {
    made.set(entry.markup.id, keptRow(known, entry) ?? { ...entry, row: newRow(entry.markup, belongingsOf(entry)) });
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

function keptRow(known: MadeRows["byId"] | null, { markup, thread }: Listed): MadeRow | undefined {
  const made = known?.get(markup.id);
  return made?.markup === markup && isSameList(made.thread, thread) ? made : undefined;
}

/** The rows of a drawing that isn't open yet. */
export function publishPreview(adapter: Adapter, markups: readonly Annotation[]): void {
  const rows = listed([...new Map(markups.map((markup) => [markup.id, markup])).values()]).flatMap((entry) => {
    try {
      return [markupRow(adapter, entry.markup, belongingsOf(entry))];
    } catch (error) {
      console.error("a markup of the preview could not be listed", error);
      return [];
    }
  });
  appStore.set({ markups: rows });
}

const NO_THREAD: readonly Annotation[] = [];

/** All but what belongs to another markup. One whose head is missing stands for itself. */
function listed(markups: readonly Annotation[]): Listed[] {
  const ids = new Set(markups.map(({ id }) => id));
  const parentOf = ({ inReplyTo }: Annotation) => (inReplyTo && ids.has(inReplyTo) ? inReplyTo : null);
  const children = groupBy(markups, parentOf);
  const heads = new Map<Annotation, Annotation>();
  const belongs = (parent: Annotation, head: Annotation) => {
    for (const child of children.get(parent.id) ?? []) heads.set(child, head);
  };
  for (const markup of markups) if (parentOf(markup) === null) belongs(markup, markup);
  // A map is walked in the order of adding, those added on the way included. Markups that answer one another in a ring
  // are never come to, and have rows of their own.
  for (const [markup, head] of heads) belongs(markup, head);
  const threads = groupBy(markups, (markup) => heads.get(markup) ?? null);
  return markups
    .filter((markup) => !heads.has(markup) && markup.type !== "unknown" && markup.type !== "redact")
    .map((markup) => ({ markup, thread: threads.get(markup) ?? NO_THREAD }));
}

function belongingsOf({ markup: { id }, thread }: Listed): Belongings {
  const [answers, members] = [thread.filter(isCommentReply), thread.filter((markup) => !isCommentReply(markup))];
  const reactions = answers.filter((answer) => isReaction(answer) && answer.inReplyTo === id);
  return {
    replies: inTheirOrder(answers.filter((answer) => !isReaction(answer) && !isMark(answer)).map(replyOf)),
    reactions: reactions.slice(0, MAX_REACTIONS).map(reactionOf),
    members,
    headsReplacement: members.some((member) => member.inReplyTo === id && isStruckForReplacement(member)),
  };
}

/** In other programs people tick comments off for themselves, which says nothing to anybody. */
function isMark(answer: Annotation): boolean {
  return answer.type === "text" && answer.stateModel === "Marked" && answer.state !== null;
}

/** As they were written: what people wrote apart from each other arrives at each of them in another order. */
function inTheirOrder(replies: MarkupReply[]): MarkupReply[] {
  const second = ({ date }: MarkupReply) => Math.floor(Date.parse(date) / 1000); // files and messages tell no more
  return replies.every((reply) => !Number.isNaN(second(reply)))
    ? replies.sort((a, b) => second(a) - second(b))
    : replies;
}

function replyOf(reply: Annotation): MarkupReply {
  const { id, author, contents, richContents } = reply;
  const rich = richRunsIfSame(contents, richContents);
  return { id, author: author ?? "", date: madeAt(reply), text: contents, ...(rich?.length && { rich }) };
}

function reactionOf(reaction: Annotation): MarkupReaction {
  const { id, author, contents } = reaction;
  return { id, author: author ?? "", date: madeAt(reaction), emoji: contents.trim() };
}
