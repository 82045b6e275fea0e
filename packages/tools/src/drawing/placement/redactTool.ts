/*
 * Turns a drag into a redact annotation that covers either the dragged rectangle or the text under
 * it. A press starts out as an area, and the textAt question asked at that moment can switch it to
 * text while the press is still held. From then on the drag and the release go to TextRangeTool,
 * which looks up the quads and calls back through markupOver. Both ways end in one builder, so the
 * overlay settings are stored alike for areas and text.
 */
import type { RedactionStyle } from "@quorvel/annotations/model/data-records/redaction";
import { REDACT_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { RED, toHexColour } from "@quorvel/core/geometry/colour";
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { DrawingToolOptions } from "../base/drawingTool";
import { type TextPress, TextRangeTool } from "./textRangeTool";
import { type Answer, type ToolText, whenAnswered } from "./toolText";

/** What stands over the area once it is redacted. */
export interface RedactOverlay extends Pick<RedactionStyle, "textColour" | "fontSize" | "align" | "repeat"> {
  readonly text: string;
}

export interface RedactToolOptions extends DrawingToolOptions {
  readonly text?: ToolText | null;
  /** Whether there is text at a point; with it, a press on text marks text. */
  readonly textAt?: ((page: number, point: Point) => Answer<boolean>) | null;
  readonly overlay?: Partial<RedactOverlay>;
}

const PLAIN_OVERLAY: RedactOverlay = { text: "", textColour: RED, fontSize: 12, align: "left", repeat: false };
/** Points of paper. */
const MIN_SIDE = 2;

/** Marks areas or text for redaction. */
export class RedactTool extends TextRangeTool {
  readonly #textAt: RedactToolOptions["textAt"];
  readonly #overlay: RedactOverlay;
  #marksText = false;

  constructor({ text = null, textAt = null, overlay, ...options }: RedactToolOptions = {}) {
    super({ name: "redact" }, text, options);
    // Without a text source no quads could be found for a text drag, so textAt is dropped and each
    // press marks an area.
    this.#textAt = text && textAt;
    this.#overlay = { ...PLAIN_OVERLAY, ...overlay };
  }

  protected override startPress(pointer: ViewerPointer): void {
    super.startPress(pointer);
    // The flag belongs to the tool, not to the press, so it is cleared before the question is
    // asked. The answer may come at once, inside this call.
    this.#marksText = false;
    const { press } = this;
    if (!press) return;
    const { page, from } = press;
    void whenAnswered(
      () => this.#textAt?.(page, from) ?? false,
      false,
      (isText) => {
        // An answer that comes after the release or a cancel finds no press, and after a new press
        // finds another object. Either way it is ignored, and a press released before its answer
        // is finished as an area.
        if (!isText || this.press !== press) return;
        this.#marksText = true;
        // Replaces the area draft with text without waiting for the pointer to move again.
        this.showDrag(press);
      },
    );
  }

  protected override showDrag(press: TextPress): void {
    if (this.#marksText) super.showDrag(press);
    else this.setDraft(this.#mark(press.page, [areaOf(press)], "area"));
  }

  protected override finishDrag(press: TextPress): void {
    if (this.#marksText) {
      super.finishDrag(press);
      return;
    }
    const box = rectFromTwoPoints(press.from, press.to);
    // The shorter side decides: 100 by 1 points is dropped, 100 by 2 is kept. While dragging, the
    // draft is shown at any size, so it has to be cleared here.
    if (Math.min(rectWidth(box), rectHeight(box)) < this.unitsOn(press.page, MIN_SIDE)) this.setDraft(null);
    else this.commit(this.#mark(press.page, [quadFromRect(box)], "area"));
  }

  /**
   * A slow look-up can finish after the next press has begun. isNew is then true, and the draft,
   * which belongs to that later press, is left alone.
   */
  protected override markupOver(page: number, quads: readonly Quad[], isNew: boolean): Annotation {
    return this.#mark(page, quads, "text", isNew);
  }

  #mark(page: number, quads: readonly Quad[], kind: "area" | "text", isNew = false): Annotation {
    const { text, textColour, fontSize, align, repeat } = this.#overlay;
    // Text, alignment and repeat are stored just where they differ from the plain overlay. With no
    // overlay given, the data holds the kind, the text colour and the font size.
    const data = {
      [REDACT_KEYS.kind]: kind,
      [REDACT_KEYS.textColour]: toHexColour(textColour),
      [REDACT_KEYS.fontSize]: this.unitsOn(page, fontSize),
      ...(text !== "" && { [REDACT_KEYS.overlayText]: text }),
      ...(align !== "left" && { [REDACT_KEYS.align]: align }),
      ...(repeat && { [REDACT_KEYS.repeat]: true }),
    };
    const fields = { ...this.styleFields(page), page, quads, data };
    return isNew ? this.create("redact", fields) : this.upsert("redact", fields);
  }
}

function areaOf({ from, to }: TextPress): Quad {
  return quadFromRect(rectFromTwoPoints(from, to));
}
