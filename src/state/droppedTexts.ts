import type { RichTextRun } from "@quorvel/annotations/rich-text/runs/richTextRun";
import type { ToastAction } from "./app-store/appState";
import { endOffer, showToast } from "./app-store/toasts";
import { frontDrawing } from "./drawing/front";

/** What was typed last and not stored, by the id of the markup or reply that it was written for. */
const dropped = new Map<string, readonly RichTextRun[]>();
let offer: { readonly id: string; readonly action: ToastAction } | null = null;

export function droppedText(id: string): readonly RichTextRun[] | null {
  return dropped.get(id) ?? null;
}

/** Remembers the text as long as the page is open. Null: there is nothing to bring back any more. */
export function noteDroppedText(id: string, runs: readonly RichTextRun[] | null): void {
  if (runs) dropped.set(id, runs);
  else dropped.delete(id);
}

/** Tells that Escape dropped a text, and offers to store it all the same. */
export function offerDroppedText(id: string, store: () => void): void {
  const drawing = frontDrawing();
  const run = () => {
    if (frontDrawing() === drawing) store();
    else showToast("Go back to its drawing: the comment has kept what you typed.");
  };
  offer = { id, action: { label: "Keep it", run } };
  showToast("Dropped what you typed.", "info", offer.action);
}

/** Another text is stored in its place, which the dropped one would replace. */
export function endDroppedTextOffer(id: string): void {
  if (offer?.id !== id) return;
  endOffer(offer.action);
  offer = null;
}
