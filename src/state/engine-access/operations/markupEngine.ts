import type { Point, Rect } from "@quorvel/core/geometry";

/** The markup engine under the person's pointer. */
export interface MarkupEngineOperations {
  /** Null when nothing is near enough, or snapping is off. The tolerance is in page units. */
  snapToDrawing(pageIndex: number, point: Point, tolerance: number): Point | null;
  /** Frames a place on a page; null takes the frame away. */
  highlightBox(pageIndex: number, box: Rect | null): void;
}
