import { showToast } from "@app/state/app-store";
import { viewerStore } from "@app/state/viewer-store";

export async function copySelectedText(): Promise<void> {
  const selection = viewerStore.get().textSelection;
  if (selection) await copyText(selection.text);
}

export async function copyText(
  text: string,
  done = "Text copied.",
  refused = "The browser would not let the text be copied.",
): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    showToast(done);
  } catch {
    showToast(refused, "error");
  }
}
