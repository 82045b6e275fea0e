import { markupAsSeen, markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { moveMarkup } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { PageGeometry, Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { subtractPoints } from "@quorvel/core/geometry/point";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import {
  clampPointToRect,
  inflateRect,
  moveRect,
  rectHeight,
  rectUnionAll,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { runStoreChange } from "../../selection/markupSelection";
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

/** Moves markups by a step, inside their pages. Pages can be turned, so the same way on the screen is another on each. */
export function nudgeMarkups(
  store: AnnotationStore,
  ids: readonly string[],
  stepOn: (page: number) => Point,
  options: MoveOptions,
): StoreChange | null {
  const pages = groupBy(movableMarkups(store, ids, options), ({ page }) => page);
  return runStoreChange(store, { source: "nudge" }, () => ({
    modified: Array.from(pages, ([page, markups]) => {
      const step = clampPointToRect(stepOn(page), reachOf(markups, options));
      return storeShift(store, markups, step, "nudge")?.modified ?? [];
    }).flat(),
  }));
}

/** Those of the markups that may be moved. */
export function movableMarkups(store: AnnotationStore, ids: readonly string[], { admin }: MoveOptions): Annotation[] {
  return editableMarkups(store, ids, admin).filter(isMovableMarkup);
}

class MoveGesture extends EditGesture {
  readonly kind = "move";
  #reach: Rect | null = null;
  /** The originals as the reader sees them, once they are dragged to another page. */
  #seen: readonly Annotation[] | null = null;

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
    const [left, reached] = [readerSpace(from), readerSpace(to)];
    this.#seen ??= this.originals.map((markup) => markupAsSeen(markup, left));
    const start = transformPoint(left.fromPage, this.start);
    const end = transformPoint(reached.fromPage, over.point);
    const bounds = moveRect(rectUnionAll(this.#seen.map(({ rect }) => rect)), end.x - start.x, end.y - start.y);
    const { pagePadding: edge = DEFAULT_PADDING } = this.options;
    const dx = end.x - start.x + shiftInto(bounds.x1, bounds.x2, edge, reached.width - edge);
    const dy = end.y - start.y + shiftInto(bounds.y1, bounds.y2, edge, reached.height - edge);
    return this.#seen.map((markup) => movedToPage(markupOnSheet(moveMarkup(markup, dx, dy), reached), to.index, to));
  }
}

/** The shift that brings a span into another one; none when it doesn't fit there. */
function shiftInto(low: number, high: number, min: number, max: number): number {
  return high - low > max - min ? 0 : clamp(0, min - low, max - high);
}

function roomOn({ cropBox, userUnit }: PageGeometry, { pagePadding = DEFAULT_PADDING }: MoveOptions): Rect {
  return inflateRect(cropBox, -pagePadding / userUnit);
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
