import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { addPoints, rotatePoint, subtractPoints } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { rectAbout } from "../../geometry/bounds/boxKinds";
import { boxCorners } from "../../geometry/paths/clouds";

const LEAST_COMPONENT = 1e-9;

/** A damaged record may hold a rotation that is no number. */
export function finiteTurn(rotation: number): number {
  return Number.isFinite(rotation) ? rotation : 0;
}

/** The corner at which the text begins, where the turned box shows it. */
export function textCorner(box: Rect, turn: number): Point {
  return boxCorners(box, turn)[3];
}

/** The box in a new size, with its top left corner where it was on the page. */
export function anchoredBox(box: Rect, rotation: number, width: number, height: number): Rect {
  const turn = finiteTurn(rotation);
  if (turn === 0) return { x1: box.x1, y1: box.y2 - height, x2: box.x1 + width, y2: box.y2 };
  const fromCentre = rotatePoint({ x: -width / 2, y: height / 2 }, degToRad(turn));
  return rectAbout(subtractPoints(textCorner(box, turn), fromCentre), width, height);
}

/** The box in a new height, with its top edge where it was on the page. */
export function growBoxDown(box: Rect, rotation: number, height: number): Rect {
  const turn = finiteTurn(rotation);
  if (turn === 0) return { ...box, y1: box.y2 - height };
  const down = rotatePoint({ x: 0, y: (rectHeight(box) - height) / 2 }, degToRad(turn));
  return rectAbout(addPoints(rectCentre(box), down), rectWidth(box), height);
}

/** How wide the box can get before its top edge reaches the edge of the page; null when there is no room. */
export function roomToEdge(box: Rect, rotation: number, page: Rect): number | null {
  const turn = finiteTurn(rotation);
  const corner = textCorner(box, turn);
  const direction = rotatePoint({ x: 1, y: 0 }, degToRad(turn));
  const room = Math.min(
    roomAlong(direction.x, corner.x, page.x1, page.x2),
    roomAlong(direction.y, corner.y, page.y1, page.y2),
  );
  return room > 0 && Number.isFinite(room) ? room : null;
}

function roomAlong(step: number, from: number, min: number, max: number): number {
  if (Math.abs(step) <= LEAST_COMPONENT) return Number.POSITIVE_INFINITY;
  return ((step > 0 ? max : min) - from) / step;
}
