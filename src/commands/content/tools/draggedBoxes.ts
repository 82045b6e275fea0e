/** Where the tools find what they take hold of. Boxes are in page units, y upwards. */
import { type BoxHandle, resizeBoxByHandle } from "@app/widgets/view-aids/resizeBoxByHandle";
import { broughtInside } from "@quorvel/annotations/measuring/labels/placement/placeLabel";
import type { PageRotation, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { nearestQuarter, normaliseRotation, turnPoint, turnRect } from "@quorvel/core/geometry/page";
import { hangingRect, type ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import {
  rectCentre,
  rectContainsPoint,
  rectFromTwoPoints,
  rectHeight,
  rectWidth,
  transformRect,
} from "@quorvel/core/geometry/rect";
import type { ContentObject } from "../redaction-marks/pageEditStore";

/** What a press without a drag gives to a new text, in points. */
export const NEW_TEXT_SIZE: Size = { width: 200, height: 40 };
const LEAST_SIDE = 4;

/** The box between two points, or one of the given size that hangs from the first where they are too close. */
export function boxFromDrag(sheet: ReaderSpace, from: Point, to: Point, tapSize: Size): Rect {
  const box = rectFromTwoPoints(from, to);
  if (rectWidth(box) >= LEAST_SIDE && rectHeight(box) >= LEAST_SIDE) return box;
  return hangingRect(sheet, from, tapSize);
}

/** The same box where all of it is on the sheet. Texts find their own way there, by `boxToSheetEdge`. */
export function boxOnSheet(sheet: ReaderSpace, box: Rect): Rect {
  const whole = { x1: 0, y1: 0, x2: sheet.width, y2: sheet.height };
  return transformRect(sheet.toPage, broughtInside(transformRect(sheet.fromPage, box), whole));
}

/** By the place where each stands. A text has one alone, for its width: where its lines end. */
export function handlesOf(object: ContentObject): readonly (readonly [BoxHandle, Point])[] {
  const { x1, y1, x2, y2 } = object.bounds;
  if (object.kind === "text") {
    const { x, y } = rectCentre(object.bounds);
    const ahead = turnPoint({ x: 1, y: 0 }, textTurn(object));
    return [["e", { x: x + (ahead.x * (x2 - x1)) / 2, y: y + (ahead.y * (y2 - y1)) / 2 }]];
  }
  return [
    ["nw", { x: x1, y: y2 }],
    ["ne", { x: x2, y: y2 }],
    ["se", { x: x2, y: y1 }],
    ["sw", { x: x1, y: y1 }],
  ];
}

/** The quarter turn on the page that is nearest to how an object's lines run. */
export function textTurn(object: ContentObject): PageRotation {
  return object.kind === "text" ? nearestQuarter(object.angle) : 0;
}

/** The object's box after one of its handles moved. */
export function boxAfterHandle(object: ContentObject, handle: BoxHandle, move: Point, keepsAspect: boolean): Rect {
  const turn = textTurn(object);
  const back = normaliseRotation(-turn);
  const { x, y } = turnPoint(move, back);
  return turnRect(resizeBoxByHandle(turnRect(object.bounds, back), handle, { dx: x, dy: y }, { keepsAspect }), turn);
}

/** How long lines can be that fill a box as the object's own do. */
export function lineRoom(object: ContentObject, box: Rect): number {
  return textTurn(object) % 180 === 0 ? rectWidth(box) : rectHeight(box);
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
