/** Where the tools find what they take hold of. Boxes are in page units, y upwards. */
import type { BoxHandle } from "@app/widgets/view-aids/resizeBoxByHandle";
import type { Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { rectContainsPoint, rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { ContentObject } from "../redaction-marks/pageEditStore";

/** What a press without a drag gives to a new text. */
export const NEW_TEXT_SIZE: Size = { width: 200, height: 40 };
const LEAST_SIDE = 4;

/** The box between two points, or one of the given size that hangs from the first where they are too close. */
export function boxFromDrag(from: Point, to: Point, tapSize: Size, minimum = LEAST_SIDE): Rect {
  const box = rectFromTwoPoints(from, to);
  if (rectWidth(box) >= minimum && rectHeight(box) >= minimum) return box;
  return { x1: from.x, y1: from.y - tapSize.height, x2: from.x + tapSize.width, y2: from.y };
}

/** By the place where each stands. A text has one alone, for its width. */
export function handlesOf({
  kind,
  bounds: { x1, y1, x2, y2 },
}: ContentObject): readonly (readonly [BoxHandle, Point])[] {
  if (kind === "text") return [["e", { x: x2, y: (y1 + y2) / 2 }]];
  return [
    ["nw", { x: x1, y: y2 }],
    ["ne", { x: x2, y: y2 }],
    ["se", { x: x2, y: y1 }],
    ["sw", { x: x1, y: y1 }],
  ];
}

export function handleAtPoint(object: ContentObject, point: Point, tolerance: number): BoxHandle | null {
  const found = handlesOf(object).find(([, { x, y }]) => {
    return Math.abs(x - point.x) <= tolerance && Math.abs(y - point.y) <= tolerance;
  });
  return found?.[0] ?? null;
}

/** The one that is drawn over the others. */
export function topObjectAt(objects: readonly ContentObject[], point: Point, tolerance = 0): ContentObject | null {
  return objects.findLast(({ bounds }) => rectContainsPoint(bounds, point, tolerance)) ?? null;
}
