import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation, MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import { isCommandModifier } from "@quorvel/core/geometry/colour";
import type { MeasureSettings } from "@quorvel/measure/scales/scale";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { DrawingTool, type DrawingToolDefaults, type DrawingToolOptions } from "./base/drawingTool";
import { labelledDraftItems } from "./labelledDraft";

export interface MeasuringToolOptions extends DrawingToolOptions {
  /** For tools that measure; without them the drawing's oldest scale does. */
  readonly settings?: MeasureSettings | null;
}

export interface MeasuringToolDefaults extends DrawingToolDefaults {
  /** A tool that measures draws nothing on a page without a scale. */
  readonly measures?: boolean;
}

/** The base of the tools that can measure what they draw. */
export abstract class MeasuringTool extends DrawingTool {
  /** Those of the current drawing. */
  protected measureSettings: MeasureSettings | null = null;
  /** True for tools whose draft shows its label where that of the finished markup will stand. */
  protected readonly labelsDraft: boolean = false;
  /** True for tools whose first point may be one of a markup. */
  protected readonly startsAtSnaps: boolean;
  readonly #measures: boolean;
  #settings: MeasureSettings | null;

  constructor(defaults: MeasuringToolDefaults, { settings = null, ...options }: MeasuringToolOptions = {}) {
    super(defaults, options);
    this.#measures = defaults.measures ?? false;
    this.startsAtSnaps = this.#measures;
    this.#settings = settings;
  }

  /** Rooms begin at the corners of those beside them, which were measured before. */
  protected override startsOverMarkups(pointer: ViewerPointer): boolean {
    const { page } = pointer;
    if (page === null || !this.startsAtSnaps || !this.snapEnabled || isCommandModifier(pointer)) return false;
    this.snapPoint(pointer, page, this.clampedPoint(pointer, page));
    return this.currentSnap !== null;
  }

  protected override cursorAt(pointer: ViewerPointer): string {
    const cursor = super.cursorAt(pointer);
    return cursor === "pointer" && this.startsAtSnaps && this.currentSnap ? this.idleCursor : cursor;
  }

  /** Dragging a handle of a selected markup changes that one. A click there has changed nothing, and begins a new one. */
  override tap(pointer: ViewerPointer): void {
    const isFree = !this.forgetConsumedTap() && !this.inProgress && !pointer.alt && this.context !== null;
    if (isFree && this.startsOverMarkups(pointer)) {
      this.requireContext().selection.clear();
      this.startPress(pointer);
      this.release(pointer);
    }
    if (isFree && !this.inProgress) super.tap(pointer);
  }

  /** Null for tools that don't measure. */
  get settings(): MeasureSettings | null {
    return this.#measures ? this.#settings : null;
  }

  setSettings(settings: MeasureSettings | null): void {
    this.#settings = settings;
    this.ownSettingsChanged();
  }

  /** False keeps a drawing from starting. */
  protected beforeStart(_pointer: ViewerPointer, page: number): boolean {
    if (!this.#measures) return true;
    this.measureSettings = this.requireMeasureSettings(this.#settings, page);
    return this.measureSettings !== null;
  }

  /** Null where the drawing has no scale. */
  protected newMeasure(kind: MarkupMeasure["kind"]): MarkupMeasure | null {
    const settings = this.measureSettings;
    return settings && { kind, settings, label: "", showCaption: true };
  }

  protected override draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    if (!this.labelsDraft) return super.draftOps(draft, unitsPerPixel);
    return labelledDraftItems(this, draft, unitsPerPixel);
  }
}
