import { editsText, isTextEntryTarget } from "@app/model/shortcuts/shortcutKeys";
import { appStore } from "./app-store/appStore";
import { noteDroppedText, offerDroppedText } from "./droppedTexts";
import { callEngine } from "./engine-access/adapterAccess";

/** Time for a view's code to arrive. */
const MAX_WAIT_MS = 15_000;

let endWait: (() => void) | null = null;
let holds = 0;

/** Whether something is about to show that gets what is typed now: no key is a command meanwhile. */
export const isTypedAhead = (): boolean => holds > 0 || endWait !== null;

/** For whoever keeps what is typed by itself, until the answer is called. */
export function claimKeys(): () => void {
  holds++;
  return () => {
    holds--;
  };
}

/** Keeps what is typed until the answer is called. It goes to what has the focus by then, unless the person gives up. */
export function holdKeys(typed: readonly KeyboardEvent[] = []): () => void {
  let keys = typed;
  const hold = (event: KeyboardEvent) => {
    if (event.key === "Escape") drop();
    if (!canWait(event) && !SIDEWAYS.includes(event.key)) return;
    keys = [...keys, event];
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const drop = () => {
    keys = [];
  };
  const release = claimKeys();
  window.addEventListener("keydown", hold, true);
  window.addEventListener("pointerdown", drop, true);
  return () => {
    release();
    window.removeEventListener("keydown", hold, true);
    window.removeEventListener("pointerdown", drop, true);
    pressAnew(keys);
  };
}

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

/** Has the focus in a dialog as soon as that shows what it reads first. */
export const FIRST_IN_DIALOG = ":is(dialog[open]:not([data-reading]), dialog[open]:not([data-reading]) *):focus";

/** They do something in a field, too: what was typed before them stands there by then. */
const DEEDS = ["Enter", "ArrowUp", "ArrowDown"];
/** In a field they only move the caret, which a script can't do by a key. */
const SIDEWAYS = ["ArrowLeft", "ArrowRight"];

function canWait({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return !(ctrlKey || metaKey || altKey) && (key.length === 1 || DEEDS.includes(key));
}

/**
 * Gives the focus to a field that is about to show, with what was typed until then. Quick fingers neither lose letters
 * nor take up tools by them, and Enter does in the field what it would have done a moment later. What follows it goes to
 * what that brings. Who presses or writes elsewhere meanwhile is left alone. The answer ends the wait.
 */
export function typeAhead(field: string, owner?: TextOwner): () => void {
  endWait?.();
  let keys: readonly KeyboardEvent[] = [];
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
    if (key === "Backspace" && !(ctrlKey || metaKey || altKey)) keys = keys.slice(0, -1);
    else if (canWait(event) || (SIDEWAYS.includes(key) && keys.some(isEnter))) keys = [...keys, event];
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
    if (editsText(element)) typeInto(element, keys);
    else pressAnew(keys);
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

const isEnter = ({ key }: KeyboardEvent) => key === "Enter";

function textOf(keys: readonly KeyboardEvent[]): string {
  return keys.map(({ key }) => (key === "Enter" ? "\n" : key.length === 1 ? key : "")).join("");
}

function typeInto(field: HTMLElement, keys: readonly KeyboardEvent[]): void {
  const next = keys.findIndex(({ key }) => key.length > 1);
  write(textOf(next < 0 ? keys : keys.slice(0, next)));
  if (next < 0) return;
  press(field, keys[next]!);
  const rest = keys.slice(next + 1);
  if (!isEnter(keys[next]!)) typeInto(field, rest);
  else if (rest.length > 0) passOn(field, rest);
}

/** A field whose Enter can't be followed yet says that it is busy. */
function passOn(field: HTMLElement, keys: readonly KeyboardEvent[]): void {
  const since = performance.now();
  const end = holdKeys(keys);
  const look = () => {
    const isBusy = field.isConnected && field.ariaBusy === "true" && performance.now() - since < MAX_WAIT_MS;
    if (isBusy) requestAnimationFrame(look);
    else end();
  };
  requestAnimationFrame(look);
}

/** Each key goes to what has the focus after the one before it. */
export function pressAnew(keys: readonly KeyboardEvent[]): void {
  for (const key of keys) press(document.activeElement ?? document.body, key);
}

const CARET_STEPS: Readonly<Record<string, readonly [direction: string, unit: string]>> = {
  ArrowLeft: ["left", "character"],
  ArrowRight: ["right", "character"],
  Home: ["backward", "lineboundary"],
  End: ["forward", "lineboundary"],
};

/** What the browser does by itself after a key, it doesn't do after one that a script sends. */
function press(target: Element, typed: KeyboardEvent): void {
  const { key } = typed;
  const isLeftToBrowser = target.dispatchEvent(new KeyboardEvent("keydown", typed));
  const isCommand = typed.metaKey || (typed.ctrlKey && !typed.altKey); // AltGr is both
  if (!isLeftToBrowser) return;
  if (isCommand) {
    if (key.toLowerCase() === "a" && editsText(target)) document.execCommand("selectAll");
  } else if (key === "Tab") focusBeside(target, typed.shiftKey ? -1 : 1);
  else if (key.length === 1 && editsText(target)) write(key);
  else if (key === "Backspace" && editsText(target)) document.execCommand("delete");
  else if (key === "Delete" && editsText(target)) document.execCommand("forwardDelete");
  else if (key in CARET_STEPS && editsText(target)) {
    getSelection()?.modify(typed.shiftKey ? "extend" : "move", ...CARET_STEPS[key]!);
  } else if (key === "Enter" && target instanceof HTMLInputElement) target.form?.requestSubmit();
  else if (key === "Enter" && editsText(target)) document.execCommand("insertLineBreak");
  else if ((key === "Enter" || key === " ") && target instanceof HTMLElement && target.matches("button, input"))
    target.click();
}

const FOCUSABLE = "a[href], button, input, select, textarea, [contenteditable], [tabindex]";

/** What is written in the next field replaces what stands there. */
function focusBeside(element: Element, step: number): void {
  const places = [...(element.closest("dialog") ?? document).querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (place) => place === element || (place.tabIndex >= 0 && !place.matches(":disabled") && place.checkVisibility()),
  );
  const next = places[places.indexOf(element as HTMLElement) + step];
  next?.focus();
  if (next instanceof HTMLInputElement && editsText(next)) next.select();
}

/** The browser's own command, so that the field and its undo know of the text. */
function write(text: string): void {
  if (text) document.execCommand("insertText", false, text);
}
