import {
  checkMatchline,
  framePoint,
  MATCHLINE_LIMITS,
  type Matchline,
  type MatchlineJoin,
} from "@app/model/measuring/rules/matchlines";
import type { ContinueOffer } from "@app/state/panel-stores/measureStore";
import { newId } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { midpoint, pointBetween, pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import type { PageNumber } from "@quorvel/core/pageCounting";

export function newJoinId(): string {
  return `j-${newId().slice(0, 8)}`;
}

/** Two sheets have one join: a new one takes the place of the old. */
export function addJoin(joins: readonly MatchlineJoin[], join: MatchlineJoin): MatchlineJoin[] {
  const isOther = ({ from, to }: MatchlineJoin) =>
    !((from === join.from && to === join.to) || (from === join.to && to === join.from));
  return [...joins.filter(isOther), join].slice(-MATCHLINE_LIMITS.joins);
}

/** A join as one of its sheets sees it. */
export interface JoinSide {
  readonly otherPage: PageNumber;
  readonly line: Matchline;
  readonly otherLine: Matchline;
}

export function matchlineSide({ from, to, fromLine, toLine }: MatchlineJoin, page: PageNumber): JoinSide | null {
  if (page === from) return { otherPage: to, line: fromLine, otherLine: toLine };
  return page === to ? { otherPage: from, line: toLine, otherLine: fromLine } : null;
}

export interface JoinPoint {
  readonly page: PageNumber;
  readonly point: Point;
}

/** Where a point of one sheet lies on the other, which may have another scale: both ends of the line meet. */
export function mapAcrossJoin(join: MatchlineJoin, page: PageNumber, point: Point): JoinPoint | null {
  const side = matchlineSide(join, page);
  if (!side) return null;
  const { line, otherLine } = side;
  const check = checkMatchline({ from: 1, to: 2, fromLine: line, toLine: otherLine }, ["1:1", "1:1"]);
  if (!check.ok) return null;
  const sized = pointBetween(line[0], point, pointDistance(...otherLine) / pointDistance(...line));
  return { page: side.otherPage, point: framePoint(check.map, sized) };
}

/** What a marker on a sheet leads to. */
export function joinTargetOf(join: MatchlineJoin, page: PageNumber): JoinPoint | null {
  const side = matchlineSide(join, page);
  return side && mapAcrossJoin(join, page, midpoint(...side.line));
}

/** How a length that ends at a matchline could go on, over the nearest one; null for a length that also begins there. */
export function continuationOffer(
  joins: readonly MatchlineJoin[],
  page: PageNumber,
  points: readonly Point[],
  tolerance: number,
): ContinueOffer | null {
  const [first] = points;
  const last = points.at(-1);
  if (points.length < 2 || !last) return null;
  let nearest: ContinueOffer | null = null;
  let least = tolerance;
  for (const join of joins) {
    const side = matchlineSide(join, page);
    if (!side || distanceToSegment(first, ...side.line) <= tolerance) continue;
    const distance = distanceToSegment(last, ...side.line);
    const next = distance <= least ? mapAcrossJoin(join, page, last) : null;
    if (!next) continue;
    least = distance;
    nearest = { join: join.id, fromPage: page, toPage: next.page, at: last, next: next.point };
  }
  return nearest;
}
