import { appendArc, CLOSE_OP, cloudBulgeSize, moveTo, type PathOp } from "@quorvel/annotations/geometry/paths";
import { seededRandom } from "@quorvel/annotations/geometry/paths/randomSource";
import { midpoint, type Point, pointDistance, polygonSignedArea, polylineLength } from "@quorvel/core/geometry";

/** Points closer than this are one point. */
const SAME_POINT = 1e-6;
/** However small a border's bumps are meant to be. */
const MAX_EQUAL_BUMPS = 4000;
const SHORTEST_RANDOM_BUMP = 2;
const RANDOM_SPREAD = 19;

export interface DraftCloudOptions {
  readonly closed: boolean;
  /** The side of the path on which the bumps lie: 1 for its right, -1 for its left; outwards by itself. */
  readonly winding?: 1 | -1;
  /** Gives the bumps random sizes, always the same for the same text. */
  readonly randomSeed?: string;
}

/** The cloud along a path that is being drawn. Unlike those of a finished ring (`cloudPath`), its bumps end at the points. */
export function draftCloudPath(
  points: readonly Point[],
  intensity: number | undefined,
  { closed, winding, randomSeed }: DraftCloudOptions,
): PathOp[] {
  const line = distinctPoints(points);
  if (line.length < 2) return [];
  const isRing = closed && line.length > 2;
  const corners = isRing ? [...line, line[0]] : line;
  const side = winding ?? (polygonSignedArea(line) < 0 ? -1 : 1);
  const size = Math.max(cloudBulgeSize(intensity), polylineLength(corners) / MAX_EQUAL_BUMPS);
  const random = randomSeed === undefined ? null : seededRandom(randomSeed);

  const path = [moveTo(corners[0])];
  for (let i = 1; i < corners.length; i++) {
    const length = pointDistance(corners[i - 1], corners[i]);
    if (length <= SAME_POINT) continue;
    appendBumps(
      path,
      corners[i - 1],
      corners[i],
      random ? randomParts(length, random) : equalParts(length, size),
      side,
    );
  }
  if (isRing) path.push(CLOSE_OP);
  return path;
}

function distinctPoints(points: readonly Point[]): Point[] {
  const kept: Point[] = [];
  for (const point of points) {
    const last = kept.at(-1);
    if (!last || pointDistance(last, point) > SAME_POINT) kept.push(point);
  }
  if (kept.length > 2 && pointDistance(kept[0], kept[kept.length - 1]) <= SAME_POINT) kept.pop();
  return kept;
}

function equalParts(length: number, size: number): number[] {
  const count = Math.max(1, Math.floor(length / size));
  return new Array(count).fill(length / count);
}

function randomParts(length: number, random: () => number): number[] {
  const parts: number[] = [];
  let sum = 0;
  const most = Math.ceil(length / SHORTEST_RANDOM_BUMP) + 1;
  while (sum < length && parts.length < most) {
    const part = SHORTEST_RANDOM_BUMP * (1 + RANDOM_SPREAD * random());
    parts.push(part);
    sum += part;
  }
  return parts.map((part) => (part * length) / sum);
}

/** Half circles whose diameters lie on the segment. */
function appendBumps(path: PathOp[], start: Point, end: Point, parts: readonly number[], side: 1 | -1): void {
  const length = pointDistance(start, end);
  const at = (distance: number): Point => ({
    x: start.x + ((end.x - start.x) * distance) / length,
    y: start.y + ((end.y - start.y) * distance) / length,
  });
  const backwards = Math.atan2(start.y - end.y, start.x - end.x);
  let done = 0;
  for (const part of parts) {
    appendArc(path, midpoint(at(done), at(done + part)), part / 2, backwards, side * Math.PI);
    done += part;
  }
}
