import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromCoords, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { PagesError } from "../../frame/pagesError";
import { contentNumbers } from "../pageDrawing";

/** The largest size of any number that places a markup. */
const MAX_PLACEMENT = 1_000_000_000;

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

/** For each quarter turn of a page, what turns an annotation back. */
const TURNS_BACK = [
  [1, 0, 0, 1],
  [0, 1, -1, 0],
  [-1, 0, 0, -1],
  [0, -1, 1, 0],
] as const;

/** Keeps an annotation upright on a turned page. The corner that is its upper left one on an unturned page stays in its place. */
export function noRotateMatrix(pageRotation: number, rect: Rect): Matrix | null {
  const turns = ((Math.round(pageRotation / 90) % 4) + 4) % 4;
  if (turns === 0) return null;
  const { x1: x, y2: y } = rectFromCoords(rect.x1, rect.y1, rect.x2, rect.y2);
  const [a, b, c, d] = TURNS_BACK[turns];
  return [a, b, c, d, x - a * x - c * y, y - b * x - d * y];
}

export function placedNumbers(values: readonly number[]): string {
  if (values.every((value) => Math.abs(value) < 1e20)) return contentNumbers(values, 6);
  throw new PagesError("size", "A markup's position is out of range.");
}
