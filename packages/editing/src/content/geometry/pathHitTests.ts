/** Whether a point or a box meets what a path paints. */

import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { distanceToSegment, segmentsIntersect } from "@quorvel/core/geometry/polygon";
import {
  inflateRect,
  moveRect,
  rectCentre,
  rectContainsPoint,
  rectCorners,
  rectsIntersect,
} from "@quorvel/core/geometry/rect";
import type { PathObject } from "../objects/page-objects/pageObject";
import { invertIfRegular } from "./pathCutting";

const MAX_TILES = 1_000_000;
const NEIGHBOURS = [-1, 0, 1];

/** How far a point is from what is painted, infinite when that is more than the tolerance from the path's box. */
export function pathDistance(path: PathObject, point: Point, tolerance: number): number {
  if (!rectContainsPoint(path.bounds, point, tolerance)) return Number.POSITIVE_INFINITY;
  if (path.filled && pointInPath(path, point)) return 0;
  let nearest = Number.POSITIVE_INFINITY;
  for (const [from, to] of segmentsOf(path)) nearest = Math.min(nearest, distanceToSegment(point, from, to));
  return Math.max(0, nearest - path.halfWidth);
}

/** A single point is a segment too. */
function* segmentsOf({ rings, filled }: PathObject): Generator<[Point, Point]> {
  for (const { points, closed } of rings) {
    if (closed || filled || points.length === 1) yield [points[points.length - 1], points[0]];
    for (let index = 1; index < points.length; index++) yield [points[index - 1], points[index]];
  }
}

/** Whether a point lies inside the path's outline, as its own rule judges that. */
function pointInPath({ rings, evenOdd }: PathObject, { x, y }: Point): boolean {
  let [crossings, winding] = [0, 0];
  for (const { points } of rings) {
    for (const [index, to] of points.entries()) {
      const from = points.at(index - 1)!;
      if (from.y <= y === to.y <= y) continue;
      if (from.x + ((y - from.y) / (to.y - from.y)) * (to.x - from.x) <= x) continue;
      crossings++;
      winding += to.y > from.y ? 1 : -1;
    }
  }
  return evenOdd ? crossings % 2 === 1 : winding !== 0;
}

/** The copy of a pattern's path that lies nearest to a point; null when that is beyond the tolerance. */
export function tileCopyAt(path: PathObject, point: Point, tolerance: number): PathObject | null {
  const { tile } = path;
  if (!tile || !(tile.xstep > 0 && tile.ystep > 0) || !Number.isFinite(tile.xstep + tile.ystep)) return null;
  if (tile.areas && !tile.areas.some((area) => rectContainsPoint(area, point, tolerance))) return null;
  const toPattern = invertIfRegular(tile.matrix);
  if (!toPattern) return null;
  const place = transformPoint(toPattern, point);
  const [column, row] = [Math.floor((place.x - tile.x0) / tile.xstep), Math.floor((place.y - tile.y0) / tile.ystep)];
  if (!(Math.abs(column) <= MAX_TILES && Math.abs(row) <= MAX_TILES)) return null;
  let nearest: PathObject | null = null;
  let distance = Number.POSITIVE_INFINITY;
  for (const right of NEIGHBOURS) {
    for (const up of NEIGHBOURS) {
      const copy = movedTile(path, (column + right) * tile.xstep, (row + up) * tile.ystep);
      const away = pathDistance(copy, point, tolerance);
      if (away < distance) [nearest, distance] = [copy, away];
    }
  }
  return distance <= tolerance ? nearest : null;
}

/** Moves a path within its pattern. */
function movedTile(path: PathObject, x: number, y: number): PathObject {
  const [a, b, c, d] = path.tile!.matrix;
  const [dx, dy] = [a * x + c * y, b * x + d * y];
  const rings = path.rings.map(({ points, closed }) => ({
    closed,
    points: points.map((point) => ({ x: point.x + dx, y: point.y + dy })),
  }));
  return { ...path, bounds: moveRect(path.bounds, dx, dy), rings };
}

/** Whether a path paints on a box or touches it. That isn't asked of patterns, whose copies are everywhere. */
export function pathTouchesRect(path: PathObject, rect: Rect): boolean {
  if (path.tile || !rectsIntersect(path.bounds, rect)) return false;
  const reach = inflateRect(rect, path.stroked ? path.halfWidth : 0);
  for (const [from, to] of segmentsOf(path)) if (segmentMeetsRect(from, to, reach)) return true;
  return path.filled && pointInPath(path, rectCentre(rect));
}

/** What runs through a box without ending in it crosses one of its diagonals. */
function segmentMeetsRect(from: Point, to: Point, rect: Rect): boolean {
  if (rectContainsPoint(rect, from) || rectContainsPoint(rect, to)) return true;
  const [a, b, c, d] = rectCorners(rect);
  return segmentsIntersect(from, to, a, c) || segmentsIntersect(from, to, b, d);
}
