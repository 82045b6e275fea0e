import { appStore } from "@app/state/app-store/appStore";
import { onDrawingChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { pageTextHooks, redactionCheckHooks } from "@app/state/engine-access/hooks/commandHooks";
import { redrawPageOverlay } from "../contentHandle";
import { bringBackTyping, followTextEditor, typedOn } from "../edit-commands/textEditor";
import { bringBackCheck, leftAfterCheck } from "../redaction-check/runRedactionCheck";
import { isRedactionMark } from "../redaction-marks/marks";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { forgetReadTexts, forgetRedactionMarks, syncRedactionMarks } from "../redaction-marks/shownMarks";

/** Keeps what is known of redaction and chosen content to the drawing in front. Gives the function that ends it. */
export function watchMarkups(): () => void {
  pageTextHooks.typedOn = typedOn;
  pageTextHooks.bringBack = (drawing, typed) => void bringBackTyping(drawing, typed);
  redactionCheckHooks.leftIn = leftAfterCheck;
  redactionCheckHooks.bringBack = (drawing, left) => void bringBackCheck(drawing, left);
  let last: Drawing | null = null;
  let pageIds: readonly string[] = [];
  const followPages = (drawing: Drawing) => {
    // What is chosen only knows the number of its page: another one may have that now.
    if (drawing.pageIds !== pageIds) pageEditStore.set({ selected: null, path: null, snip: null });
    pageIds = drawing.pageIds;
    followTextEditor(drawing);
  };
  let stopListening = () => {};
  const follow = (drawing: Drawing | null) => {
    stopListening();
    stopListening = () => {};
    // While its pages change, a drawing is away for a moment.
    if (drawing && drawing !== last) forgetRedactionMarks();
    else if (drawing) forgetReadTexts();
    // Its objects have other names when it is back.
    if (!drawing) pageEditStore.set({ selected: null, path: null });
    if (!drawing) return;
    last = drawing;
    let isDue = false;
    stopListening = drawing.store.events.on("change", ({ added, modified, removed }) => {
      const isMarked = [added, removed].some((markups) => markups.some(isRedactionMark));
      if (isDue || (!isMarked && !modified.some(({ after }) => isRedactionMark(after)))) return;
      isDue = true;
      queueMicrotask(() => {
        isDue = false;
        if (frontDrawing() === drawing) syncRedactionMarks();
      });
    });
    syncRedactionMarks();
    followPages(drawing);
  };

  let { tool, doc } = appStore.get();
  const followState = () => {
    const now = appStore.get();
    if (now.doc !== doc) {
      doc = now.doc;
      if (doc.phase === "empty" && last) {
        last = null;
        forgetRedactionMarks();
      }
    }
    if (now.tool === tool) return;
    tool = now.tool;
    const { editing, snip } = pageEditStore.get();
    const keepsEditor = tool === "addText" || tool === "contentEdit";
    pageEditStore.set({
      ...{ selected: null, path: null },
      ...{ editing: keepsEditor ? editing : null, snip: tool === "snip" ? snip : null },
    });
  };
  let shown = pageEditStore.get();
  // The tools outline what is chosen, the snip, and all texts but the one in the text field.
  const followOutlines = () => {
    const before = shown;
    shown = pageEditStore.get();
    for (const key of ["selected", "path", "snip", "editing"] as const) {
      if (before[key] === shown[key]) continue;
      for (const state of [before[key], shown[key]]) if (state) redrawPageOverlay(state.page);
    }
  };
  const offs = [
    pageEditStore.subscribe(followOutlines),
    onFrontChange(({ drawing }) => follow(drawing)),
    onDrawingChange((drawing) => drawing === frontDrawing() && followPages(drawing)),
    appStore.subscribe(followState),
  ];
  follow(frontDrawing());
  return () => {
    stopListening();
    for (const off of offs) off();
  };
}
