import { type Colour, type Point, pointDistance, type Quad } from "@quorvel/core/geometry";
import type { PageText, TextRange } from "@quorvel/text/page-text/building";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import {
  extendSelection,
  isOverText,
  rangeQuads,
  selectByClicks,
  selectedText,
} from "@quorvel/text/page-text/textSelection";
import { SelectTool } from "@quorvel/tools/drawing/ink-select-pan";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/types";

export const SELECTED_TEXT: Colour = { r: 15, g: 103, b: 224, a: 0.28 };

/** Presses this close to each other count together, unless they dragged: two select a word, three a paragraph. */
const REPEAT_MS = 500;
const REPEAT_PIXELS = 5;
/** A press so near to text selects it. */
const NEAR_PIXELS = 4;
/** A page that the pointer only passes has its text left unread. */
const PASSING_MS = 400;

interface TextPress {
  readonly page: number;
  readonly anchor: Point;
  readonly screen: Point;
  readonly time: number;
  readonly clicks: number;
}

/** Selects the text of the pages as well as markups. A page's text is read before, while the pointer is on it. */
export class TextSelectTool extends SelectTool {
  /** What is selected now. */
  text = "";
  #range: TextRange | null = null;
  #press: TextPress | null = null;
  #isDragging = false;
  #awaited: number | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly texts: PageTextCache,
    /** Shows the selected text in place of what was selected before. */
    private readonly show: (page: number, quads: readonly Quad[]) => void,
  ) {
    super();
  }

  override get inProgress(): boolean {
    return this.#isDragging || super.inProgress;
  }

  protected override beginDrawing(pointer: ViewerPointer): void {
    const { page, pdf, viewer, time } = pointer;
    const text = this.#textUnder(pointer);
    if (pointer.shift && text && pdf && this.#range?.page === page) {
      this.#select(text, extendSelection(text, this.#range, pdf));
      return;
    }
    this.clearText();
    if (page === null || !pdf || !text) {
      if (page !== null) void this.texts.get(page).catch(() => {}); // for the next press
      super.beginDrawing(pointer);
      return;
    }
    this.requireContext().selection.clear();
    const last = this.#press;
    const isRepeated = last && time - last.time < REPEAT_MS && pointDistance(viewer, last.screen) < REPEAT_PIXELS;
    this.#press = { page, anchor: pdf, screen: viewer, time, clicks: isRepeated ? last.clicks + 1 : 1 };
    this.#isDragging = true;
    this.#selectTo(pointer);
  }

  protected override drag(pointer: ViewerPointer): void {
    if (this.#isDragging) this.#selectTo(pointer);
    else super.drag(pointer);
  }

  protected override release(pointer: ViewerPointer): void {
    if (!this.#isDragging) {
      super.release(pointer);
      return;
    }
    this.#selectTo(pointer);
    this.#isDragging = false;
    if (this.#press && pointDistance(pointer.viewer, this.#press.screen) >= REPEAT_PIXELS) this.#press = null;
  }

  protected override resetDrawing(): void {
    this.#isDragging = false;
    super.resetDrawing();
  }

  protected override hover(pointer: ViewerPointer): void {
    super.hover(pointer);
    const { page } = pointer;
    if (page === null || page === this.#awaited || this.texts.peek(page)) return;
    this.#awaited = page;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      this.#awaited = null;
      void this.texts.get(page).catch(() => {}); // nothing on it can be selected then
    }, PASSING_MS);
  }

  protected override cursorAt(pointer: ViewerPointer): string {
    const cursor = super.cursorAt(pointer);
    return cursor === this.idleCursor && this.#textUnder(pointer) ? "text" : cursor;
  }

  override deactivate(): void {
    this.clearText();
    super.deactivate();
  }

  override keyDown(key: ViewerKey): boolean {
    if (key.phase === "down" && key.key === "Escape") this.clearText();
    return super.keyDown(key);
  }

  clearText(): void {
    if (!this.#range) return;
    this.#range = null;
    this.text = "";
    this.show(0, []);
  }

  /** The page's text when the pointer is on some of it, and on no markup. */
  #textUnder(pointer: ViewerPointer): PageText | null {
    const { page, pdf, view } = pointer;
    const text = page === null ? null : this.texts.peek(page);
    if (!text || !pdf || !view || this.topHit(pointer)) return null;
    return isOverText(text, pdf, Math.max(1, NEAR_PIXELS / view.zoom)) ? text : null;
  }

  #selectTo({ page, pdf }: ViewerPointer): void {
    const press = this.#press;
    const text = press && this.texts.peek(press.page);
    if (!text || page !== press.page || !pdf) return;
    this.#select(text, selectByClicks(text, press.anchor, pdf, press.clicks));
  }

  #select(text: PageText, range: TextRange | null): void {
    this.#range = range;
    this.text = range ? selectedText(text, range) : "";
    this.show(text.page, range ? rangeQuads(text, range) : []);
  }
}
