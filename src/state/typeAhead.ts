import { isTextEntryTarget } from "../model/shortcuts";
import { appStore } from "./app-store";
import { noteDroppedText, offerDroppedText } from "./droppedTexts";
import { callEngine } from "./engine-access/adapterAccess";

/** Time for a view's code to arrive. */
const MAX_WAIT_MS = 15_000;

let endWait: (() => void) | null = null;

/** Whether a field is about to show that gets what is typed now: no key is a command meanwhile. */
export const isTypedAhead = (): boolean => endWait !== null;

/** As `typeAhead`, for the text of a markup. It gets what was typed even when the person goes elsewhere before the field shows. */
export function typeAheadOn(markup: string, field: string): () => void {
  const withText = (text: string) => {
    const row = appStore.get().markups.find(({ id }) => id === markup);
    return `${row?.contents ?? ""}${text}`;
  };
  const keep = (text: string) => {
    const contents = withText(text);
    callEngine("Changing the markup", (adapter) => adapter.updateMarkups([markup], { contents }));
  };
  const drop = (text: string) => {
    noteDroppedText(markup, [{ text: withText(text) }]);
    offerDroppedText(markup, () => keep(text));
  };
  return typeAhead(field, keep, drop);
}

/**
 * Gives the focus to a field that is about to show, with what was typed until then. Quick fingers neither lose letters
 * nor take up tools by them. Who presses or writes elsewhere meanwhile is left alone, and `keep` gets the text; after
 * Escape `drop` gets it. The answer ends the wait.
 */
export function typeAhead(
  field: string,
  keep: (text: string) => unknown = () => {},
  drop: (text: string) => unknown = () => {},
): () => void {
  endWait?.();
  let text = "";
  let frame = 0;
  const since = performance.now();

  const take = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, target } = event;
    // It has taken the focus by itself, and gets what was typed before this key.
    if (target instanceof HTMLElement && target.matches(field)) return enter(target);
    if (key === "Escape") {
      stop();
      if (text) drop(text);
      return;
    }
    if (isTextEntryTarget(target)) return leave();
    if (ctrlKey || metaKey || altKey) return;
    if (key === "Backspace") text = text.slice(0, -1);
    else if (key.length === 1) text += key;
    else return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const stop = () => {
    cancelAnimationFrame(frame);
    window.removeEventListener("keydown", take, true);
    window.removeEventListener("pointerdown", leave, true);
    endWait = null;
  };
  const leave = () => {
    stop();
    if (text) keep(text);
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
    else if (element || performance.now() - since > MAX_WAIT_MS) leave();
    else frame = requestAnimationFrame(look);
  };
  endWait = leave;
  window.addEventListener("keydown", take, true);
  window.addEventListener("pointerdown", leave, true);
  const shown = document.querySelector<HTMLElement>(field);
  if (shown) enter(shown);
  else look();
  return () => {
    if (endWait === leave) leave();
  };
}
