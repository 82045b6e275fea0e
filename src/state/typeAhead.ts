/** Time for a view's code to arrive. */
const MAX_WAIT_MS = 3000;

let stopWaiting: (() => void) | null = null;

/**
 * Gives the focus to a field that is about to show, with what was typed until then. Quick fingers neither lose letters
 * nor take up tools by them.
 */
export function typeAhead(field: string, typed = ""): void {
  stopWaiting?.();
  let text = typed;
  let frame = 0;
  const since = performance.now();

  const keep = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey } = event;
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
  const look = () => {
    const element = document.querySelector<HTMLElement>(field);
    if (element && document.activeElement !== element) element.focus();
    if (element && document.activeElement === element) {
      stop();
      // The browser's own command, so that the field and its undo know of the text.
      if (text) document.execCommand("insertText", false, text);
    } else if (performance.now() - since > MAX_WAIT_MS) stop();
    else frame = requestAnimationFrame(look);
  };
  stopWaiting = stop;
  window.addEventListener("keydown", keep, true);
  window.addEventListener("pointerdown", stop, true);
  look();
}
