/*
 * Turns the quads of dragged text into markup: a highlight or line, a caret, or a strikeout paired
 * with a caret. TextRangeTool does the look-up and calls markupOver for the draft and again,
 * through finish, for the result. The replacing tool overrides finish because it adds two
 * annotations where the others commit one. Its draft shows the strikeout alone, and the caret is
 * made on release.
 */
import type { Annotation, CaretMarkup } from "@quorvel/annotations/model/markupRecord";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Quad } from "@quorvel/core/geometry/geometry";
import type { DrawingToolOptions } from "../base/drawingTool";
import { caretPlacement } from "./caretPlacement";
import { addWithHead } from "./groupedPair";
import { TextRangeTool } from "./textRangeTool";
import type { ToolText } from "./toolText";

/** A caret is drawn in its colour alone. */
const CARET_FIELDS = {
  strokeWidth: 0,
  fillColour: TRANSPARENT,
  symbol: "None",
  intent: "Replace",
} as const satisfies Partial<CaretMarkup>;

export type TextMarkupType = "highlight" | "underline" | "strikeout" | "squiggly";

export interface TextToolOptions extends DrawingToolOptions {
  readonly text: ToolText;
}

export interface TextMarkupToolOptions extends TextToolOptions {
  readonly type: TextMarkupType;
}

export class TextMarkupTool extends TextRangeTool {
  readonly markupType: TextMarkupType;

  constructor({ type, text, ...options }: TextMarkupToolOptions) {
    super({ name: type }, text, options);
    this.markupType = type;
  }

  protected override markupOver(page: number, quads: readonly Quad[], isNew: boolean): Annotation | null {
    const fields = { ...this.styleFields(page), page, quads, intent: this.intent };
    return isNew ? this.create(this.markupType, fields) : this.upsert(this.markupType, fields);
  }

  /**
   * A getter, so that a subclass can set the intent while markupOver stays shared.
   */
  protected get intent(): string | null {
    return null;
  }
}

/** Marks where text is to be put in, at the end of the text that is dragged over. */
export class InsertTextTool extends TextRangeTool {
  constructor({ text, ...options }: TextToolOptions) {
    super({ name: "insert-text" }, text, options);
  }

  protected override markupOver(page: number, quads: readonly Quad[], isNew: boolean): Annotation | null {
    const place = caretPlacement(quads, this.directionOf(page, quads));
    // With null, the drag shows no draft and the release adds nothing.
    if (!place) return null;
    // CARET_FIELDS comes last so that its zero stroke width and transparent fill win over the
    // tool's style.
    const fields = { ...this.styleFields(page), page, ...place, ...CARET_FIELDS };
    return isNew ? this.create("caret", fields) : this.upsert("caret", fields);
  }
}

/** Strikes out text that is to be replaced, with a caret at its end. */
export class ReplaceTextTool extends TextMarkupTool {
  constructor({ name = "replace-text", ...options }: TextToolOptions) {
    // The name travels as an option, since the default that TextMarkupTool passes on is the type,
    // here "strikeout".
    super({ ...options, name, type: "strikeout" });
  }

  protected override get intent(): string {
    return "StrikeOutTextEdit";
  }

  protected override finish(page: number, quads: readonly Quad[], keepDraft: boolean): void {
    // Has to be built before the draft is cleared, because without keepDraft it is the draft,
    // changed to the final quads.
    const strikeout = this.markupOver(page, quads, keepDraft);
    const place = caretPlacement(quads, this.directionOf(page, quads));
    // With keepDraft the draft on show belongs to a later press and must stay.
    if (!keepDraft) this.setDraft(null);
    const accepted = strikeout && this.beforeAdd(strikeout);
    // If the strikeout is turned down, no caret is added either, so a caret never stands without
    // its strikeout.
    if (!accepted) return;
    // Always a new annotation, since the draft was the strikeout. It is null where the quads give
    // no place for a caret, and the strikeout is still handed on.
    const caret = place && this.create("caret", { ...this.styleFields(page), page, ...place, ...CARET_FIELDS });
    addWithHead(this, accepted, caret && this.beforeAdd(caret));
  }
}
