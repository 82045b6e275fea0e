import { type Colour, type Point, pointDistance, type Quad } from "@quorvel/core/geometry";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { isOverText, rangeQuads, selectByClicks, selectedText } from "@quorvel/text/page-text/textSelection";
import { SelectTool } from "@quorvel/tools/drawing/ink-select-pan";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/types";

export const SELECTED_TEXT: Colour = { r: 15, g: 103, b: 224, a: 0.28 };

/** Presses this close to each other count together: two select a word, three a paragraph. */
const REPEAT_MS = 500;
const REPEAT_PIXELS = 5;
/** A press so near to text selects it. */
const NEAR_PIXELS = 4;

interface TextPress {
  readonly page: number;
  readonly anchor: Point;
  readonly screen: Point;
  readonly time: number;
  readonly clicks: number;
}

/** Selects the text of the pages as well as markups. A page's text has to be read before. */
export class TextSelectTool extends SelectTool {
  /** What is selected now. */
  text = "";
  #press: TextPress | null = null;
  #isDragging = false;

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
    this.clearText();
    const { page, pdf, viewer, time } = pointer;
    if (page === null || !pdf || !this.#isOverText(pointer)) {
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
  }

  protected override resetDrawing(): void {
    this.#isDragging = false;
    super.resetDrawing();
  }

  protected override cursorAt(pointer: ViewerPointer): string {
    const cursor = super.cursorAt(pointer);
    return cursor === this.idleCursor && this.#isOverText(pointer) ? "text" : cursor;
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
    if (!this.text) return;
    this.text = "";
    this.show(0, []);
  }

  #isOverText(pointer: ViewerPointer): boolean {
    const { page, pdf, view } = pointer;
    const text = page === null ? null : this.texts.peek(page);
    if (!text || !pdf || !view || this.topHit(pointer)) return false;
    return isOverText(text, pdf, Math.max(1, NEAR_PIXELS / view.zoom));
  }

  #selectTo({ page, pdf }: ViewerPointer): void {
    const press = this.#press;
    const text = press && this.texts.peek(press.page);
    if (!text || page !== press.page || !pdf) return;
    const range = selectByClicks(text, press.anchor, pdf, press.clicks);
    this.text = range ? selectedText(text, range) : "";
    this.show(press.page, range ? rangeQuads(text, range) : []);
  }
}
