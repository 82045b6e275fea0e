import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { transformVector } from "@quorvel/core/geometry/matrix";
import { scalePoint } from "@quorvel/core/geometry/point";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { areaSelectionItems } from "../../editing/editingOverlays";
import { movableMarkups, nudgeMarkups } from "../../editing/gestures/moveGesture";
import { type AreaMode, markupsInArea } from "../../selection/markupHitTest";
import { changesSelection } from "../../selection/markupSelection";
import { DrawingTool, type DrawingToolOptions } from "../base/drawingTool";
import { pointerUnitsPerPixel } from "../defaults/pagePoints";
import { toolOptions } from "../defaults/toolOptions";
import { axisDistance } from "../pointerDrag";
import { shownRotation } from "../selectionOverlay";

/** The rectangle that a drag over free paper selects with. */
interface Marquee {
  readonly page: number;
  readonly start: Point;
  readonly startScreen: Point;
  readonly current: Point;
  readonly currentScreen: Point;
  /** Adds to the selection instead of replacing it. */
  readonly add: boolean;
}

/** As the sheet is seen, with y upwards. */
const ARROWS = new Map([
  ["ArrowLeft", { x: -1, y: 0 }],
  ["ArrowRight", { x: 1, y: 0 }],
  ["ArrowUp", { x: 0, y: 1 }],
  ["ArrowDown", { x: 0, y: -1 }],
]);

/** Points that an arrow key moves the selection; the larger step with Shift. */
const STEP = 1;
const LARGE_STEP = 10;

/** Selects by click or by rectangle, and moves the selection with the arrow keys. */
export class SelectTool extends DrawingTool {
  #marquee: Marquee | null = null;

  constructor({ name, style }: Pick<DrawingToolOptions, "name" | "style"> = {}) {
    super({ name: "select", snap: false }, { name, style });
    this.idleCursor = "default";
  }

  protected override get clearSelectionOnEmptyTap(): boolean {
    return true;
  }

  override get inProgress(): boolean {
    return this.#marquee !== null;
  }

  /** Several markups can be taken hold of by their labels, too: inside measured areas there is nothing else. */
  protected override topHit(pointer: ViewerPointer): Annotation | null {
    return super.topHit(pointer) ?? this.context?.labelledAt?.(pointer) ?? null;
  }

  protected override beginDrawing(pointer: ViewerPointer): void {
    const { page, viewer } = pointer;
    if (page === null) return;
    const hit = this.topHit(pointer);
    if (hit) {
      this.#pressMarkup(hit, pointer, page);
      return;
    }
    const add = changesSelection(pointer);
    if (!add) this.requireContext().selection.clear();
    const start = this.clampedPoint(pointer, page);
    this.#marquee = { page, start, startScreen: viewer, current: start, currentScreen: viewer, add };
  }

  #pressMarkup({ id }: Annotation, pointer: ViewerPointer, page: number): void {
    const { selection } = this.requireContext();
    this.consumeTap();
    if (changesSelection(pointer)) selection.toggle(id);
    else {
      selection.set([id]);
      const ids = this.selectedMarkups(page).map((markup) => markup.id);
      this.beginMoveOf(ids, pointer);
    }
    this.redraw(page);
  }

  protected override drag(pointer: ViewerPointer): void {
    const marquee = this.#marquee;
    if (!marquee || pointer.page !== marquee.page || !pointer.pdf) return;
    const current = this.clampedPoint(pointer, marquee.page);
    this.#marquee = { ...marquee, current, currentScreen: pointer.viewer };
    this.redraw(marquee.page);
  }

  protected override release(pointer: ViewerPointer): void {
    this.drag(pointer);
    const marquee = this.#marquee;
    this.resetDrawing();
    if (!marquee || axisDistance(marquee.startScreen, marquee.currentScreen) < toolOptions(this.events).tapPixels)
      return;
    this.consumeTap();
    const context = this.requireContext();
    const { store, selection } = context;
    const { page, start, current, add } = marquee;
    const view = { unitsPerPixel: pointerUnitsPerPixel(pointer), viewRotation: shownRotation(context, page) };
    const markups = markupsInArea(store.onPage(page), page, rectFromTwoPoints(start, current), modeOf(marquee), view);
    const ids = markups.map(({ id }) => id);
    if (add) selection.add(ids);
    else selection.set(ids);
  }

  protected override resetDrawing(): void {
    const page = this.#marquee?.page;
    this.#marquee = null;
    this.redraw(page);
  }

  protected override extraOverlay(page: number, unitsPerPixel: number): DrawingItem[] {
    const marquee = this.#marquee;
    if (marquee?.page !== page) return [];
    return areaSelectionItems(rectFromTwoPoints(marquee.start, marquee.current), modeOf(marquee), unitsPerPixel);
  }

  override keyDown(key: ViewerKey): boolean {
    if (super.keyDown(key)) return true;
    if (key.phase !== "down" || !this.context || this.context.selection.size === 0) return false;
    if (key.key === "Escape") {
      this.context.selection.clear();
      return true;
    }
    const arrow = ARROWS.get(key.key);
    // With another modifier an arrow key is a command, such as the one that shows the next drawing.
    if (!arrow || key.inEditable || key.ctrl || key.alt || key.meta) return false;
    this.#nudge(scalePoint(arrow, key.shift ? LARGE_STEP : STEP), key.repeat);
    return true;
  }

  #nudge(step: Point, isHeld: boolean): void {
    const context = this.requireContext();
    const stepOn = (index: number) => {
      const page = context.page(index);
      return page ? transformVector(readerSpace(page, context.viewerRotation).toPage, step) : step;
    };
    const ids = this.selectedMarkups().map(({ id }) => id);
    const options = { pages: (page: number) => context.page(page) };
    const change = nudgeMarkups(context.store, ids, stepOn, options);
    // Else they are at the edge of their page. A key that is held would say it many times a second.
    if (!change && !isHeld && movableMarkups(context.store, ids, options).length === 0) context.notMoved?.();
  }
}

/** Dragged to the right it takes what lies inside, dragged to the left all that it touches. */
function modeOf({ startScreen, currentScreen }: Marquee): AreaMode {
  return currentScreen.x >= startScreen.x ? "window" : "crossing";
}
