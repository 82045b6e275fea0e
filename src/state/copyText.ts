import { Emitter } from "@quorvel/core/events/emitter";
import { showToast } from "./app-store/toasts";

const events = new Emitter<{ copied: undefined }>();

/** Markups that were copied stay in the page: whoever keeps them has to know that the clipboard holds something newer. */
export function onCopied(listener: () => void): () => void {
  return events.on("copied", listener);
}

/** To be called by whoever writes to the clipboard without `copyText`. */
export function noteCopied(): void {
  events.emit("copied");
}

/** Puts a text on the clipboard, and tells the person whether the browser let it. */
export async function copyText(
  text: string,
  done = "Text copied.",
  refused = "The browser would not let the text be copied.",
): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    noteCopied();
    showToast(done);
  } catch {
    showToast(refused, "error");
  }
}
