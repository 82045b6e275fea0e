import type { Toast, ToastAction, ToastChoice, ToastMenu } from "./appState";
import { appStore } from "./appStore";

const PLAIN_MS = 3000;
/** An error and a long sentence take longer to read, and an action to reach. */
const LONG_MS = 6000;
/** Letters that are read in the shorter time. */
const SHORT_TEXT = 45;

let toasts = 0;
let clearing: ReturnType<typeof setTimeout> | undefined;
/** The last toast that the next one has to say, too. */
let remark = 0;

/** Shows a passing message in place of the one before. With the same action it is that one, which goes on. */
export function showToast(text: string, kind: Toast["kind"] = "info", action?: ToastAction): void {
  clearTimeout(clearing);
  const { toast } = appStore.get();
  const id = action && toast?.action === action ? toast.id : ++toasts;
  const whole = toast && toast.id === remark ? `${text} ${toast.text}` : text;
  appStore.set({ toast: { id, text: whole, kind, ...(action && { action }) } });
  if (action && ("lasts" in action || "comesBack" in action)) return;
  const isLong = kind === "error" || action || whole.length > SHORT_TEXT;
  clearing = setTimeout(() => appStore.set({ toast: null }), isLong ? LONG_MS : PLAIN_MS);
}

/** For what nobody has asked about: it waits until no other message is there, which may say or offer more. */
export function showToastAfterwards(text: string | (() => string), kind?: Toast["kind"]): void {
  const show = () => {
    const { toast } = appStore.get();
    if (toast && !(toast.action && "comesBack" in toast.action)) return;
    stop();
    showToast(typeof text === "string" ? text : text(), kind);
  };
  const stop = appStore.subscribe(show);
  show();
}

/**
 * For what the person has to decide, however long they take: other messages only take its place for their time. Gives the
 * function that ends it without an answer.
 */
export function askUntilAnswered(text: string, label: string, choices: readonly ToastChoice[]): () => void {
  const end = () => {
    stop();
    endOffer(action);
  };
  const answer = (run: () => void) => () => {
    end();
    run();
  };
  const items = choices.map((choice) => ({ ...choice, run: answer(choice.run) }));
  const action: ToastMenu = { label, items, comesBack: true };
  const show = () => {
    if (!appStore.get().toast) showToast(text, "info", action);
  };
  const stop = appStore.subscribe(show);
  show();
  return end;
}

/** For what the person should know of work that isn't done yet: the message at its end says this, too. */
export function showRemark(text: string): void {
  showToast(text);
  remark = toasts;
}

/** Takes the message away that offers this, if it is still there. */
export function endOffer(action: ToastAction): void {
  const { toast } = appStore.get();
  if (toast?.action === action) endToast(toast);
}

/** For a message that lasts, of what others did: the person may be away, and has time to read it once they are back. */
export function endOfferOnceSeen(action: ToastAction): void {
  const away = new AbortController();
  const seen = () => {
    away.abort();
    setTimeout(() => endOffer(action), LONG_MS);
  };
  for (const sign of ["pointermove", "pointerdown", "keydown"])
    window.addEventListener(sign, seen, { signal: away.signal, capture: true });
}

/** Takes this message away, if it is still there. */
export function endToast(toast: Toast): void {
  if (appStore.get().toast !== toast) return;
  clearTimeout(clearing);
  appStore.set({ toast: null });
}
