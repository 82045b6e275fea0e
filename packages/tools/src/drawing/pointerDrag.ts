import type { Point } from "@quorvel/core/geometry/geometry";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { pointerUnitsPerPixel } from "./defaults/pagePoints";

/** Points of paper: what is drawn no larger than this along both axes was a click. */
export const CLICK_SIZE = 2;

/** A finger or a pen wanders more than a mouse. */
export const DRAG_PIXELS = { mouse: 6, pen: 12, touch: 12 } as const;

/** The larger of the distances along the two axes. */
export function axisDistance(a: Point, b: Point): number {
  return Math.max(Math.abs(a.x - b.x), Math.abs(a.y - b.y));
}

/** The smaller of the distances along the two axes: the shorter side of the box between the points. */
export function shorterSide(a: Point, b: Point): number {
  return Math.min(Math.abs(a.x - b.x), Math.abs(a.y - b.y));
}

/** True when the pointer has gone so far from its press that letting it go ends a drag, not a click. */
export function hasDragged(press: Point, { viewer, pointerKind }: ViewerPointer): boolean {
  return axisDistance(press, viewer) >= DRAG_PIXELS[pointerKind];
}

/** True when the points lie as near each other as those of a click. Close up a drag between them counts: walls are thin. */
export function isClickSized(a: Point, b: Point, pointer: ViewerPointer): boolean {
  const size = axisDistance(a, b);
  // Where page units are larger than points, the pixels alone decide.
  return size <= CLICK_SIZE && size < DRAG_PIXELS[pointer.pointerKind] * pointerUnitsPerPixel(pointer);
}
