import { copyableMarkupsXfdf, deleteMarkups, isCopyable, pasteXfdf } from "@quorvel/tools/editing/markupOperations";
import { groupMembers } from "@quorvel/tools/selection/markupSelection";
import { isTextEntryTarget } from "../model/shortcuts";
import type { OpenDrawing } from "./openDrawing";

/** Lets the keys for copying, cutting and pasting work on the selected markups or text until the signal ends it. */
export function followClipboardKeys(drawing: OpenDrawing, signal: AbortSignal): void {
  const { selection, select, store, history, viewer, document } = drawing;
  const copy = (event: ClipboardEvent) => {
    const markups = selection.annotations.filter(isCopyable);
    const text = markups.length > 0 ? copyableMarkupsXfdf(markups) : select.text;
    if (isTextEntryTarget(event.target) || !text) return;
    event.clipboardData?.setData("text/plain", text);
    event.preventDefault();
    if (event.type !== "cut") return;
    // What couldn't be pasted again stays, and the rest of its group with it.
    const ids = markups.map(({ id }) => id).filter((id) => groupMembers(store, id).every(isCopyable));
    deleteMarkups(store, ids);
    history.flush();
  };
  const paste = (event: ClipboardEvent) => {
    if (isTextEntryTarget(event.target)) return;
    const page = viewer.currentPage;
    const text = event.clipboardData?.getData("text/plain") ?? "";
    const pasted = pasteXfdf(store, text, { page, geometry: document.geometry(page) });
    history.flush();
    if (pasted.length > 0) selection.set(pasted.map(({ id }) => id));
  };
  window.addEventListener("copy", copy, { signal });
  window.addEventListener("cut", copy, { signal });
  window.addEventListener("paste", paste, { signal });
}
