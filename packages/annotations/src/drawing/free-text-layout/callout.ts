/*
 * Moves the last point of a callout line along with a free text's box, so that the line still
 * meets the box after a resize. The end is turned back into the unturned old box, matched to one
 * of its edges, placed on the same edge of the new box and turned again about the new centre. A
 * callout that needs no change is returned as the same object, and callers rely on that identity.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { clamp, degToRad } from "@quorvel/core/geometry/numbers";
import { pointDistance, rotatePoint } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { nearestEdgeMidpoint } from "../../geometry/bounds/boxKinds";
import type { FreeTextMarkup } from "../../model/markupRecord";
import { finiteTurn, textCorner } from "./textBox";

export type Callout = NonNullable<FreeTextMarkup["callout"]>;

/** A callout that ends this close to an edge ends on it. */
const CALLOUT_EDGE_TOLERANCE = 0.05;

const near = (a: number, b: number) => Math.abs(a - b) <= CALLOUT_EDGE_TOLERANCE;
const within = (value: number, length: number) =>
  value >= -CALLOUT_EDGE_TOLERANCE && value <= length + CALLOUT_EDGE_TOLERANCE;

/** Keeps the callout's end on the edge of a box that changed its size. */
export function moveCalloutEnd(callout: Callout, oldBox: Rect, newBox: Rect, rotation: number): Callout {
  const { points } = callout;
  const numbers = [...points.flatMap(({ x, y }) => [x, y]), ...Object.values(oldBox), ...Object.values(newBox)];
  // The point before the last is read below, and a single NaN or infinity would spread into the
  // new end.
  if (points.length < 2 || !numbers.every(Number.isFinite)) return callout;
  const end = points[points.length - 1];
  const moved = movedEnd(end, points[points.length - 2], oldBox, newBox, finiteTurn(rotation));
  if (moved.x === end.x && moved.y === end.y) return callout;
  return { ...callout, points: points.with(-1, moved) };
}

function movedEnd(end: Point, knee: Point, oldBox: Rect, newBox: Rect, rotation: number): Point {
  const turn = degToRad(rotation);
  // Undoing the turn about the old centre lets the edges be tested as level and upright lines.
  const level = turn === 0 ? end : rotatePoint(end, -turn, rectCentre(oldBox));
  const fromLeft = level.x - oldBox.x1;
  const fromTop = oldBox.y2 - level.y;
  const [oldWidth, oldHeight] = [rectWidth(oldBox), rectHeight(oldBox)];
  const [width, height] = [rectWidth(newBox), rectHeight(newBox)];

  const shifted = shiftAlong(fromLeft, oldWidth, width);
  // An end slightly outside a corner, say at -0.03, is kept if nothing shifts it. One at 80 on a
  // width cut from 100 to 60 is clamped to 60.
  const along = shifted === fromLeft && fromLeft <= width ? fromLeft : clamp(shifted, 0, width);
  const place = (left: number, top: number): Point => {
    const point = { x: newBox.x1 + left, y: newBox.y2 - top };
    return turn === 0 ? point : rotatePoint(point, turn, rectCentre(newBox));
  };
  // The top edge is tested first, so an end at an upper corner counts as lying on it and not on a
  // side.
  if (near(fromTop, 0) && within(fromLeft, oldWidth)) {
    // A thicker border makes the box grow upwards too; typing leaves the top edge where it is.
    const cornerMove = pointDistance(textCorner(oldBox, rotation), textCorner(newBox, rotation));
    return along === fromLeft && near(cornerMove, 0) ? end : place(along, 0);
  }
  if (near(fromTop, oldHeight) && within(fromLeft, oldWidth)) return place(along, height);
  if ((near(fromLeft, 0) || near(fromLeft, oldWidth)) && within(fromTop, oldHeight)) {
    // An end at half the height stays at half, 25 of 50 becoming 40 of 80; others keep their
    // distance from the top, up to the new height.
    return place(along, near(fromTop, oldHeight / 2) ? height / 2 : clamp(fromTop, 0, height));
  }
  // An end on no edge goes to the middle of an edge, chosen from where the line's previous point
  // lies.
  return nearestEdgeMidpoint(newBox, rotation, knee);
}

/** The right side and the middle of an edge move with the width. */
function shiftAlong(fromLeft: number, oldWidth: number, width: number): number {
  if (width === oldWidth) return fromLeft;
  // Adding the difference keeps a small offset: 99.98 of 100 becomes 139.98 of 140.
  if (near(fromLeft, oldWidth)) return fromLeft - oldWidth + width;
  if (near(fromLeft, oldWidth / 2)) return fromLeft - oldWidth / 2 + width / 2;
  return fromLeft;
}

/** What changes in a free text that gets a new box. */
export function fitCalloutToBox(
  { box, rotation, callout }: FreeTextMarkup,
  newBox: Rect,
): { readonly box: Rect; readonly callout?: Callout } {
  // Without this check, an end that lies inside the box would jump to an edge although nothing was
  // resized.
  const unmoved = box.x1 === newBox.x1 && box.y1 === newBox.y1 && box.x2 === newBox.x2 && box.y2 === newBox.y2;
  if (unmoved || !callout) return { box: newBox };
  const moved = moveCalloutEnd(callout, box, newBox, rotation);
  return moved === callout ? { box: newBox } : { box: newBox, callout: moved };
}
