/*
 * Lets the user place a text box that stands upright on screen, however the page is turned.
 * buildShape makes the draft between the two points and records in autoSize whether the gesture
 * was a drag ("none") or a click ("auto"). complete reads that back: a drag keeps its box, while a
 * click gets one measured from the text, or gives way to a text already under the pointer.
 */
import { freeTextSize } from "@quorvel/annotations/drawing/free-text-layout/size";
import type { Annotation, FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { Colour, PageView, Point, Rect } from "@quorvel/core/geometry/geometry";
import { pageToView } from "@quorvel/core/geometry/page";
import { rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { canEditMarkup } from "../../selection/markupSelection";
import { pageViewFor } from "../defaults/pagePoints";
import { CLICK_SIZE, shorterSide } from "../pointerDrag";
import { boxOnPage, turnedBox } from "../turnedBox";
import { TwoPointTool, type TwoPointToolOptions } from "../two-point/twoPointTool";

export interface FreeTextToolOptions extends TwoPointToolOptions {
  readonly initialText?: string;
  readonly align?: FreeTextMarkup["align"];
  readonly verticalAlign?: FreeTextMarkup["verticalAlign"];
}

/**
 * For the draft alone: complete swaps it for the fill of the style, and restyledDraft puts it back
 * after each restyle.
 */
const DRAFT_FILL: Colour = Object.freeze({ r: 200, g: 220, b: 250, a: 0.2 });

/** Places a text box: a drag gives its size, a click one that follows its text. */
export class FreeTextTool extends TwoPointTool {
  readonly #initialText: string;
  readonly #alignment: Pick<FreeTextMarkup, "align" | "verticalAlign">;

  constructor({ initialText = "", align = "left", verticalAlign = "top", ...options }: FreeTextToolOptions = {}) {
    super({ name: "freetext", snap: false }, options);
    this.#initialText = initialText;
    this.#alignment = { align, verticalAlign };
  }

  /**
   * A click has no extent at all and still places a text, so no size may be turned down.
   */
  protected override isTooSmall(): boolean {
    return false;
  }

  protected override buildShape(page: number, start: Point, end: Point, pointer: ViewerPointer): Annotation | null {
    const view = pageViewFor(this.requireContext(), page, pointer);
    if (!view) return null;
    // Judged by the shorter side, so a long but flat drag counts as a click and the box follows
    // the text.
    const isDragged = shorterSide(start, end) > this.unitsOn(page, CLICK_SIZE);
    return this.upsert("freetext", {
      ...this.styleFields(page),
      fillColour: DRAFT_FILL,
      page,
      box: turnedBox(rectFromTwoPoints(start, end), view.rotation),
      rotation: view.rotation,
      kind: "plain",
      font: this.styleOn(page).font,
      ...this.#alignment,
      autoSize: isDragged ? "none" : "auto",
      callout: null,
      intent: "FreeText",
    });
  }

  protected override restyledDraft(draft: Annotation): Annotation {
    return updateAnnotation(super.restyledDraft(draft), {
      fillColour: DRAFT_FILL,
      font: this.styleOn(draft.page).font,
    });
  }

  protected override complete(draft: Annotation, start: Point, _end: Point, pointer: ViewerPointer): void {
    if (draft.type !== "freetext") return;
    // Only clicks give way. A drag over a text still makes a box of its own.
    if (draft.autoSize === "auto" && this.#isOverText(pointer)) {
      this.setDraft(null);
      return;
    }
    const view = pageViewFor(this.requireContext(), draft.page, pointer);
    // Without a view the box can't be measured on screen, and the markup keeps the draft's.
    const followsText = draft.autoSize === "auto" && view;
    const markup = updateAnnotation(draft, {
      fillColour: this.style.fillColour,
      contents: this.#initialText,
      ...(followsText && { box: turnedBox(this.#boxOfText(draft.page, start, view), view.rotation) }),
    });
    this.commit(markup);
  }

  /** A click on a text is about that one: the tap that follows selects it, and a second one opens it. */
  #isOverText(pointer: ViewerPointer): boolean {
    // A text that can't be edited, such as a locked one, doesn't hold the click back, and a new
    // box is placed over it.
    const hit = this.topHit(pointer);
    return hit?.type === "freetext" && canEditMarkup(hit, this.requireContext().store.rights);
  }

  /** On screen the text runs rightwards and downwards from the point. */
  #boxOfText(page: number, point: Point, view: PageView): Rect {
    const { font, strokeWidth, border } = this.styleOn(page);
    // The size comes in units of the page, with the length of a point of paper passed in, so zoom
    // alone turns it into pixels: 40 units take 80 at zoom 2.
    const { width, height } = freeTextSize(this.#initialText, font, strokeWidth, border, {
      point: this.unitsOn(page, 1),
    });
    const { x, y } = pageToView(view, point);
    const shown = { x1: x, y1: y, x2: x + width * view.zoom, y2: y + height * view.zoom };
    return boxOnPage(shown, view, this.requireContext().page(page));
  }
}
