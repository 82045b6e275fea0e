import { showToast } from "./app-store/toasts";

/** Puts a text on the clipboard, and tells the person whether the browser let it. */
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
