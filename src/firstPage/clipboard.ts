import { copyableMarkupsXfdf, pasteXfdf } from "@quorvel/tools/editing/markupOperations";
import { isTextEntryTarget } from "../model/shortcuts";
import { deleteSelected } from "./edits";
import type { OpenDrawing } from "./openDrawing";

/** Lets the keys for copying, cutting and pasting work on the selected markups or text until the signal ends it. */
export function followClipboardKeys(drawing: OpenDrawing, signal: AbortSignal): void {
  const { selection, select, store, history, viewer, document } = drawing;
  const copy = (event: ClipboardEvent) => {
    const text = selection.size > 0 ? copyableMarkupsXfdf(selection.annotations) : select.text;
    if (isTextEntryTarget(event.target) || !text) return;
    event.clipboardData?.setData("text/plain", text);
    event.preventDefault();
    if (event.type === "cut") deleteSelected(drawing);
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
