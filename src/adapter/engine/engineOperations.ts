import { EngineNotReadyError } from "@app/state/app-store/engineNotReady";
import type { BackgroundWork, EngineOperations, MarkupComment } from "@app/state/engine-access/operations/engine";
import { markupAsSeen } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { copyableMarkupsXfdf } from "@quorvel/tools/editing/markupOperations";
import { groupHead, groupMembers, isCommentReply } from "@quorvel/tools/selection/markupSelection";
import { markedUpright } from "../tools/eraser-and-placing/rescaleMarkups";
import type { Adapter } from "./adapter";
import { MARKUP_PARTS, requireEngine } from "./engineParts";
import type { InnerEngineOperations } from "./innerOperations";

const MAX_COMMENTS = 20_000;
/** How long after a press the page's own shortcuts leave its key alone. */
const HANDLED_KEY_MS = 50;

export function engineOperations(adapter: Adapter): EngineOperations & InnerEngineOperations {
  const { state } = adapter;
  const members = (id: string) => (state.doc?.mk ? groupMembers(state.doc.mk.store, id) : []);

  return {
    mount(host) {
      state.host = host;
      if (state.viewer) host.append(state.viewer.element); // it outlives the view that it was made for
    },
    unmount() {
      state.host = null;
    },

    requireEngine,
    needDoc() {
      requireEngine("viewer");
      if (!state.doc || !state.viewer) throw new Error("no drawing is open");
      return state.doc;
    },
    mk(open) {
      if (open.mk) return open.mk;
      requireEngine(...MARKUP_PARTS);
      const detail = "markup was not started for this drawing; reopen it";
      throw new EngineNotReadyError("@quorvel-engine/annotations", detail);
    },

    engineHandles() {
      const { viewer, doc } = state;
      if (!viewer || !doc) return null;
      const { backend, drawing, text, seenText, mk } = doc;
      return { viewer, backend, bytes: drawing.bytes, text, seenText, markup: mk, data: MARKUP_DATA_KEYS };
    },
    requireMarkupEngine() {
      const markup = adapter.engineHandles()?.markup;
      if (!markup) throw new Error("Open a drawing first.");
      return markup;
    },

    trackBackgroundWork: (work, kind) => track(state.background, work, kind),
    hasBackgroundWork: (kind) => running(state.background, kind).length > 0,
    settleBackgroundWork: (kind) => settle(state.background, kind),

    asOneHistoryStep(change, rejoin) {
      const history = state.doc?.mk?.history;
      if (!history || state.isOneHistoryStep) return change();
      const release = history.hold(rejoin ? { rejoin } : {});
      state.isOneHistoryStep = true;
      try {
        return change();
      } finally {
        state.isOneHistoryStep = false;
        release();
      }
    },

    groupRootId: (id) => (state.doc?.mk && groupHead(state.doc.mk.store, id)?.id) ?? id,
    withoutDataKeys(id, keys) {
      const markup = adapter.requireMarkupEngine().store.get(id);
      if (!markup) return null;
      const group = members(id);
      const sheet = adapter.readerSpace(markup.page + 1);
      const stored = (group.length > 0 ? group : [markup]).map((member) => state.stampPictures.pictured(member));
      const shape = sheet ? stored.map((member) => markupAsSeen(member, sheet)) : stored;
      return copyableMarkupsXfdf(shape.map((member) => markedUpright(withoutKeys(member, keys))));
    },
    statusDataKeys() {
      const { status, history, statuses } = MARKUP_DATA_KEYS;
      return state.doc ? [status, history, statuses] : [statuses];
    },
    markupComments: () => commentsOf(state.doc?.mk?.store.all() ?? []),
    toolsJustHandledKey(key) {
      const last = state.lastHandledKey;
      return last?.key === key && performance.now() - last.time < HANDLED_KEY_MS;
    },
  };
}

function withoutKeys(markup: Annotation, keys: readonly string[]): Annotation {
  const data = Object.fromEntries(Object.entries(markup.data).filter(([key]) => !keys.includes(key)));
  return { ...markup, data };
}

function commentsOf(markups: readonly Annotation[]): MarkupComment[] {
  const comments: MarkupComment[] = [];
  for (const markup of markups) {
    if (comments.length === MAX_COMMENTS) break;
    const { id, inReplyTo, page, contents } = markup;
    if (contents && !isCommentReply(markup)) comments.push({ id, root: inReplyTo ?? id, page, contents });
  }
  return comments;
}

/** Work that runs behind the adapter, until it has settled. */
type RunningWork = Map<Promise<void>, BackgroundWork>;

/** A failure is its owner's to report. */
function track(running: RunningWork, work: Promise<unknown>, kind: BackgroundWork): void {
  const settled: Promise<void> = work.then(
    () => {},
    () => {},
  );
  running.set(settled, kind);
  void settled.then(() => running.delete(settled));
}

function running(work: RunningWork, kind?: BackgroundWork): Promise<void>[] {
  return [...work].filter(([, other]) => !kind || other === kind).map(([settled]) => settled);
}

/** Waits for what is added meanwhile, too. */
async function settle(work: RunningWork, kind?: BackgroundWork): Promise<void> {
  for (let left = running(work, kind); left.length > 0; left = running(work, kind)) {
    await Promise.all(left);
    for (const settled of left) work.delete(settled);
  }
}
