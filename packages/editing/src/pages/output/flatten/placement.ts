import { type Matrix, type Rect, rectFromCoords, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry";
import { PagesError } from "../../frame";
import { contentNumbers } from "../pageDrawing";

/** The largest size of any number that places a markup. */
export const MAX_PLACEMENT = 1_000_000_000;

const LEAST_SIDE = 1e-9;

/** Puts an appearance, as far as its box shows it, onto the rectangle of its annotation. Null for one that has no place. */
export function placementMatrix(box: Rect, matrix: Matrix, rect: Rect): Matrix | null {
  const drawn = transformRect(matrix, box);
  const target = rectFromCoords(rect.x1, rect.y1, rect.x2, rect.y2);
  const scale = (from: number, to: number) => (from <= LEAST_SIDE ? 1 : to / from);
  const [sx, sy] = [scale(rectWidth(drawn), rectWidth(target)), scale(rectHeight(drawn), rectHeight(target))];
  const placement: Matrix = [sx, 0, 0, sy, target.x1 - drawn.x1 * sx, target.y1 - drawn.y1 * sy];
  return placement.every((value) => Math.abs(value) <= MAX_PLACEMENT) ? placement : null;
}

/** Keeps an annotation upright on a turned page, about its corner that is the upper left one when nothing is turned. */
export function noRotateMatrix(pageRotation: number, rect: Rect): Matrix | null {
  const rotation = ((Math.round(pageRotation / 90) % 4) + 4) % 4;
  if (rotation === 0) return null;
  const { x1, y1, x2, y2 } = rectFromCoords(rect.x1, rect.y1, rect.x2, rect.y2);
  const turns = [
    { linear: [0, 1, -1, 0], corner: [x1, y1] },
    { linear: [-1, 0, 0, -1], corner: [x2, y1] },
    { linear: [0, -1, 1, 0], corner: [x2, y2] },
  ];
  const {
    linear: [a, b, c, d],
    corner: [x, y],
  } = turns[rotation - 1];
  return [a, b, c, d, x - a * x1 - c * y2, y - b * x1 - d * y2];
}

export function placedNumbers(values: readonly number[]): string {
  if (values.every((value) => Math.abs(value) < 1e20)) return contentNumbers(values, 6);
  throw new PagesError("size", "A markup's position is out of range.");
}
