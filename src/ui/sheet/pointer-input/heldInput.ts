import { REST_MS, stayAtWork, stopWriting } from "@app/drawings/opening/openInTurn";
import { activeDrawing } from "@app/drawings/tabs/showing";
import { showsDrawing } from "@app/model/hub/routes";
import { matchShortcut } from "@app/model/shortcuts/overrides";
import { canMeanText, editsText, isTextEntryTarget, keyFromEvent } from "@app/model/shortcuts/shortcutKeys";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { hubStore } from "@app/state/hubStore";
import { startTextEdit, textEditState } from "@app/state/textEditing";
import { claimKeys, pressAnew } from "@app/state/typeAhead";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { builtInCommandOf, needsNoDrawing, shortcutCommands } from "@app/ui/menus/commands/shortcuts";
import { isDialogBegun } from "@app/widgets/dialog-shell/begunDialog";
import { accessibleFieldLabel } from "@app/widgets/view-aids/dialogFocus";
import { drawingPlace } from "@app/widgets/view-aids/drawingPlace";
import { snapshotView } from "@app/widgets/view-aids/viewCover";
import { wait } from "@quorvel/core/events/wait";
import { afterPaint } from "@quorvel/viewer/layers/page-overlays/moments";

/** Questions of the work are answered meanwhile, or it would wait for ever, and whoever started it may call it off. */
const OPEN_DIALOGS = 'dialog[data-outlives-drawing], dialog[aria-describedby], [role="alertdialog"]';
/** Another drawing can be chosen: it comes when the work is done. What a message offers names its drawing. */
const OPEN_PLACES = `.tabs-bar, .toast, ${OPEN_DIALOGS}`;
const STAGE = ".stage";
/** Controls that wait for the drawing. */
const OFF = ":disabled";
/** Whoever presses with them draws nothing. */
const LOOKING_TOOLS: readonly string[] = ["select", "pan"];
const PRESS_ENDS = ["pointerup", "pointercancel"];
const PRESSES = [
  "pointerdown",
  "pointermove",
  ...PRESS_ENDS,
  "mousedown",
  "mouseup",
  "click",
  "dblclick",
  "contextmenu",
  "wheel",
];
/** They can't be given to anybody later. */
const DROPPED = ["cut", "dragstart", "drop"];
const MODIFIERS = ["Control", "Shift", "Alt", "AltGraph", "Meta"];

/** Work waits no longer than this for people who draw or write without a rest. */
const MOST_WAIT_MS = 15_000;
/** Work that hangs must not take the window with it. */
const MOST_HOLD_MS = 60_000;
/** A drawing that comes sooner does so without a flicker. */
const PALE_AFTER_MS = 300;
/** Until the field that somebody typed in is there again. */
const MOST_FRAMES = 30;

const pressed = new Set<number>();
let lastKeyAt = Number.NEGATIVE_INFINITY;
let held: HeldInput | null = null;
let holders = 0;
let lastHold: Promise<void> = Promise.resolve();

/** Notes whether somebody is in the midst of a stroke or a word. Returns the function that ends it. */
export function followHands(): () => void {
  const listening = new AbortController();
  const on = (type: string, listener: (event: never) => void) =>
    window.addEventListener(type, listener as EventListener, { capture: true, signal: listening.signal });
  on("pointerdown", (event: PointerEvent) => {
    pressed.add(event.pointerId);
    const isDrawing = isMeant(event, STAGE) && !LOOKING_TOOLS.includes(appStore.get().tool);
    stayAtWork(isDrawing ? "drawing" : null);
  });
  for (const end of PRESS_ENDS) on(end, ({ pointerId }: PointerEvent) => void pressed.delete(pointerId));
  // Nobody hears of a press that ends outside the window.
  on("pointermove", ({ pointerId, buttons }: PointerEvent) => void (buttons === 0 && pressed.delete(pointerId)));
  on("keydown", (event: KeyboardEvent) => {
    lastKeyAt = performance.now();
    stayAtWork(isTextOfDrawing(event) ? "text" : null);
  });
  on("blur", ({ target }: FocusEvent) => target === window && stopWriting());
  return () => {
    listening.abort();
    pressed.clear();
  };
}

/**
 * For work that has another drawing in front for a moment. The person goes on to see theirs, and gets back what they had in
 * hand; what they do meanwhile is done to it when the answer is called.
 */
export async function holdInput(): Promise<() => void> {
  await lastHold;
  const start = performance.now();
  while (isAtWork() && performance.now() - start < MOST_WAIT_MS) await wait(50);
  return hold();
}

function hold(isForNext = false): () => void {
  holders++;
  held ??= new HeldInput(isForNext);
  return () => {
    holders--;
    if (holders > 0 || !held) return;
    const ended = held;
    held = null;
    lastHold = ended
      .giveBack()
      .catch((error) => console.error("What was done meanwhile could not be done again:", error));
  };
}

/**
 * For when the person has chosen another drawing and the former one is still in front, which gets nothing more. All is for the
 * next one: of a text that was begun, no letter may be lost or taken for a command.
 */
export async function holdForNext(isAtOnce: boolean): Promise<() => void> {
  await lastHold;
  // Work goes from drawing to drawing, and gives all back at its end.
  if (isAtOnce && held?.isForNext === false) return () => {};
  if (activeDrawing() === frontDrawing()) {
    held?.end(); // the person has come back, or went where work was
    held = null;
    return () => {};
  }
  held?.leave();
  return hold(true);
}

/** In the home area and in dialogs about files, people may be asking for another drawing. */
function isTextOfDrawing(event: KeyboardEvent): boolean {
  const isCommand = event.key === "Enter" && isMeant(event, ".command-search");
  const isText = editsText(event.target) && canMeanText(event) && event.key !== "Escape" && !isCommand;
  if (!isText || !showsDrawing(hubStore.get().route)) return false;
  // What comes from outside waits for a dialog in which something was begun.
  return !isMeant(event, "dialog[data-outlives-drawing]") && !isDialogBegun();
}

function isAtWork(): boolean {
  if (pressed.size > 0) return true;
  const isWriting = textEditState().id !== null || editsText(document.activeElement);
  return isWriting && performance.now() - lastKeyAt < REST_MS;
}

interface HeldPress {
  readonly event: MouseEvent;
  /** Null for what lies there on the sheet. */
  readonly target: EventTarget | null;
}

class HeldInput {
  readonly #hand = new Hand();
  #cover: HTMLElement | null;
  readonly #listening = new AbortController();
  readonly #releaseKeys = claimKeys();
  #held: (KeyboardEvent | ClipboardEvent | HeldPress)[] = [];
  /** A press ends where it began, also when that was before. */
  #isPressHeld = false;
  /** Where the latest press began. */
  #pressBegan: EventTarget | null = null;
  /** What a press is done to again gets all of its drag, as with a captured pointer. */
  #pressed: EventTarget | null = null;
  readonly #unfollow = onFrontChange(() => this.isForNext && this.#cover?.remove());
  readonly #limit = setTimeout(() => {
    if (this.isForNext) return; // whoever doesn't want to wait chooses the former drawing again
    this.#held = [];
    this.end();
  }, MOST_HOLD_MS);
  isForNext: boolean;

  constructor(isForNext: boolean) {
    this.isForNext = isForNext;
    this.#cover = isForNext ? paleSheet() : coverSheet();
    const options = { capture: true, passive: false, signal: this.#listening.signal };
    window.addEventListener("keydown", (event) => this.#holdKey(event), options);
    window.addEventListener("paste", (event) => this.#holdPaste(event), options);
    for (const type of PRESSES) window.addEventListener(type, (event) => this.#holdPress(event as MouseEvent), options);
    for (const type of DROPPED)
      window.addEventListener(type, (event) => !isMeant(event, OPEN_PLACES) && stop(event), options);
  }

  /** The person goes to another drawing: what was held isn't for that one. */
  leave(): void {
    this.#held = [];
    this.#cover?.remove();
    this.#cover = paleSheet();
    this.isForNext = true;
  }

  /** While the next drawing is being opened, the rest of the window is there for people, but for what waits for it, too. */
  #isBesideComing(event: Event): boolean {
    return this.isForNext && !frontDrawing() && !isMeant(event, `${STAGE}, ${OFF}`);
  }

  #holdKey(event: KeyboardEvent): void {
    if (event.isComposing || event.key === "Process") return; // the field has the letters in any case
    const isForField = isMeant(event, OPEN_DIALOGS) || (editsText(event.target) && this.#isBesideComing(event));
    if ((isForField && canMeanText(event)) || isOpenCommand(event)) return;
    if (keyFromEvent(event) === "Ctrl+V") event.stopImmediatePropagation();
    else stop(event);
    if (!MODIFIERS.includes(event.key)) this.#held.push(event);
  }

  /** What is in the clipboard can be read only now. */
  #holdPaste(event: ClipboardEvent): void {
    if (isMeant(event, OPEN_PLACES)) return;
    stop(event);
    const clipboardData = new DataTransfer();
    for (const type of ["text/plain", "text/html"])
      clipboardData.setData(type, event.clipboardData?.getData(type) ?? "");
    this.#held.push(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  }

  #holdPress(event: MouseEvent): void {
    const { type, target, buttons, isTrusted } = event;
    if (type === "click" && !isTrusted) return; // the application begins a download
    if (type === "wheel" && !isMeant(event, STAGE)) return; // a list may scroll
    if (type === "pointerdown" || (buttons === 0 && ["pointermove", "wheel"].includes(type)))
      this.#isPressHeld = !isMeant(event, OPEN_PLACES) && !this.#isBesideComing(event);
    if (!this.#isPressHeld) return;
    stop(event);
    this.#held.push({ event, target: isMeant(event, STAGE) ? null : target });
    if (type === "pointerdown") this.#pressBegan = target;
    // The browser sends no click to what is off by now.
    if (type === "pointerup" && target === this.#pressBegan && isMeant(event, `${OFF}:not(fieldset)`))
      this.#held.push({ event: new MouseEvent("click", event), target });
  }

  async giveBack(): Promise<void> {
    try {
      if (!this.isForNext) await this.#hand.takeUp();
    } finally {
      this.end();
    }
    if (activeDrawing() !== frontDrawing()) return; // the person has gone on
    // What was typed after a press on something that has gone was for that, and no command.
    let isPressLost = false;
    for (const held of this.#held) {
      if ("event" in held) {
        const isDone = this.#pressAgain(held);
        if (held.event.type === "pointerdown") isPressLost = !isDone;
      } else if (isPressLost) continue;
      else if (held instanceof KeyboardEvent) pressAnew([held]);
      else pasteAgain(held);
    }
  }

  end(): void {
    if (this.#listening.signal.aborted) return;
    this.#listening.abort();
    this.#unfollow();
    clearTimeout(this.#limit);
    this.#cover?.remove();
    this.#releaseKeys();
  }

  /** False when nothing is there that could take it. */
  #pressAgain({ event, target }: HeldPress): boolean {
    if (!target && !this.#cover) return false; // the person saw another sheet
    const isDrag = PRESS_ENDS.includes(event.type) || (event.type === "pointermove" && event.buttons !== 0);
    const element = isDrag ? this.#pressed : (target ?? document.elementFromPoint(event.clientX, event.clientY));
    if (event.type === "pointerdown") this.#pressed = element;
    if (!(element instanceof HTMLElement || element instanceof SVGElement) || !element.isConnected) return false;
    const Kind = event.constructor as typeof PointerEvent;
    const again = new Kind(event.type, event);
    Object.defineProperty(again, "timeStamp", { value: event.timeStamp }); // a slow press is no tap
    const isLeftToBrowser = element.dispatchEvent(again);
    if (event instanceof WheelEvent && isLeftToBrowser) drawingPlace()?.input.scrollBy(event.deltaX, event.deltaY);
    if (event.type === "pointerdown" && isLeftToBrowser) pressMouse(element, event);
    return true;
  }
}

/** What the browser does of itself after a press: who leaves a field has done with it, and keys go to what was pressed. */
function pressMouse(pressed: Element, event: MouseEvent): void {
  if (!pressed.dispatchEvent(new MouseEvent("mousedown", event))) return;
  const { activeElement } = document;
  let place: Element | null = pressed;
  while (place && !takesFocus(place)) place = place.parentElement;
  if (!place && activeElement instanceof HTMLElement) activeElement.blur();
  if (place instanceof HTMLSelectElement && navigator.userActivation.isActive) place.showPicker();
}

function takesFocus(place: Element): boolean {
  if (place instanceof HTMLElement) place.focus({ preventScroll: true });
  return place !== document.body && document.activeElement === place;
}

/** On the sheet the key alone is a command. */
function pasteAgain(event: ClipboardEvent): void {
  const field = document.activeElement;
  if (!editsText(field) || !field?.dispatchEvent(event)) return;
  document.execCommand("insertText", false, event.clipboardData?.getData("text/plain"));
}

function isMeant({ target }: Event, places: string): boolean {
  return target instanceof Element && target.closest(places) !== null;
}

function isOpenCommand(event: KeyboardEvent): boolean {
  const match = matchShortcut(shortcutCommands(), viewerStore.get().shortcuts, keyFromEvent(event));
  const id = match.kind === "command" ? match.id : builtInCommandOf(keyFromEvent(event));
  return id !== null && needsNoDrawing(id);
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** What somebody has in hand: leaving the drawing would take it from them. */
class Hand {
  readonly #drawing: Drawing | null = frontDrawing();
  readonly #selection = appStore.get().selection;
  readonly #text = textEditState().id;
  readonly #focused = document.activeElement;
  readonly #label = isTextEntryTarget(this.#focused) ? accessibleFieldLabel(this.#focused) : "";

  async takeUp(): Promise<void> {
    const drawing = this.#drawing;
    if (!drawing || frontDrawing() !== drawing) return;
    const selection = this.#selection.filter((id) => drawing.store.get(id));
    if (selection.length > 0) engineFor(drawing).select(selection);
    if (this.#text !== null && drawing.store.get(this.#text)) startTextEdit(this.#text, false);
    else await this.#focusAgain();
  }

  async #focusAgain(): Promise<void> {
    const focused = this.#focused;
    if (!(focused instanceof HTMLElement) || focused === document.body) return;
    for (let frame = 0; frame < MOST_FRAMES; frame++) {
      const field = focused.isConnected ? focused : this.#sameField();
      field?.focus({ preventScroll: true });
      if (!this.#label || (field && document.activeElement === field)) return;
      await afterPaint();
    }
  }

  #sameField(): HTMLElement | null {
    if (!this.#label || !this.#focused) return null;
    const fields = [...document.querySelectorAll<HTMLElement>(this.#focused.localName)];
    const same = fields.filter((field) => accessibleFieldLabel(field) === this.#label);
    return same.length === 1 ? same[0] : null;
  }
}

/** The sheet stays as it was, so that people see what they work on. */
function coverSheet(): HTMLElement | null {
  const sheet = frontDrawing() && drawingPlace()?.input;
  const picture = sheet && snapshotView(sheet);
  if (!picture) return null;
  const cover = coverOf(sheet);
  cover.className = "still";
  picture.style.cssText = "width:100%;height:100%";
  cover.append(picture);
  return cover;
}

/** It shows through, and nobody takes it for the one that they have chosen. */
function paleSheet(): HTMLElement | null {
  const sheet = drawingPlace()?.input;
  const cover = sheet ? coverOf(sheet) : null;
  if (!cover) return null;
  cover.style.background = "rgb(255 255 255 / 0.6)";
  cover.animate([{ opacity: 0 }, { opacity: 1 }], { delay: PALE_AFTER_MS, duration: 150, fill: "backwards" });
  return cover;
}

function coverOf(sheet: HTMLElement): HTMLElement {
  const cover = document.createElement("div");
  const { clientWidth: width, clientHeight: height } = sheet;
  cover.style.cssText = `position:absolute;z-index:2;left:0;top:0;width:${width}px;height:${height}px;cursor:progress;touch-action:none`;
  sheet.after(cover);
  return cover;
}
