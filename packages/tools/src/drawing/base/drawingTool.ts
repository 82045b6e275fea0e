import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { isCommandModifier } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { ORIGIN, pointsEqual, snapPointToAngle } from "@quorvel/core/geometry/point";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { nearestBulgeHandle } from "../../editing/edit-handles/bulgeHandles";
import { handleAt } from "../../editing/edit-handles/editHandles";
import type { HandleContext } from "../../editing/edit-handles/handleKinds";
import { snapIndicator } from "../../editing/editingOverlays";
import type { EditGesture } from "../../editing/gestures/editGesture";
import type { GestureOptions } from "../../editing/gestures/gestureOptions";
import { dragHandle } from "../../editing/gestures/handleGesture";
import { beginMove } from "../../editing/gestures/moveGesture";
import { deleteMarkups, vertexInsertPoint } from "../../editing/markupOperations";
import { hitMarkups } from "../../selection/markupHitTest";
import { canEditMarkup, changesSelection, reachableMarkups } from "../../selection/markupSelection";
import { isMovableMarkup } from "../../selection/movableMarkup";
import type { EngineToolName } from "../defaults/drawStyle";
import { clampToCropBox, pointerUnitsPerPixel } from "../defaults/pagePoints";
import { toolOptions } from "../defaults/toolOptions";
import { axisDistance } from "../pointerDrag";
import { handleContextFor, shownRotation } from "../selectionOverlay";
import { DraftingTool, type DraftingToolOptions } from "./draftingTool";
import { type CopyPress, SelectionEditing } from "./selectionEditing";
import type { MarkupShift, ToolContext, ToolEmitter, ToolSnapHit } from "./tool";

export interface DrawingToolOptions extends DraftingToolOptions {
  readonly snap?: boolean;
  readonly createOverAnnotations?: boolean;
}

/** What a class of tools starts from where its options say nothing. */
export interface DrawingToolDefaults {
  readonly name: EngineToolName;
  readonly snap?: boolean;
}

export interface CurrentSnap {
  readonly page: number;
  readonly hit: ToolSnapHit;
}

export interface PlaceOptions {
  /** Shift turns the point about this one, in steps of 45 degrees. */
  readonly from?: Point | null;
  readonly snap?: boolean;
}

const HIT_PIXELS = 5;
const EDGE_PIXELS = 8;
const DRAG_PIXELS = 3;
/** Page units that a moved markup keeps from the edge of the crop box. */
const PAGE_PADDING = 2;

/**
 * The base of every tool that draws: a draft that is shown but not yet stored, points that snap to the drawing, and the
 * commit to the store. The selected markups are edited with whichever tool is active, so that stands here too.
 *
 * A press goes to the selected markups first. Only one on free paper starts a drawing with `startPress`; while
 * `inProgress`, further presses, moves and releases go to `continuePress`, `drag` and `release`.
 */
export abstract class DrawingTool extends DraftingTool {
  snapEnabled: boolean;
  /** A press on a markup draws as well, instead of selecting it. */
  createOverAnnotations: boolean;
  idleCursor = "crosshair";
  /** False for tools under which the selected markups can't be changed. */
  editingEnabled = true;

  #snap: CurrentSnap | null = null;
  #editing: SelectionEditing | null = null;
  /** Where a press began to move markups that have to stay. */
  #heldFast: Point | null = null;

  constructor(defaults: DrawingToolDefaults, options: DrawingToolOptions = {}) {
    super(defaults.name, options);
    this.snapEnabled = options.snap ?? defaults.snap ?? true;
    this.createOverAnnotations = options.createOverAnnotations ?? false;
  }

  setCreateOverAnnotations(value: boolean): void {
    this.createOverAnnotations = value;
  }

  setSnapEnabled(value: boolean): void {
    this.snapEnabled = value;
    if (!value) this.setSnap(null);
  }

  get editsSelection(): boolean {
    return this.editingEnabled;
  }

  restoreCursor(): void {
    this.context?.setCursor(this.idleCursor);
  }

  // Life cycle

  override activate(context: ToolContext, events: ToolEmitter): void {
    super.activate(context, events);
    this.#editing = new SelectionEditing(context, (pointer) => this.gestureOptions(pointer));
    this.restoreCursor();
  }

  override deactivate(): void {
    this.cancel();
    this.setSnap(null);
    this.#editing = null;
    super.deactivate();
  }

  cancel(): void {
    this.#heldFast = null;
    this.#editing?.cancel();
    this.resetDrawing();
    this.setDraft(null);
  }

  get previews(): readonly Annotation[] {
    return this.#editing?.previews ?? [];
  }

  get shift(): MarkupShift | null {
    return this.#editing?.shift ?? null;
  }

  /** True while an edit of selected markups is under way. */
  get gestureActive(): boolean {
    return this.#editing?.active ?? false;
  }

  get currentSnap(): ToolSnapHit | null {
    return this.#snap?.hit ?? null;
  }

  // Steps for subclasses

  /** True from the first press of a drawing until it is finished or cancelled. */
  get inProgress(): boolean {
    return false;
  }

  protected startPress(_pointer: ViewerPointer): void {}
  protected continuePress(_pointer: ViewerPointer): void {}
  protected drag(_pointer: ViewerPointer): void {}
  protected release(_pointer: ViewerPointer): void {}
  /** Forgets the drawing's state; the draft goes by itself. */
  protected resetDrawing(): void {}

  /** Takes back the last point of what is being drawn. False when nothing is that has points. */
  undoPoint(): boolean {
    return false;
  }

  protected get clearSelectionOnEmptyTap(): boolean {
    return false;
  }

  protected extraOverlay(_page: number, _unitsPerPixel: number): DrawingItem[] {
    return [];
  }

  // Input

  pointerDown(pointer: ViewerPointer): void {
    const { page, pdf, button } = pointer;
    if (!this.context || page === null || !pdf || button !== 0) return;
    this.forgetConsumedTap();
    if (this.inProgress) this.continuePress(pointer);
    else if (!this.editsSelection || !this.beginEditing(pointer)) this.beginDrawing(pointer);
  }

  /** A press that no selected markup took: on another markup it draws nothing, and the tap that follows selects it. */
  protected beginDrawing(pointer: ViewerPointer): void {
    if (!this.createOverAnnotations && !this.startsOverMarkups(pointer) && this.topHit(pointer)) {
      this.setSnap(null);
      return;
    }
    this.requireContext().selection.clear();
    this.startPress(pointer);
  }

  /** True for a press that draws even where a markup lies. */
  protected startsOverMarkups(_pointer: ViewerPointer): boolean {
    return false;
  }

  pointerMove(pointer: ViewerPointer): void {
    if (!this.context) return;
    this.#pullAt(pointer);
    if (this.#editing?.active) this.#editing.move(pointer);
    else if (this.inProgress) this.drag(pointer);
    else if (pointer.buttons === 0) this.hover(pointer);
  }

  /** A click is no drag. */
  #pullAt({ viewer }: ViewerPointer): void {
    if (!this.#heldFast || axisDistance(this.#heldFast, viewer) < toolOptions(this.events).tapPixels) return;
    this.#heldFast = null;
    this.context?.notMoved?.();
  }

  pointerUp(pointer: ViewerPointer): void {
    this.#heldFast = null;
    if (!this.context) return;
    if (this.#editing?.active) {
      if (this.#editing.release(pointer)) this.consumeTap();
    } else if (this.inProgress) this.release(pointer);
  }

  tap(pointer: ViewerPointer): void {
    const consumed = this.forgetConsumedTap();
    const { page, pdf } = pointer;
    if (!this.context || consumed || this.inProgress || page === null || !pdf) return;
    const { selection } = this.context;
    const hit = this.topHit(pointer);
    const toggles = changesSelection(pointer);
    if (!hit) {
      if (this.clearSelectionOnEmptyTap && !toggles) selection.clear();
      return;
    }
    if (toggles) selection.toggle(hit.id);
    else if (!selection.has(hit.id)) selection.set([hit.id]);
    this.context.requestRedraw(page);
  }

  keyDown({ phase, key, inEditable }: ViewerKey): boolean {
    if (phase !== "down") return false;
    if (key === "Escape") {
      if (!this.gestureActive && !this.inProgress && !this.draft) return false;
      this.cancel();
      return true;
    }
    const deletes = key === "Delete" || key === "Backspace";
    return deletes && !inEditable && !this.inProgress && this.#deleteSelection();
  }

  #deleteSelection(): boolean {
    if (!this.context || this.context.selection.size === 0) return false;
    const ids = this.selectedMarkups().map(({ id }) => id);
    deleteMarkups(this.context.store, ids);
    this.context.history?.flush();
    return true;
  }

  /** Moves with no button down while nothing is being drawn. */
  protected hover(pointer: ViewerPointer): void {
    const { page, pdf } = pointer;
    if (page === null || !pdf) {
      this.setSnap(null);
      return;
    }
    if (this.snapEnabled) this.snapPoint(pointer, page, this.clampedPoint(pointer, page));
    this.context?.setCursor(this.cursorAt(pointer));
  }

  protected cursorAt(pointer: ViewerPointer): string {
    const { page, pdf } = pointer;
    if (!this.context || !this.editsSelection || page === null || !pdf) return this.idleCursor;
    const handles = this.handleContext(pointer);
    const handle = handles && handleAt(this.selectedMarkups(page), pdf, handles);
    // CSS has no cursor for turning.
    if (handle) return handle.cursor === "rotate" ? "grab" : handle.cursor;
    const hit = this.topHit(pointer);
    if (!hit) return this.idleCursor;
    const { selection, store } = this.context;
    const moves = selection.has(hit.id) && isMovableMarkup(hit) && canEditMarkup(hit, store.rights);
    return moves ? "move" : "pointer";
  }

  /** What the tool shows over a page. */
  overlay(page: number, unitsPerPixel: number): DrawingItem[] {
    return [
      ...(this.draft?.page === page ? this.draftItems(unitsPerPixel) : []),
      ...this.extraOverlay(page, unitsPerPixel),
      ...(this.#snap?.page === page
        ? [snapIndicator(this.#snap.hit, unitsPerPixel, shownRotation(this.requireContext(), page))]
        : []),
    ];
  }

  // What lies under the pointer

  /** The topmost markup under the pointer. */
  protected topHit(pointer: ViewerPointer): Annotation | null {
    const { page, pdf, view } = pointer;
    if (!this.context || page === null || !pdf) return null;
    const { store, selection } = this.context;
    const unitsPerPixel = pointerUnitsPerPixel(pointer);
    const [hit] = hitMarkups(store.onPage(page), page, pdf, {
      tolerance: HIT_PIXELS * unitsPerPixel,
      selected: selection,
      unitsPerPixel,
      viewRotation: view?.rotation,
    });
    return hit ?? null;
  }

  /** The selected markups that a gesture or key may touch, of one page or of all. */
  protected selectedMarkups(page?: number): Annotation[] {
    const { store, selection } = this.requireContext();
    const isReachable = reachableMarkups(store);
    return selection.annotations.filter(
      (markup) => (page === undefined || markup.page === page) && isReachable(markup),
    );
  }

  /** The page point, inside the crop box. */
  protected clampedPoint({ pdf }: ViewerPointer, page: number): Point {
    return clampToCropBox(this.requireContext().page(page), pdf ?? ORIGIN);
  }

  /** Where a press or drag puts its point: turned in steps, snapped, or as it is. */
  protected placePoint(pointer: ViewerPointer, page: number, { from, snap = true }: PlaceOptions = {}): Point {
    const point = this.clampedPoint(pointer, page);
    if (from && pointer.shift) {
      this.setSnap(null);
      return clampToCropBox(this.requireContext().page(page), snapPointToAngle(from, point));
    }
    if (snap && this.snapEnabled) return this.snapPoint(pointer, page, point);
    this.setSnap(null);
    return point;
  }

  protected snapPoint(pointer: ViewerPointer, page: number, point: Point): Point {
    const context = this.requireContext();
    const radius = toolOptions(this.events).snapRadiusPixels * pointerUnitsPerPixel(pointer);
    const hit = snapOrNull(context, page, point, radius);
    this.setSnap(hit && { page, hit });
    return hit ? clampToCropBox(context.page(page), hit.point) : point;
  }

  protected setSnap(snap: CurrentSnap | null): void {
    const before = this.#snap;
    if (isSameSnap(before, snap)) return;
    this.#snap = snap;
    this.events?.emit("snap-changed", { page: snap?.page ?? null, hit: snap?.hit ?? null });
    this.redraw(before?.page, snap?.page);
  }

  // Editing the selected markups

  protected handleContext({ page, view }: ViewerPointer): HandleContext | null {
    if (page === null) return null;
    const unitsPerPixel = pointerUnitsPerPixel({ view });
    return handleContextFor(this.requireContext(), { index: page, unitsPerPixel });
  }

  protected gestureOptions(pointer: ViewerPointer): GestureOptions {
    const context = this.requireContext();
    const unitsPerPixel = pointerUnitsPerPixel(pointer);
    return {
      pages: (page) => context.page(page),
      threshold: DRAG_PIXELS * unitsPerPixel,
      pagePadding: PAGE_PADDING,
      snapper: context.snapper,
      snapRadius: toolOptions(this.events).snapRadiusPixels * unitsPerPixel,
      rotationStep: null,
      markupRange: context.markupRange?.bind(context),
      markupRangePending: context.markupRangePending?.bind(context),
    };
  }

  /** Gives the press to the selected markups; true when one of them took it. */
  protected beginEditing(pointer: ViewerPointer): boolean {
    const { page, pdf } = pointer;
    if (page === null || !pdf) return false;
    const { store } = this.requireContext();
    const selected = this.selectedMarkups(page);
    if (selected.length === 0) return false;

    const handles = this.handleContext(pointer);
    const handle = handles && handleAt(selected, pdf, handles);
    if (handle) {
      this.startGesture(dragHandle(store, handle, pdf, this.gestureOptions(pointer)), page);
      return true;
    }
    if (isCommandModifier(pointer)) return false;

    const hit = this.topHit(pointer);
    if (!hit || !selected.some(({ id }) => id === hit.id)) return false;
    const tolerance = EDGE_PIXELS * pointerUnitsPerPixel(pointer);
    const bends = pointer.alt && pointer.shift && hit.type === "polyline" && !hit.flags.locked;
    const bulge = bends ? nearestBulgeHandle(hit, pdf, tolerance) : null;
    if (bulge) {
      this.startGesture(dragHandle(store, bulge, pdf, this.gestureOptions(pointer)), page);
      return true;
    }
    if (!isMovableMarkup(hit)) return false;
    const inserts = pointer.alt && !pointer.shift && vertexInsertPoint(hit, pdf, tolerance) !== null;
    const ids = selected.map(({ id }) => id);
    this.beginMoveOf(ids, pointer, inserts ? { id: hit.id, tolerance } : undefined);
    return true;
  }

  /** Starts moving markups; with Alt held, copies of them, or a click that may insert a vertex. */
  protected beginMoveOf(ids: readonly string[], pointer: ViewerPointer, insert?: CopyPress["insert"]): void {
    const { page, pdf: start } = pointer;
    if (page === null || !start) return;
    if (pointer.alt) this.#editing?.pressToCopy({ ids, start, page, insert });
    else {
      const gesture = beginMove(this.requireContext().store, ids, start, this.gestureOptions(pointer));
      this.#heldFast = gesture.originals.length === 0 ? pointer.viewer : null;
      this.startGesture(gesture, page);
    }
  }

  protected startGesture(gesture: EditGesture, page: number): void {
    this.#editing?.start(gesture, page);
    this.setSnap(null);
  }
}

/** A snapper that fails snaps to nothing: drawing goes on. */
function snapOrNull({ snapper }: ToolContext, page: number, point: Point, radius: number): ToolSnapHit | null {
  try {
    return snapper?.snap(page, point, radius) ?? null;
  } catch {
    return null;
  }
}

function isSameSnap(a: CurrentSnap | null, b: CurrentSnap | null): boolean {
  if (!a || !b) return a === b;
  return a.page === b.page && a.hit.kind === b.hit.kind && pointsEqual(a.hit.point, b.hit.point);
}
