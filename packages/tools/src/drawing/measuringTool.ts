import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/types";
import type { Annotation, MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import type { MeasureSettings } from "@quorvel/measure/scales";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/types";
import { DrawingTool, type DrawingToolDefaults, type DrawingToolOptions } from "./base";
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
  readonly #measures: boolean;
  #settings: MeasureSettings | null;

  constructor(defaults: MeasuringToolDefaults, { settings = null, ...options }: MeasuringToolOptions = {}) {
    super(defaults, options);
    this.#measures = defaults.measures ?? false;
    this.#settings = settings;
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
  protected newMeasure(kind: string): MarkupMeasure | null {
    const settings = this.measureSettings;
    return settings && { kind, settings, label: "", showCaption: true };
  }

  protected override draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    if (!this.labelsDraft) return super.draftOps(draft, unitsPerPixel);
    return labelledDraftItems(this, draft, unitsPerPixel);
  }
}
