import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointsEqual } from "@quorvel/core/geometry/point";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { MeasuringTool, type MeasuringToolDefaults, type MeasuringToolOptions } from "../measuringTool";
import { axisDistance, hasDragged, isClickSized, shorterSide } from "../pointerDrag";

/** By press, drag and release, by two clicks, or by whichever of the two a person does. */
export type DrawMode = "drag" | "two-clicks" | "hybrid";

/** What Shift does to the end point: keep its direction, or make the sides equal. */
export type ShiftConstraint = "none" | "angle" | "square";

export interface TwoPointToolOptions extends MeasuringToolOptions {
  readonly drawMode?: DrawMode;
}

export interface TwoPointToolDefaults extends MeasuringToolDefaults {
  readonly drawMode?: DrawMode;
}

interface TwoPointDrawing {
  readonly page: number;
  readonly start: Point;
  readonly press: ViewerPointer;
  end: Point;
  /** The latest one on the page. */
  pointer: ViewerPointer;
  /** Hybrid until the first press shows which of the two it is. */
  mode: DrawMode;
  /** The button hasn't been let go yet. */
  isFirstPress: boolean;
}

/** Milliseconds after which a press with the button still down is a drag. */
const HOLD_TIME = 400;
/** Pixels between press and release that no slip of a click reaches. */
const CLEAR_DRAG = 20;
/** The same when the button was down for longer than that: a small window is measured so. */
const SLOW_DRAG = 10;

/** The base of the tools that draw from a start point to an end point; subclasses say what the two points make. */
export abstract class TwoPointTool extends MeasuringTool {
  readonly #drawMode: DrawMode;
  shiftConstraint: ShiftConstraint = "none";
  #drawing: TwoPointDrawing | null = null;
  /** The measured shape that was drawn last, until the next press. A tool that takes this one's place goes on with it. */
  lastDrawn: string | null = null;

  constructor(defaults: TwoPointToolDefaults, options: TwoPointToolOptions = {}) {
    super(defaults, options);
    this.#drawMode = options.drawMode ?? defaults.drawMode ?? "drag";
  }

  /** Ends the drawing at a point that no pointer gave, such as a typed length; false when nothing is being drawn. */
  finishAt(point: Point): boolean {
    if (!this.#drawing) return false;
    this.#drawing.end = point;
    this.#finish(this.#drawing, pointsEqual(this.#drawing.start, point));
    return true;
  }

  // Steps for subclasses

  protected abstract buildShape(page: number, start: Point, end: Point, pointer: ViewerPointer): Annotation | null;

  protected complete(markup: Annotation, _start: Point, _end: Point, _pointer: ViewerPointer): void {
    const stored = this.commit(markup);
    this.lastDrawn = this.startsAtSnaps ? (stored?.id ?? null) : null;
  }

  /**
   * Rooms share their corners: a drag from one of the area that was just measured draws the next one. Once that area is
   * selected by a click it can be changed.
   */
  override get editsSelection(): boolean {
    const selection = this.context?.selection;
    const isLastDrawn = this.lastDrawn !== null && selection?.size === 1 && selection.has(this.lastDrawn);
    return super.editsSelection && !isLastDrawn;
  }

  protected override beginDrawing(pointer: ViewerPointer): void {
    this.lastDrawn = null;
    super.beginDrawing(pointer);
  }

  protected isTooSmall(start: Point, end: Point, pointer: ViewerPointer): boolean {
    return isClickSized(start, end, pointer);
  }

  // The drawing

  override get inProgress(): boolean {
    return this.#drawing !== null;
  }

  protected override startPress(pointer: ViewerPointer): void {
    const { page, pdf } = pointer;
    if (page === null || !pdf || !this.beforeStart(pointer, page)) return;
    const start = this.placePoint(pointer, page);
    this.#drawing = { page, start, end: start, press: pointer, pointer, mode: this.#drawMode, isFirstPress: true };
    this.setDraft(this.buildShape(page, start, start, pointer));
  }

  protected override continuePress(pointer: ViewerPointer): void {
    const drawing = this.#drawing;
    if (!drawing || !this.#follow(drawing, pointer)) return;
    // A finger may be the first of two that zoom: only its release is a click.
    if (pointer.pointerKind === "touch") drawing.mode = "drag";
    else this.#finish(drawing);
  }

  takeBackPress(): void {
    if (this.#drawing && !this.#drawing.isFirstPress) this.#drawing.mode = "two-clicks";
    else this.cancel();
  }

  protected override drag(pointer: ViewerPointer): void {
    const drawing = this.#drawing;
    if (!drawing || !this.#follow(drawing, pointer)) return;
    const isHeld = (pointer.buttons & 1) !== 0 && pointer.time - drawing.press.time > HOLD_TIME;
    if (drawing.mode === "hybrid" && isHeld) drawing.mode = "drag";
    const { page, start, end } = drawing;
    this.setDraft(this.buildShape(page, start, end, pointer));
  }

  protected override release(pointer: ViewerPointer): void {
    const drawing = this.#drawing;
    if (!drawing) return;
    if (drawing.isFirstPress && drawing.mode !== "drag") drawing.mode = modeAfterPress(drawing, pointer);
    drawing.isFirstPress = false;
    if (drawing.mode !== "drag") return;
    this.#follow(drawing, pointer);
    this.#finish(drawing);
  }

  protected override resetDrawing(): void {
    this.#drawing = null;
    this.lastDrawn = null;
  }

  override undoPoint(): boolean {
    if (!this.#drawing) return false;
    this.cancel();
    return true;
  }

  /** Moves the end point to the pointer; false when that is over another page. */
  #follow(drawing: TwoPointDrawing, pointer: ViewerPointer): boolean {
    const { page, start } = drawing;
    if (pointer.page !== page || !pointer.pdf) return false;
    const end = this.placePoint(pointer, page, { from: this.shiftConstraint === "angle" ? start : null });
    drawing.end = this.shiftConstraint === "square" && pointer.shift ? squareEnd(start, end) : end;
    drawing.pointer = pointer;
    return true;
  }

  #finish({ page, start, end, pointer }: TwoPointDrawing, isTooSmall = this.isTooSmall(start, end, pointer)): void {
    const markup = this.buildShape(page, start, end, pointer);
    this.resetDrawing();
    this.setSnap(null);
    if (!markup || isTooSmall) {
      this.setDraft(null);
      return;
    }
    this.setDraft(markup);
    this.complete(markup, start, end, pointer);
  }
}

/** Who drags a line where two clicks are asked for has finished it, too: the next press is for another one. */
function modeAfterPress({ press, mode }: TwoPointDrawing, pointer: ViewerPointer): DrawMode {
  const clear = pointer.time - press.time > HOLD_TIME ? SLOW_DRAG : CLEAR_DRAG;
  const isDrag =
    mode === "hybrid" ? hasDragged(press.viewer, pointer) : axisDistance(press.viewer, pointer.viewer) >= clear;
  return isDrag ? "drag" : "two-clicks";
}

/** The end point of the square whose side is the shorter one. */
function squareEnd(start: Point, end: Point): Point {
  const side = shorterSide(start, end);
  return {
    x: start.x + (end.x < start.x ? -side : side),
    y: start.y + (end.y < start.y ? -side : side),
  };
}
