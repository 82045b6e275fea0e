import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import type { Drawing } from "../../drawing/drawing";

/** The markup engine under the person's pointer. */
export interface MarkupEngineOperations {
  /** Null when nothing is near enough, or snapping is off. The tolerance is in page units. */
  snapToDrawing(pageIndex: number, point: Point, tolerance: number): Point | null;
  /** Frames a place on a page; null takes the frame away. */
  highlightBox(pageIndex: number, box: Rect | null): void;
  /** Makes a markup of the shape that is being drawn, if it has enough points: no save or draft holds it before. */
  finishHalfDrawn(): void;
  /** Whether such a shape waits until this drawing is in front again. */
  isHalfDrawn(drawing: Drawing): boolean;
}
