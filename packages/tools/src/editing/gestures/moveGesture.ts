import { moveMarkup, transformMarkup } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { Matrix, PageGeometry, Point, Rect } from "@quorvel/core/geometry/geometry";
import { composeMatrices, invertMatrix, translationMatrix } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { makePageView, pageToViewMatrix } from "@quorvel/core/geometry/page";
import { subtractPoints } from "@quorvel/core/geometry/point";
import {
  clampPointToRect,
  inflateRect,
  rectHeight,
  rectUnionAll,
  rectWidth,
  transformRect,
} from "@quorvel/core/geometry/rect";
import { isMovableMarkup } from "../../selection/movableMarkup";
import { movedToPage } from "../markupOperations";
import { EditGesture, editableMarkups, type Shift, storeShift } from "./editGesture";
import type { GestureModifiers, GestureOptions, MoveOptions, OverPage } from "./gestureOptions";

const DEFAULT_PADDING = 2;

/** Moves those of the markups that may be moved. */
export function beginMove(
  store: AnnotationStore,
  ids: readonly string[],
  start: Point,
  options: GestureOptions,
): EditGesture {
  return new MoveGesture(store, movableMarkups(store, ids, options), "move", start, options);
}

/** Moves markups by a step, inside their pages. */
export function nudgeMarkups(
  store: AnnotationStore,
  ids: readonly string[],
  dx: number,
  dy: number,
  options: MoveOptions,
): StoreChange | null {
  const markups = movableMarkups(store, ids, options);
  return storeShift(store, markups, clampPointToRect({ x: dx, y: dy }, reachOf(markups, options)), "nudge");
}

function movableMarkups(store: AnnotationStore, ids: readonly string[], { admin }: MoveOptions): Annotation[] {
  return editableMarkups(store, ids, admin).filter(isMovableMarkup);
}

class MoveGesture extends EditGesture {
  readonly kind = "move";
  #reach: Rect | null = null;

  protected edited(point: Point, { shift }: GestureModifiers, over?: OverPage): readonly Annotation[] | Shift {
    const carried = over && this.#carried(over);
    if (carried) return carried;
    const { x, y } = subtractPoints(point, this.start);
    const isLevel = Math.abs(x) >= Math.abs(y);
    const delta = shift ? { x: isLevel ? x : 0, y: isLevel ? 0 : y } : { x, y };
    this.#reach ??= reachOf(this.originals, this.options); // no step looks at each of thousands
    return { by: clampPointToRect(delta, this.#reach) };
  }

  /** The markups on another page; null when they can't go there together. */
  #carried(over: OverPage): readonly Annotation[] | null {
    const [{ page }] = this.originals;
    const from = this.options.pages(page);
    const to = this.options.pages(over.page);
    if (over.page === page || !from || !to || this.originals.some((markup) => markup.page !== page)) return null;
    const matrix = matrixBetween(from, this.start, to, over.point);
    const isMoved = from.rotation === to.rotation;
    const placed = this.originals.map((markup) =>
      isMoved ? moveMarkup(markup, matrix[4], matrix[5]) : turnedMarkup(markup, matrix),
    );
    const bounds = rectUnionAll(placed.map(({ rect }) => rect));
    const room = roomOn(to, this.options);
    const dx = shiftInto(bounds.x1, bounds.x2, room.x1, room.x2);
    const dy = shiftInto(bounds.y1, bounds.y2, room.y1, room.y2);
    return placed.map((markup) => movedToPage(moveMarkup(markup, dx, dy), to.index, to));
  }
}

/** Carries the start point onto the end point, and turns what is round it so that it looks the same on the screen. */
function matrixBetween(from: PageGeometry, start: Point, to: PageGeometry, end: Point): Matrix {
  return composeMatrices(
    translationMatrix(-start.x, -start.y),
    screenTurn(from),
    invertMatrix(screenTurn(to)),
    translationMatrix(end.x, end.y),
  );
}

function screenTurn(page: PageGeometry): Matrix {
  const [a, b, c, d] = pageToViewMatrix(makePageView(page, { zoom: 1 }));
  return [a, b, c, d, 0, 0];
}

function turnedMarkup(markup: Annotation, matrix: Matrix): Annotation {
  const turned = transformMarkup(markup, matrix);
  // The label of an ellipse turns with it, but one that stands level is upright on every page.
  if (markup.type === "circle" && markup.measure && markup.rotation === 0) {
    return updateAnnotation(turned, { box: transformRect(matrix, markup.box), rotation: 0 });
  }
  if (turned.type !== "text" || turned.count) return turned;
  // The icon stands upright on every page.
  const { x1, y2 } = transformRect(matrix, markup.rect);
  return updateAnnotation(turned, { position: { x: x1, y: y2 } });
}

/** The shift that brings a span into another one; none when it doesn't fit there. */
function shiftInto(low: number, high: number, min: number, max: number): number {
  return high - low > max - min ? 0 : clamp(0, min - low, max - high);
}

function roomOn({ cropBox }: PageGeometry, { pagePadding = DEFAULT_PADDING }: MoveOptions): Rect {
  return inflateRect(cropBox, -pagePadding);
}

/** How far markups can go together to each side, so that those that fit on their page stay there. */
function reachOf(markups: readonly Annotation[], options: MoveOptions): Rect {
  const { POSITIVE_INFINITY: far } = Number;
  const reach = { x1: -far, y1: -far, x2: far, y2: far };
  const rooms = new Map<number, Rect | null>();
  for (const { page, rect } of markups) {
    if (!rooms.has(page)) {
      const geometry = options.pages(page);
      rooms.set(page, geometry && roomOn(geometry, options));
    }
    const room = rooms.get(page);
    if (!room || rectWidth(rect) > rectWidth(room) || rectHeight(rect) > rectHeight(room)) continue;
    // A markup that is partly outside may come back in, but go no further.
    reach.x1 = Math.max(reach.x1, Math.min(0, room.x1 - rect.x1));
    reach.x2 = Math.min(reach.x2, Math.max(0, room.x2 - rect.x2));
    reach.y1 = Math.max(reach.y1, Math.min(0, room.y1 - rect.y1));
    reach.y2 = Math.min(reach.y2, Math.max(0, room.y2 - rect.y2));
  }
  return reach;
}
