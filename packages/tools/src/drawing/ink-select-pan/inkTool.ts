/*
 * Turns presses and drags into ink markups. A press starts a stroke, drags extend it, and the
 * release closes it; the markup is then stored at once or, when strokes may join, after a timer
 * that the next press stops. `#drawing` holds the finished strokes and the current one through all
 * of this, and the draft is built anew from it at each change. Whatever ends a drawing has to
 * clear both `#drawing` and the timer, which `resetDrawing` does.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointsEqual } from "@quorvel/core/geometry/point";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { DrawingTool, type DrawingToolOptions } from "../base/drawingTool";
import { simplifyStroke } from "./penSimplification";

type Stroke = readonly Point[];

export interface InkToolOptions extends DrawingToolOptions {
  readonly highlighter?: boolean;
  /** Milliseconds within which the next stroke joins the same markup. */
  readonly joinWithinMs?: number;
  /**
   * Concerns strokes of a real pen only; those of other pointers keep their points.
   */
  readonly simplifyPen?: boolean;
  /** Points of paper. */
  readonly simplifyTolerance?: number;
}

interface InkDrawing {
  readonly page: number;
  readonly pointerKind: ViewerPointer["pointerKind"];
  /** Finished, but not stored yet. */
  readonly strokes: Stroke[];
  /** The stroke that is being drawn; null between strokes. */
  current: Point[] | null;
}

/**
 * A stroke that reaches this length is closed and goes on as another stroke of the same markup.
 */
const MAX_STROKE_POINTS = 10_000;
/** A highlighter stroke that stays within so many points of a level or upright line becomes one. */
const STRAIGHT_WITHIN = 30;

/** The pen and the highlighter: strokes drawn by hand, gathered into one markup. */
export class InkTool extends DrawingTool {
  readonly #isHighlighter: boolean;
  /**
   * With 0 each stroke is stored on its release, without a timer.
   */
  readonly #joinWithinMs: number;
  readonly #simplifyPen: boolean;
  readonly #simplifyTolerance: number;
  #drawing: InkDrawing | null = null;
  #joinTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: InkToolOptions = {}) {
    const { highlighter = false, joinWithinMs = 0, simplifyPen = false, simplifyTolerance = 0.75 } = options;
    super({ name: highlighter ? "highlighter" : "freehand", snap: false }, options);
    this.#isHighlighter = highlighter;
    this.#joinWithinMs = Math.max(0, joinWithinMs);
    this.#simplifyPen = simplifyPen;
    this.#simplifyTolerance = Math.max(0, simplifyTolerance);
  }

  /** Stores the strokes that wait for another one, unless that is being drawn. */
  completePending(): void {
    if (this.#drawing && !this.#drawing.current) this.#commitStrokes(this.#drawing);
  }

  override deactivate(): void {
    // An unfinished stroke is given up first, since `completePending` stores nothing while there
    // is one. Storing comes before `super.deactivate()`, as a tool that isn't active has no
    // context.
    if (this.#drawing) this.#drawing.current = null;
    this.completePending();
    super.deactivate();
  }

  contextMenu(): void {
    if (!this.#drawing) return;
    // Unlike `deactivate`, this keeps the stroke that is being drawn.
    this.#closeStroke(this.#drawing);
    this.#commitStrokes(this.#drawing);
  }

  override get inProgress(): boolean {
    // Also true while finished strokes wait for another one.
    return this.#drawing !== null;
  }

  protected override startPress(pointer: ViewerPointer): void {
    const { page, pointerKind } = pointer;
    if (page === null) return;
    this.#drawing = { page, pointerKind, strokes: [], current: [this.clampedPoint(pointer, page)] };
    this.#showDraft(this.#drawing);
  }

  protected override continuePress(pointer: ViewerPointer): void {
    const drawing = this.#drawing;
    if (!drawing) return;
    // Without this the timer of the stroke before could end the wait too early: with 500
    // milliseconds and releases at 0 and 300, it would fire at 500 instead of 800.
    clearTimeout(this.#joinTimer);
    // A markup lies on one page and comes from one kind of pointer. On a change the waiting
    // strokes are stored and the press begins a new drawing.
    if (pointer.page !== drawing.page || pointer.pointerKind !== drawing.pointerKind) {
      this.completePending();
      this.startPress(pointer);
      return;
    }
    drawing.current = [this.clampedPoint(pointer, drawing.page)];
    this.#showDraft(drawing);
  }

  protected override drag(pointer: ViewerPointer): void {
    // Bit 1 is the primary button; moves without it add nothing.
    if (this.#drawing && (pointer.buttons & 1) !== 0) this.#extend(this.#drawing, pointer);
  }

  protected override release(pointer: ViewerPointer): void {
    const drawing = this.#drawing;
    if (!drawing?.current) return;
    // The last point may not have come with a move. After a click it equals the first, so the
    // stroke stays a single point, a dot.
    this.#extend(drawing, pointer);
    this.#closeStroke(drawing);
    this.consumeTap();
    if (this.#joinWithinMs === 0) this.#commitStrokes(drawing);
    else this.#joinTimer = setTimeout(() => this.completePending(), this.#joinWithinMs);
  }

  protected override resetDrawing(): void {
    clearTimeout(this.#joinTimer);
    this.#drawing = null;
  }

  #extend(drawing: InkDrawing, pointer: ViewerPointer): void {
    const { current, page } = drawing;
    // Points off the stroke's page are skipped, and the stroke goes on when the pointer comes
    // back.
    if (!current || pointer.page !== page || !pointer.pdf) return;
    const point = this.clampedPoint(pointer, page);
    if (pointsEqual(point, current[current.length - 1])) return;
    current.push(point);
    if (current.length >= MAX_STROKE_POINTS) {
      this.#closeStroke(drawing);
      // The next part starts at the point where the last one ended, so the line shows no gap.
      drawing.current = [point];
    }
    this.#showDraft(drawing);
  }

  #closeStroke(drawing: InkDrawing): void {
    if (!drawing.current) return;
    const { page, current } = drawing;
    const stroke = this.#isHighlighter ? straightened(current, this.unitsOn(page, STRAIGHT_WITHIN)) : current;
    // Simplifying comes after straightening, so it works on the levelled points.
    const simplifies = this.#simplifyPen && drawing.pointerKind === "pen";
    drawing.strokes.push(simplifies ? simplifyStroke(stroke, this.unitsOn(page, this.#simplifyTolerance)) : stroke);
    drawing.current = null;
  }

  #commitStrokes({ page, strokes }: InkDrawing): void {
    // Done before the commit, so that the timer can't store these strokes again and whatever the
    // commit calls finds no drawing running.
    this.resetDrawing();
    if (strokes.length > 0) this.commit(this.#markupOf(page, strokes));
    else this.setDraft(null);
  }

  #showDraft({ page, strokes, current }: InkDrawing): void {
    // The current points are copied because `#extend` keeps pushing to that array, which would
    // change a draft already handed out.
    this.setDraft(this.#markupOf(page, current ? [...strokes, [...current]] : strokes));
  }

  #markupOf(page: number, strokes: readonly Stroke[]): Annotation {
    return this.upsert("ink", {
      ...this.styleFields(page),
      fillColour: TRANSPARENT,
      page,
      strokes: [...strokes],
      highlighter: this.#isHighlighter,
      intent: this.#isHighlighter ? "InkHighlight" : null,
    });
  }
}

/** The stroke along its mean line, when it was meant to be level or upright. A short one may be either: its length tells. */
function straightened(points: Stroke, within: number): Stroke {
  const { x1, y1, x2, y2 } = rectFromPoints(points);
  // The short side is tried first. A stroke 4 wide and 25 high is within 30 on both axes; trying y
  // first would flatten it into a level line.
  const axes = x2 - x1 >= y2 - y1 ? (["y", "x"] as const) : (["x", "y"] as const);
  for (const axis of axes) {
    // Distances are taken from the first point, not from the mean; exactly `within` still passes.
    if (points.some((point) => Math.abs(point[axis] - points[0][axis]) > within)) continue;
    const mean = points.reduce((sum, point) => sum + point[axis], 0) / points.length;
    return points.map((point) => ({ ...point, [axis]: mean }));
  }
  // Strays too far on both axes, so it stays as drawn.
  return points;
}
