import type { Toast } from "../app-store/appState";
import { appStore } from "../app-store/appStore";
import { endToast, showToast } from "../app-store/toasts";
import { onNotedSaved } from "./changes";
import type { Drawing } from "./drawing";
import { closeWithDrawing, isSeen } from "./front";

let stopWatching = () => {};

/**
 * Shows a passing message that speaks of this drawing: it ends when another takes its place, and over another it isn't shown at
 * all. Gives the function that ends it before.
 */
export function showToastOf(drawing: Drawing, ...message: Parameters<typeof showToast>): () => void {
  if (!isSeen(drawing)) return () => {};
  stopWatching();
  showToast(...message);
  const toast = appStore.get().toast as Toast;
  const end = () => endToast(toast);
  stopWatching = closeWithDrawing(end);
  return end;
}

/** For what the person asks of a drawing whose pages are being changed. The sentence tells what will be done. */
export function tellOfWait({ changing }: Drawing, sentence: string): void {
  if (changing) showToast(`${sentence} when "${changing.label}" has ended.`);
}

/** For a message that asks to save the drawing: it ends with that, too. */
export function showToastUntilSaved(drawing: Drawing, text: string): void {
  const end = showToastOf(drawing, text);
  const { id } = drawing; // the listener would keep a closed drawing with all its bytes
  const offs = [stopWatching, onNotedSaved((saved) => saved.id === id && end())];
  stopWatching = () => {
    for (const off of offs) off();
  };
}
