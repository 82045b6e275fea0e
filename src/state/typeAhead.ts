import { isTextEntryTarget } from "../model/shortcuts";

/** Time for a view's code to arrive. */
const MAX_WAIT_MS = 15_000;

let stopWaiting: (() => void) | null = null;

/**
 * Gives the focus to a field that is about to show, with what was typed until then. Quick fingers neither lose letters
 * nor take up tools by them. Who writes in another field meanwhile is left alone. The answer ends the wait.
 */
export function typeAhead(field: string): () => void {
  stopWaiting?.();
  let text = "";
  let frame = 0;
  const since = performance.now();

  const keep = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, target } = event;
    // It has taken the focus by itself, and gets what was typed before this key.
    if (target instanceof HTMLElement && target.matches(field)) return enter(target);
    if (isTextEntryTarget(target) || key === "Escape") return stop();
    if (ctrlKey || metaKey || altKey) return;
    if (key === "Backspace") text = text.slice(0, -1);
    else if (key.length === 1) text += key;
    else return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const stop = () => {
    cancelAnimationFrame(frame);
    window.removeEventListener("keydown", keep, true);
    window.removeEventListener("pointerdown", stop, true);
    stopWaiting = null;
  };
  const enter = (element: HTMLElement) => {
    stop();
    element.focus();
    // The browser's own command, so that the field and its undo know of the text.
    if (text) document.execCommand("insertText", false, text);
  };
  const look = () => {
    const element = document.querySelector<HTMLElement>(field);
    const { activeElement } = document;
    if (element && (element === activeElement || !isTextEntryTarget(activeElement))) enter(element);
    else if (element || performance.now() - since > MAX_WAIT_MS) stop();
    else frame = requestAnimationFrame(look);
  };
  stopWaiting = stop;
  window.addEventListener("keydown", keep, true);
  window.addEventListener("pointerdown", stop, true);
  const shown = document.querySelector<HTMLElement>(field);
  if (shown) enter(shown);
  else look();
  return () => {
    if (stopWaiting === stop) stop();
  };
}
