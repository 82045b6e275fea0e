import type { Toast, ToastAction } from "./appState";
import { appStore } from "./appStore";

const PLAIN_MS = 3000;
/** An error and a long sentence take longer to read, and an action to reach. */
const LONG_MS = 6000;
/** Letters that are read in the shorter time. */
const SHORT_TEXT = 45;

let toasts = 0;
let clearing: ReturnType<typeof setTimeout> | undefined;

/** Shows a passing message in place of the one before. With the same action it is that one, which goes on. */
export function showToast(text: string, kind: Toast["kind"] = "info", action?: ToastAction): void {
  clearTimeout(clearing);
  const { toast } = appStore.get();
  const id = action && toast?.action === action ? toast.id : ++toasts;
  appStore.set({ toast: { id, text, kind, ...(action && { action }) } });
  if (action && "lasts" in action) return;
  const isLong = kind === "error" || action || text.length > SHORT_TEXT;
  clearing = setTimeout(() => appStore.set({ toast: null }), isLong ? LONG_MS : PLAIN_MS);
}

/** Takes the message away that offers this, if it is still there. */
export function endOffer(action: ToastAction): void {
  if (appStore.get().toast?.action !== action) return;
  clearTimeout(clearing);
  appStore.set({ toast: null });
}
