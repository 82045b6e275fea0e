import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { markupDrawingList } from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import {
  hatchSettingsOf,
  hatchExtrasFor as newHatchExtras,
  setHatch,
} from "@quorvel/annotations/model/data-records/hatchSettings";
import { withPaperPoint } from "@quorvel/annotations/model/data-records/textPoint";
import type { Annotation, MarkupExtras, MarkupOf, MarkupType } from "@quorvel/annotations/model/markupRecord";
import {
  createAnnotation,
  type MarkupPatch,
  type NewMarkup,
  updateAnnotation,
} from "@quorvel/annotations/model/operations/createAndUpdate";
import type { LabelUnits } from "@quorvel/measure/geometry/labels";
import {
  isValidScale,
  type MeasureSettings,
  withUserUnit as measureSettingsForPage,
} from "@quorvel/measure/scales/scale";
import { defaultPrecision } from "@quorvel/measure/units/precision";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { applyStyle, type DrawStyle, type DrawStylePatch, defaultDrawStyle, styleOnPage } from "../defaults/drawStyle";
import { notifyOwnSettings, toolOptions } from "../defaults/toolOptions";
import { displayUnitsOf, type LabelDisplay, labelInUnits, withMeasureLabel } from "./draftLabels";
import type { Tool, ToolContext, ToolEmitter } from "./tool";

export interface DraftingToolOptions {
  /** Replaces the class's own name, for tools that are registered several times. */
  readonly name?: string;
  readonly style?: DrawStylePatch;
  readonly display?: LabelDisplay;
}

type StyleFields = Pick<Annotation, "colour" | "fillColour" | "opacity" | "strokeWidth" | "border" | "toolName">;

/** The half of `DrawingTool` that knows no pointer: the style, the draft on its way to the store, and what it measures. */
export abstract class DraftingTool implements Tool {
  readonly name: string;
  readonly #ownStyle: DrawStylePatch | undefined;
  #style: DrawStyle | null = null;
  #display: LabelDisplay;
  #context: ToolContext | null = null;
  #events: ToolEmitter | null = null;
  #draft: Annotation | null = null;
  #tapConsumed = false;

  constructor(name: string, options: DraftingToolOptions) {
    this.name = options.name ?? name;
    this.#ownStyle = options.style;
    this.#display = options.display ?? null;
  }

  abstract cancel(): void;
  abstract pointerDown(pointer: ViewerPointer): void;
  abstract pointerMove(pointer: ViewerPointer): void;
  abstract pointerUp(pointer: ViewerPointer): void;
  abstract overlay(page: number, unitsPerPixel: number): DrawingItem[];

  get context(): ToolContext | null {
    return this.#context;
  }

  /** The manager's. */
  get events(): ToolEmitter | null {
    return this.#events;
  }

  activate(context: ToolContext, events: ToolEmitter): void {
    this.#context = context;
    this.#events = events;
    this.#tapConsumed = false;
  }

  deactivate(): void {
    this.#context = null;
    this.#events = null;
  }

  /** Does what is left of an earlier drawing in the surroundings it began in, whichever tool is active by now. */
  protected finishIn(context: ToolContext, events: ToolEmitter | null, finish: () => void): void {
    const now = { context: this.#context, events: this.#events };
    this.#context = context;
    this.#events = events;
    try {
      finish();
    } finally {
      this.#context = now.context;
      this.#events = now.events;
    }
  }

  protected requireContext(): ToolContext {
    if (!this.#context) throw new Error(`tool "${this.name}" is not active`);
    return this.#context;
  }

  protected redraw(...pages: readonly (number | undefined)[]): void {
    for (const page of new Set(pages)) if (page !== undefined) this.#context?.requestRedraw(page);
  }

  /** Keeps the click that ends a drawing from also selecting what lies under it. */
  protected consumeTap(): void {
    this.#tapConsumed = true;
  }

  /** True when the tap was consumed; the next one is free again. */
  protected forgetConsumedTap(): boolean {
    const consumed = this.#tapConsumed;
    this.#tapConsumed = false;
    return consumed;
  }

  get style(): DrawStyle {
    this.#style ??= applyStyle(defaultDrawStyle(this.name), this.#ownStyle);
    return this.#style;
  }

  setStyle(patch: DrawStylePatch): void {
    this.#style = applyStyle(this.style, patch);
  }

  /** Like `setStyle`, for the draft too. */
  restyle(patch: DrawStylePatch): void {
    this.setStyle(patch);
    if (this.#draft) this.setDraft(this.restyledDraft(this.#draft));
  }

  /** The draft in the tool's present style. */
  protected restyledDraft(draft: Annotation): Annotation {
    const { toolName: _, fillColour, ...fields } = this.styleFields(draft.page);
    const { startEnding, endEnding } = this.style;
    const keepsFill = draft.type === "polyline" || draft.type === "ink" || draft.type === "arc";
    const extras = this.hatchExtrasFor(draft);
    return updateAnnotation(draft, {
      ...fields,
      ...(!keepsFill && { fillColour }),
      ...(draft.type === "polyline" && { startEnding, endEnding }),
      ...(extras !== undefined && { extras }),
    });
  }

  /** The markup's extras with the style's hatch; undefined where neither has one. */
  protected hatchExtrasFor(markup: Annotation): MarkupExtras | null | undefined {
    const { hatch } = this.styleOn(markup.page);
    if (!hatch?.pattern && !hatchSettingsOf(markup).pattern) return undefined;
    return setHatch(markup, hatch?.pattern ? { angle: 45, ...hatch } : { pattern: null });
  }

  /** How many units of a page so many points of paper are. */
  protected unitsOn(page: number, points: number): number {
    return points / (this.#context?.page(page)?.userUnit ?? 1);
  }

  /** The style with pen and letters in the units of a page: they look the same on every sheet. */
  protected styleOn(page: number): DrawStyle {
    return styleOnPage(this.style, this.#context?.page(page) ?? null);
  }

  /** The fields that every new markup on a page takes from the style. */
  protected styleFields(page: number): StyleFields {
    const { colour, fillColour, opacity, strokeWidth, border } = this.styleOn(page);
    return { colour, fillColour, opacity, strokeWidth, border, toolName: this.name };
  }

  get display(): LabelDisplay {
    return this.#display;
  }

  /** Relabels a measured draft at once. */
  setDisplay(display: LabelDisplay): void {
    this.#display = display;
    const measure = this.#draft?.measure;
    if (!this.#draft || !measure) return;
    const units = displayUnitsOf(this.#draft, display) ?? { unit: measure.settings.scale.world.unit };
    this.setDraft(withMeasureLabel(this.#draft, this.displayLabel(this.#draft, units)));
  }

  /** Null leaves the label as it is. */
  protected displayLabel(markup: Annotation, units: LabelUnits): string | null {
    return labelInUnits(markup, units);
  }

  #inDisplayUnits(markup: Annotation): Annotation {
    const units = displayUnitsOf(markup, this.#display);
    return units ? withMeasureLabel(markup, this.displayLabel(markup, units)) : markup;
  }

  /** The markup that is being drawn: shown, but not stored yet. */
  get draft(): Annotation | null {
    return this.#draft;
  }

  protected setDraft(markup: Annotation | null): void {
    const before = this.#draft;
    const draft = markup && this.#inDisplayUnits(markup);
    if (draft === before) return;
    this.#draft = draft;
    if (draft && !before) this.#events?.emit("draft-started", { tool: this, draft });
    this.#events?.emit("draft-changed", { tool: this, draft });
    this.redraw(before?.page, draft?.page);
  }

  /** What the draft looks like on its page. */
  protected draftItems(unitsPerPixel: number): DrawingItem[] {
    return this.#draft ? this.draftOps(this.#drawnForm(this.#draft), unitsPerPixel) : [];
  }

  protected draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    return markupDrawingList(draft, { unitsPerPixel });
  }

  #drawnForm(draft: Annotation): Annotation {
    try {
      return toolOptions(this.#events).displayDraft?.(draft, this) ?? draft;
    } catch {
      return draft;
    }
  }

  protected create<T extends MarkupType>(type: T, fields: NewMarkup<T>): MarkupOf<T> {
    const { idGenerator, clock, currentUser } = this.requireContext();
    const { page } = fields;
    const point = this.unitsOn(page, 1);
    const extras = fields.extras === undefined ? newHatchExtras(type, this.styleOn(page).hatch, point) : undefined;
    return createAnnotation(
      type,
      {
        ...fields,
        ...(extras && { extras }),
        data: withPaperPoint(type, fields.data ?? {}, 1 / point),
      },
      { idGenerator, clock, author: currentUser },
    );
  }

  /** The draft with these fields, so that it keeps its id while it is drawn, or a new markup. */
  protected upsert<T extends MarkupType>(type: T, fields: NewMarkup<T>): MarkupOf<T> {
    const draft = this.#draft;
    if (draft?.type !== type) return this.create(type, fields);
    const { measure } = fields;
    // Fields come without a label, and the record works one out only when what it measures has changed.
    const label = (measure && measure.label === "" && draft.measure?.label) || null;
    const patch = label ? { ...fields, measure: { ...measure, label } } : fields;
    return updateAnnotation(draft as MarkupOf<T>, patch as MarkupPatch);
  }

  /** Stores a finished markup and gives it as stored; null when the manager's `beforeAdd` refused it. */
  protected commit(
    markup: Annotation,
    { keepDraft = false }: { readonly keepDraft?: boolean } = {},
  ): Annotation | null {
    const { store, history } = this.requireContext();
    if (!keepDraft) {
      this.#draft = null;
      this.consumeTap();
    }
    const accepted = this.beforeAdd(this.#inDisplayUnits(markup));
    if (!keepDraft) this.#events?.emit("draft-changed", { tool: this, draft: null });
    this.redraw(markup.page);
    if (!accepted) return null;
    const [stored = accepted] = store.add(accepted, { source: "create" });
    history?.flush();
    this.#events?.emit("annotation-added", { tool: this, annotation: stored });
    if (stored.page !== markup.page) this.redraw(stored.page);
    return stored;
  }

  /** The manager's word on a new markup: changed, as it is, or null to refuse it. */
  protected beforeAdd(markup: Annotation): Annotation | null {
    const { beforeAdd } = toolOptions(this.#events);
    return beforeAdd ? beforeAdd(markup, this) : markup;
  }

  /** The settings for a new measured markup. Null when the page has no scale: the manager is told and nothing is drawn. */
  protected requireMeasureSettings(settings: MeasureSettings | null | undefined, page: number): MeasureSettings | null {
    const context = this.requireContext();
    const scale = isValidScale(settings?.scale) ? null : context.scales.defaultScale();
    const usable = scale ? { scale, precision: defaultPrecision } : settings;
    if (usable && isValidScale(usable.scale)) return measureSettingsForPage(usable, context.page(page)?.userUnit);
    this.#events?.emit("scale-required", { tool: this, page });
    this.consumeTap();
    return null;
  }

  /** Tells the manager that the tool's own measure settings changed. */
  protected ownSettingsChanged(): void {
    notifyOwnSettings(this);
  }
}
