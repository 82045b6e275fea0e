import {
  bumpsAlong,
  cloudBulgeSize,
  distinctPoints,
  equalParts,
  outerSide,
} from "@quorvel/annotations/geometry/paths/clouds";
import { CLOSE_OP } from "@quorvel/annotations/geometry/paths/path";
import type { PathOp } from "@quorvel/annotations/geometry/paths/pathOp";
import { seededRandom } from "@quorvel/annotations/geometry/paths/randomSource";
import type { Point } from "@quorvel/core/geometry/geometry";
import { polylineLength } from "@quorvel/core/geometry/polygon";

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
  const distinct = distinctPoints(points, closed);
  if (distinct.length < 2) return [];
  const isRing = closed && distinct.length > 2;
  const line = isRing ? [...distinct, distinct[0]] : distinct;
  const side = winding === undefined ? outerSide(distinct) : winding === 1 ? -1 : 1;
  const size = Math.max(cloudBulgeSize(intensity), polylineLength(line) / MAX_EQUAL_BUMPS);
  const random = randomSeed === undefined ? null : seededRandom(randomSeed);
  const path = bumpsAlong(line, side, (length) => (random ? randomParts(length, random) : equalParts(length, size)));
  return isRing ? [...path, CLOSE_OP] : path;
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
