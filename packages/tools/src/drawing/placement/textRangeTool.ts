import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { DrawingTool, type DrawingToolDefaults, type DrawingToolOptions } from "../base/drawingTool";
import { type ToolText, whenAnswered } from "./toolText";

/** One press over text, with what is looked up for it. */
export interface TextPress {
  readonly page: number;
  readonly from: Point;
  /** Where the pointer is. */
  to: Point;
  /** The answer to any but the latest look-up of a drag is out of date. */
  lookups: number;
  isReleased: boolean;
  isCancelled: boolean;
}

/**
 * The base of the tools that are dragged over text. The text may be looked up slowly, so a markup can be finished after
 * the next one was begun.
 */
export abstract class TextRangeTool extends DrawingTool {
  readonly #text: ToolText | null;
  /** The latest press, also after its release. */
  #press: TextPress | null = null;
  #idle: Promise<void> = Promise.resolve();

  constructor(defaults: DrawingToolDefaults, text: ToolText | null, options: DrawingToolOptions) {
    super({ snap: false, ...defaults }, options);
    this.#text = text;
  }

  get whenIdle(): Promise<void> {
    return this.#idle;
  }

  /** The markup over the quads; a new one while another draft is shown, else the draft changed. */
  protected abstract markupOver(page: number, quads: readonly Quad[], isNew: boolean): Annotation | null;

  protected finish(page: number, quads: readonly Quad[], keepDraft: boolean): void {
    const markup = this.markupOver(page, quads, keepDraft);
    if (markup) this.commit(markup, { keepDraft });
    else if (!keepDraft) this.setDraft(null);
  }

  protected directionOf(page: number, quads: readonly Quad[]): string | null {
    return this.#text?.directionOf?.(page, quads) ?? null;
  }

  /** The press that is being dragged. */
  protected get press(): TextPress | null {
    return this.#press?.isReleased ? null : this.#press;
  }

  override get inProgress(): boolean {
    return this.press !== null;
  }

  override deactivate(): void {
    // What was released already is still finished.
    this.#press = this.press;
    super.deactivate();
  }

  protected override startPress(pointer: ViewerPointer): void {
    const { page } = pointer;
    if (page === null) return;
    // The draft of a release that still waits for its answer.
    this.setDraft(null);
    const from = this.clampedPoint(pointer, page);
    this.#press = { page, from, to: from, lookups: 0, isReleased: false, isCancelled: false };
  }

  protected override drag(pointer: ViewerPointer): void {
    const { press } = this;
    if (!press || pointer.page !== press.page || (pointer.buttons & 1) === 0) return;
    press.to = this.clampedPoint(pointer, press.page);
    this.showDrag(press);
  }

  protected override release(pointer: ViewerPointer): void {
    const { press } = this;
    if (!press) return;
    press.to = pointer.page === press.page ? this.clampedPoint(pointer, press.page) : press.from;
    press.isReleased = true;
    this.consumeTap();
    this.finishDrag(press);
  }

  protected override resetDrawing(): void {
    if (this.#press) this.#press.isCancelled = true;
    this.#press = null;
  }

  protected showDrag(press: TextPress): void {
    const lookup = ++press.lookups;
    void this.#lookUp(press, (quads) => {
      if (this.press !== press || press.lookups !== lookup) return;
      this.setDraft(quads.length > 0 ? this.markupOver(press.page, quads, false) : null);
    });
  }

  protected finishDrag(press: TextPress): void {
    const context = this.requireContext();
    const { events } = this;
    this.#idle = this.#lookUp(press, (quads) => {
      if (press.isCancelled) return;
      const isLatest = this.#press === press;
      if (quads.length > 0) this.finishIn(context, events, () => this.finish(press.page, quads, !isLatest));
      else if (isLatest) this.setDraft(null);
    });
  }

  #lookUp({ page, from, to }: TextPress, use: (quads: readonly Quad[]) => void): Promise<void> {
    return whenAnswered(() => this.#text?.quadsBetween(page, from, to) ?? [], [], use);
  }
}
