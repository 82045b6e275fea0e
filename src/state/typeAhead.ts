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
  return typeAhead(field, { keep, drop });
}

/** Gets what was typed for a field that the person leaves before it shows. */
interface TextOwner {
  readonly keep: (text: string) => unknown;
  /** After Escape. */
  readonly drop: (text: string) => unknown;
}

/** Has the focus in a dialog as soon as that shows. */
export const FIRST_IN_DIALOG = ":is(dialog[open], dialog[open] *):focus";

/** They do something in a field, too: what was typed before them stands there by then. */
const DEEDS = ["Enter", "ArrowUp", "ArrowDown"];

/**
 * Gives the focus to a field that is about to show, with what was typed until then. Quick fingers neither lose letters
 * nor take up tools by them, and Enter does in the field what it would have done a moment later. Who presses or writes
 * elsewhere meanwhile is left alone. The answer ends the wait.
 */
export function typeAhead(field: string, owner?: TextOwner): () => void {
  endWait?.();
  let keys: readonly string[] = [];
  let frame = 0;
  const since = performance.now();
  /** The field in which the person asked for this one isn't meant any more. The text of a markup shows by itself. */
  const before = owner ? null : document.activeElement;
  const isElsewhere = (element: EventTarget | null) => element !== before && isTextEntryTarget(element);

  const take = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, target } = event;
    // It has taken the focus by itself, and gets what was typed before this key.
    if (target instanceof HTMLElement && target.matches(field)) return enter(target);
    if (key === "Escape") {
      stop();
      const text = textOf(keys);
      if (text) owner?.drop(text);
      return;
    }
    if (isElsewhere(target)) return leave();
    if (ctrlKey || metaKey || altKey) return;
    if (key === "Backspace") keys = keys.slice(0, -1);
    else if (key.length === 1 || DEEDS.includes(key)) keys = [...keys, key];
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
    const text = textOf(keys);
    if (text) owner?.keep(text);
  };
  const enter = (element: HTMLElement) => {
    stop();
    element.focus();
    typeInto(element, keys);
  };
  const look = () => {
    const element = document.querySelector<HTMLElement>(field);
    const { activeElement } = document;
    if (element && (element === activeElement || !isElsewhere(activeElement))) enter(element);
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

function textOf(keys: readonly string[]): string {
  return keys.map((key) => (key === "Enter" ? "\n" : key.length === 1 ? key : "")).join("");
}

function typeInto(field: HTMLElement, keys: readonly string[]): void {
  const next = keys.findIndex((key) => key.length > 1);
  const text = (next < 0 ? keys : keys.slice(0, next)).join("");
  // The browser's own command, so that the field and its undo know of the text.
  if (text) document.execCommand("insertText", false, text);
  if (next < 0) return;
  press(field, keys[next]!);
  typeInto(field, keys.slice(next + 1));
}

/** What the browser does by itself after a key, it doesn't do after one that a script sends. */
function press(field: HTMLElement, key: string): void {
  const isLeftToBrowser = field.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  if (!isLeftToBrowser || key !== "Enter") return;
  if (field instanceof HTMLInputElement) field.form?.requestSubmit();
  else if (field.isContentEditable) document.execCommand("insertLineBreak");
  else if (field instanceof HTMLButtonElement) field.click();
}
