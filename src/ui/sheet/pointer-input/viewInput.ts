import { selectMarkups } from "@app/commands/markup-and-view/markups";
import { appStore } from "@app/state/app-store/appStore";
import { goTo } from "@app/state/engine-access/engineCommands";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import type { LinkRecord } from "@quorvel/core/links/linkRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TextRange } from "@quorvel/text/page-text/building/pageText";
import { caretAt } from "@quorvel/text/page-text/text-selection/caret";
import { isOverText } from "@quorvel/text/page-text/text-selection/hitTesting";
import { adjustSelection } from "@quorvel/text/page-text/text-selection/quadRanges";
import { rangeQuads } from "@quorvel/text/page-text/text-selection/rangeQuads";
import { selectByClicks } from "@quorvel/text/page-text/text-selection/selecting";
import type { ToolManager } from "@quorvel/tools/drawing/toolManager";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { followLink } from "../links/following";
import { setHotLink } from "../links/frontLinks";
import { engineHandles } from "../menu-actions/selectedText";
import { takeMarqueeEvent } from "./marqueeZoom";
import { clearTextSelection, commitTextSelection, showTextSelection } from "./textSelection";
import { isTextUnderPointer, linkUnderPointer, markupUnderPointer, textReach } from "./underPointer";

/** A press that moves farther than this, in screen pixels, no longer follows its link. */
const LINK_PIXELS = 6;
/** Presses as close to each other as this count together: two select a word, three a paragraph. */
const REPEAT_MS = 500;
const REPEAT_PIXELS = 5;
/** A press waits no longer for the text of its page. */
const TEXT_WAIT_MS = 4000;

/** Where text begins to be selected. */
interface TextStart {
  readonly page: PageIndex;
  readonly anchor: Point;
  /** Three select whole paragraphs. */
  readonly clicks: 1 | 3;
}

/** What a press on the sheet has begun. `press` is its event. */
type Gesture = { readonly press: ViewerPointer } & (
  | { readonly kind: "markup" }
  | { readonly kind: "link"; readonly link: LinkRecord; readonly text: TextStart | null }
  | { readonly kind: "text"; readonly start: TextStart; range: TextRange | null }
  | WaitingPress
);

/** A press on a page whose text isn't read yet: only then it shows whether it selects text or is the tool's. */
interface WaitingPress {
  readonly kind: "waiting";
  readonly press: ViewerPointer;
  readonly start: TextStart;
  readonly tools: ToolManager;
  move: ViewerPointer | null;
  release: ViewerPointer | null;
}

/** Decides what the pointer means on the sheet before the tools see it. */
class ViewInput {
  #gesture: Gesture | null = null;
  #lastPress: { readonly time: number; readonly viewer: Point; readonly count: number } | null = null;
  readonly #down = new Set<number>();

  /** True keeps the event from the tools. */
  route(pointer: ViewerPointer): boolean {
    const handles = engineHandles();
    if (!handles) return false;
    const { phase, button, pointerId } = pointer;
    const isSecondFinger = phase === "down" && [...this.#down].some((id) => id !== pointerId);
    if (phase === "down") this.#down.add(pointerId);
    if (phase === "up" || phase === "cancel") this.#down.delete(pointerId);

    const { presentation, readMode, marquee } = viewerStore.get();
    if (presentation) {
      if (phase === "up" && button === 0) goTo(appStore.get().page + (pointer.shift ? -1 : 1));
      return phase !== "move";
    }
    if (readMode && this.#readsMarkup(pointer)) return true;
    if (marquee) return takeMarqueeEvent(pointer);
    const { tool } = appStore.get();
    if (tool !== "select" && tool !== "pan") {
      this.#gesture = null;
      setHotLink(null);
      return false;
    }
    if (button === 2) return false;
    if (isSecondFinger) {
      this.#giveToTools(handles);
      return false;
    }
    if (this.#gesture) return this.#goOn(this.#gesture, pointer, handles);
    if (phase === "move" && pointer.buttons === 0) {
      this.#hover(pointer, handles);
      return false;
    }
    return phase === "down" && button === 0 && this.#press(pointer, handles);
  }

  /** Selects the word under a double click; where the page's text isn't there, once it is read. */
  selectWord(pointer: ViewerPointer): boolean {
    const { page, pdf } = pointer;
    const { presentation, readMode, marquee } = viewerStore.get();
    // Two quick clicks have turned two pages or zoomed in twice, or meant a markup that is only to be read.
    if (presentation || marquee || (readMode && markupUnderPointer(pointer))) return true;
    const text = engineHandles()?.seenText;
    if (!selectsText() || !text || page === null || !pdf || markupUnderPointer(pointer)) return false;
    const pageText = text.peek(page);
    if (!pageText) {
      const press = this.#lastPress;
      const goOn = () => this.#lastPress === press && this.selectWord(pointer);
      text.get(page).then(goOn, () => {}); // then nothing can be selected
      return false;
    }
    const word = selectByClicks(pageText, pdf, pdf, 2);
    if (!word) return false;
    showTextSelection(word);
    commitTextSelection(word);
    return true;
  }

  /** For when the drawing goes. */
  forget(): void {
    this.#gesture = null;
    this.#lastPress = null;
    this.#down.clear();
  }

  /** In read mode a markup can be chosen, and what was said of it read, but it can't be moved. */
  #readsMarkup(pointer: ViewerPointer): boolean {
    if (this.#gesture?.kind === "markup") {
      if (pointer.phase !== "move") this.#gesture = null;
      return true;
    }
    if (pointer.phase !== "down" || pointer.button !== 0) return false;
    const markup = markupUnderPointer(pointer);
    if (markup) selectMarkups([markup.id]);
    else if (!isOnHandle(pointer)) return false;
    this.#gesture = { kind: "markup", press: pointer };
    return true;
  }

  #hover(pointer: ViewerPointer, { viewer }: EngineHandles): void {
    const markup = markupUnderPointer(pointer);
    const link = markup ? null : linkUnderPointer(pointer);
    setHotLink(link);
    const isText = !link && !markup && selectsText() && isTextUnderPointer(pointer) && !isOnHandle(pointer);
    // The tool sets its own cursor when it gets the event.
    if (link || isText) queueMicrotask(() => viewer.setCursor(link ? "pointer" : "text"));
  }

  #press(pointer: ViewerPointer, { seenText: text, markup }: EngineHandles): boolean {
    const { page, pdf } = pointer;
    if (page === null || !pdf) return false;
    if (pointer.shift && extendSelection(page, pdf)) return true;
    clearTextSelection();
    if (viewerStore.get().menu) viewerStore.set({ menu: null });
    const count = this.#countPress(pointer);
    if (isOnHandle(pointer) || markupUnderPointer(pointer)) return false;

    const start: TextStart = { page, anchor: pdf, clicks: count >= 3 ? 3 : 1 };
    const isText = selectsText() && isTextUnderPointer(pointer);
    const link = count === 1 ? linkUnderPointer(pointer) : null;
    const awaited = selectsText() && text && !text.peek(page) ? text.get(page) : null;
    if (link) {
      awaited?.catch(() => {}); // it was for the next press
      this.#gesture = { kind: "link", press: pointer, link, text: isText ? start : null };
    } else if (awaited && markup) {
      this.#wait({ kind: "waiting", press: pointer, start, tools: markup.tools, move: null, release: null }, awaited);
    } else if (isText) this.#beginText(pointer, start);
    else return false;
    return true;
  }

  #countPress({ time, viewer }: ViewerPointer): number {
    const last = this.#lastPress;
    const isRepeated = last && time - last.time <= REPEAT_MS && pointDistance(viewer, last.viewer) <= REPEAT_PIXELS;
    const count = isRepeated ? last.count + 1 : 1;
    this.#lastPress = { time, viewer, count };
    return count;
  }

  #beginText(press: ViewerPointer, start: TextStart): void {
    engineHandles()?.markup?.selection.clear(); // as a press on free paper does
    const range = start.clicks === 3 ? rangeOf(start, start.anchor) : null;
    this.#gesture = { kind: "text", press, start, range };
    showTextSelection(range);
  }

  #goOn(gesture: Gesture, pointer: ViewerPointer, handles: EngineHandles): boolean {
    const { phase } = pointer;
    const isOver = phase === "up" || phase === "cancel";
    if (gesture.kind === "waiting") {
      if (phase === "move") gesture.move = pointer;
      if (phase === "up") gesture.release = pointer;
      if (phase === "cancel") this.#gesture = null;
      return true;
    }
    if (isOver) this.#gesture = null;
    if (gesture.kind === "text") {
      if (phase === "cancel") clearTextSelection();
      else this.#dragText(gesture, pointer);
      return true;
    }
    if (gesture.kind === "markup") return true;
    const isDrag = pointDistance(pointer.viewer, gesture.press.viewer) > LINK_PIXELS;
    if (phase === "up" && !isDrag) {
      setHotLink(null); // another sheet comes under the pointer, which may rest
      followLink(gesture.link);
    }
    if (phase !== "move" || !isDrag) return true;
    if (gesture.text) {
      this.#beginText(gesture.press, gesture.text);
      return this.route(pointer);
    }
    this.#giveToTools(handles); // which pan, or select by a rectangle
    return false;
  }

  #dragText(gesture: Extract<Gesture, { kind: "text" }>, { phase, page, pdf }: ViewerPointer): void {
    const { start } = gesture;
    if (page === start.page && pdf) gesture.range = rangeOf(start, pdf) ?? null;
    showTextSelection(gesture.range);
    if (phase === "up") commitTextSelection(gesture.range);
  }

  #wait(waiting: WaitingPress, text: Promise<unknown>): void {
    this.#gesture = waiting;
    const settle = () => this.#settle(waiting);
    text.then(settle, settle);
    setTimeout(settle, TEXT_WAIT_MS);
  }

  /** Once, and only while the press still waits: text that lies under it is selected, else the tools get it. */
  #settle(waiting: WaitingPress): void {
    if (this.#gesture !== waiting) return;
    const { press, start, tools, move, release } = waiting;
    const handles = engineHandles();
    const pageText = handles?.seenText?.peek(start.page);
    this.#gesture = null;
    if (pageText && isOverText(pageText, start.anchor, textReach(press))) {
      this.#beginText(press, start);
      for (const event of [move, release]) if (event) this.route(event);
    } else if (handles?.markup?.tools === tools && appStore.get().tool === "select") {
      for (const event of [press, move, release]) if (event) tools.handlePointer(event);
    }
  }

  /** The gesture was none of the view's after all. */
  #giveToTools({ markup }: EngineHandles): void {
    const gesture = this.#gesture;
    this.#gesture = null;
    if (!gesture) return;
    if (gesture.kind === "text") clearTextSelection();
    markup?.tools.handlePointer(gesture.press);
  }
}

function selectsText(): boolean {
  return appStore.get().tool === "select" && viewerStore.get().settings.selectText;
}

function isOnHandle(pointer: ViewerPointer): boolean {
  return engineHandles()?.markup?.tools.handleAt(pointer) != null;
}

function rangeOf({ page, anchor, clicks }: TextStart, point: Point): TextRange | null {
  const pageText = engineHandles()?.seenText?.peek(page);
  return pageText ? selectByClicks(pageText, anchor, point, clicks) : null;
}

/** Moves the nearer end of the selected text to the point; false when none is selected on this page. */
function extendSelection(page: PageIndex, point: Point): boolean {
  const { textSelection } = viewerStore.get();
  const pageText = textSelection?.page === page ? engineHandles()?.seenText?.peek(page) : null;
  if (!textSelection || !pageText) return false;
  const end = caretAt(pageText, point) < textSelection.start ? "start" : "end";
  const moved = adjustSelection(pageText, rangeQuads(pageText, textSelection), end, point);
  if (!moved) return false;
  showTextSelection(moved.range);
  commitTextSelection(moved.range);
  return true;
}

const viewInput = new ViewInput();

/** Both answer true when the event is kept from the tools. */
export const routeViewPointer = (pointer: ViewerPointer): boolean => viewInput.route(pointer);
export const selectWordAt = (pointer: ViewerPointer): boolean => viewInput.selectWord(pointer);
export const forgetGestures = (): void => viewInput.forget();
