/*
 * Passes the text of the current selection to copyText, and does nothing without one.
 */
import { copyText } from "@app/state/copyText";
import { viewerStore } from "@app/state/viewer-store/viewerStore";

export async function copySelectedText(): Promise<void> {
  const selection = viewerStore.get().textSelection;
  if (selection) await copyText(selection.text);
}
