import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { addPoints, rotatePoint, subtractPoints } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";

/** In points of paper. */
const MIN_SIDE = 1;

type Span = readonly [low: number, high: number];

/**
 * The new box of a turned box, one of whose corners or edges was dragged to the point. The direction, -1, 0 or 1 on
 * each axis, tells which; the side opposite stays where it is on the page.
 */
export function resizeBoxFromHandle(
  { box, rotation }: { readonly box: Rect; readonly rotation: number },
  direction: Point,
  point: Point,
  keepAspect: boolean,
  userUnit = 1,
): Rect {
  const least = MIN_SIDE / userUnit;
  const centre = rectCentre(box);
  const { x, y } = rotation === 0 ? point : rotatePoint(point, -degToRad(rotation), centre);
  let across = dragSpan([box.x1, box.x2], direction.x, x, least);
  let up = dragSpan([box.y1, box.y2], direction.y, y, least);
  const [width, height] = [rectWidth(box), rectHeight(box)];
  if (keepAspect && direction.x !== 0 && direction.y !== 0 && width > 0 && height > 0) {
    const scaleX = lengthOf(across) / width;
    const scaleY = lengthOf(up) / height;
    const wanted = Math.abs(scaleX - 1) >= Math.abs(scaleY - 1) ? scaleX : scaleY;
    const scale = Math.max(wanted, Math.min(least, width) / width, Math.min(least, height) / height);
    across = withLength(across, direction.x, width * scale);
    up = withLength(up, direction.y, height * scale);
  }
  const resized = { x1: across[0], y1: up[0], x2: across[1], y2: up[1] };
  return rotation === 0 ? resized : withCentreTurned(resized, rotation, centre);
}

function lengthOf([low, high]: Span): number {
  return high - low;
}

function dragSpan(span: Span, direction: number, to: number, least: number): Span {
  if (direction === 0) return span;
  const [low, high] = span;
  return withLength(span, direction, Math.max(direction < 0 ? high - to : to - low, Math.min(least, lengthOf(span))));
}

/** The span of another length, its far end where it was. */
function withLength([low, high]: Span, direction: number, length: number): Span {
  return direction < 0 ? [high - length, high] : [low, low + length];
}

/** A box turns about its own centre, so a side stays in place only when the new centre is turned about the old one. */
function withCentreTurned(box: Rect, rotation: number, oldCentre: Point): Rect {
  const centre = rectCentre(box);
  const shift = subtractPoints(rotatePoint(centre, degToRad(rotation), oldCentre), centre);
  const { x: x1, y: y1 } = addPoints({ x: box.x1, y: box.y1 }, shift);
  const { x: x2, y: y2 } = addPoints({ x: box.x2, y: box.y2 }, shift);
  return { x1, y1, x2, y2 };
}
