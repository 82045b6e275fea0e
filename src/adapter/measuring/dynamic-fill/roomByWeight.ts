import type { Point } from "@quorvel/core/geometry/geometry";
import { midpoint, pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment, polygonArea } from "@quorvel/core/geometry/polygon";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { inksUnder, placesOn } from "./alongOutline";
import { hatchesAmong } from "./hatches";
import { leavesAmong, withoutLeaves } from "./leaves";
import { goesOnBehind, type Ring, ringHolds, segmentsOfRing, type WallSegment } from "./rings";
import { GivenUp, type Room, type RoomSearch } from "./roomSearch";
import { inkOfLine, partitionsAmong, STRAY, THINNEST_WALL, type Walls, wallFaces, wallsOf } from "./wallLines";
import { outlineOfWalls, type WallSearch } from "./wallOutline";

/** Metres. */
const SHORTEST_PARTITION = 0.5;
/** Counters and cupboards at a wall are no deeper. */
const DEEPEST_CUPBOARD = 0.85;
/** Square metres. */
const SMALLEST_PILLAR = 0.015;
/** What parts a room may lie on single lighter lines to this part: the edges of furniture do. */
const MOST_SINGLE = 0.45;
/** Of the weight of the walls: lines from here on can show that something fills an opening, or part a room. */
const CLEAR = 0.2;
/** Of the weight of the walls round a room: what is drawn lighter within it is equipment, and no pillar. */
const SOLID = 0.9;
/** Where more than this part of the outline's length is drawn within a room as heavily as its walls, pens don't tell them. */
const MOST_WITHIN = 0.5;
/** Among more walls a click would take seconds. */
const MAX_WALL_LINES = 20_000;

/** The room round a point by the heaviest lines that close one, and by lighter ones that part it. */
export function findRoomByWeight(search: RoomSearch): Room | null {
  const { lines, within, metre, pens, checkTime } = search;
  const clear = lines.filter((line) => inkOfLine(line) >= CLEAR * pens.heavy);
  // The lines of hatches could pass for walls.
  const hatches = hatchesAmong(clear, metre, checkTime);
  const solid = lines.filter((line) => !hatches.has(line));
  const wallSearch = { ...search, lines: solid, leaves: leavesAmong(solid, within, metre) };
  const [heaviest, ...others] = wallWeights(wallSearch);
  if (heaviest === undefined) return null;
  const room = roomOfWeight(heaviest, wallSearch);
  if (room && search.hasWrittenArea(room) === false) {
    for (const weight of others) {
      const lighter = roomOfWeight(weight, wallSearch);
      if (lighter && search.hasWrittenArea(lighter)) return lighter;
    }
  }
  if (room || others.length === 0) return room;
  // Where not even all of them close, fewer won't.
  const lightest = roomOfWeight(others.pop()!, wallSearch);
  if (!lightest) return null;
  for (const weight of others) {
    const heavier = roomOfWeight(weight, wallSearch);
    if (heavier) return heavier;
  }
  return lightest;
}

/** The weights from which on lines may be walls, the heaviest first. */
function wallWeights({ lines, pens }: RoomSearch): number[] {
  const inks = new Set(lines.flatMap(([, , ink]) => (ink !== undefined && ink >= pens.lightest ? [ink] : [])));
  const weights: number[] = [];
  for (const ink of [...inks].sort((a, b) => b - a)) {
    if (ink > pens.heavy) continue;
    if (weights.length === 0 || ink < SOLID * weights.at(-1)!) weights.push(ink);
  }
  return weights.map((weight) => SOLID * weight);
}

/** The room by the lines that are at least so heavy, and by lighter ones that run as the two faces of a wall. */
function roomOfWeight(weight: number, search: WallSearch): Room | null {
  const { lines, metre, pens } = search;
  let walls = wallsWhere((line) => inkOfLine(line) >= weight, search);
  let room = outlineOfWalls(walls, CLEAR * weight, search);
  if (!room) return null;
  const lighter = lines.filter((line) => inkOfLine(line) >= pens.lightest && inkOfLine(line) < weight);
  const faces = new Set(wallFaces(lighter, walls.lines, metre));
  const single = lighter.filter((line) => !faces.has(line));
  let isDoubtful = false;
  const possible: Room[] = [room];
  for (const added of [faces, new Set(lighter)]) {
    if (added.size === 0) continue;
    const all = wallsWhere((line) => inkOfLine(line) >= weight || added.has(line), search);
    const part = outlineOfWalls(all, CLEAR * weight, search);
    if (part) possible.push(part);
    if (!part || !goesOnBehind(room.ring, part.ring, DEEPEST_CUPBOARD * metre)) continue;
    // These may be thin walls all the same.
    if (shareOn(single, part.ring, room.ring) > MOST_SINGLE) isDoubtful = true;
    else [walls, room] = [all, part];
  }
  possible.push(partitionedOff(room, walls, weight, search) ?? room);
  const { ring, islands } = possible.find((one) => search.hasWrittenArea(one)) ?? possible.at(-1)!;
  const solid = SOLID * weightOfWalls(room.ring, walls);
  const isPillar = (island: Ring) =>
    polygonArea(island) >= SMALLEST_PILLAR * metre ** 2 && (inksUnder(island, walls.lines)[0] ?? 0) >= solid;
  isDoubtful ||= shareWithin(ring, SOLID * pens.heavy, search) > MOST_WITHIN;
  return { ok: true, ring: withoutLeaves(ring, metre), islands: islands.filter(isPillar), isDoubtful };
}

/** How long the lines within an outline are that have a weight at least, against the outline itself. */
function shareWithin(ring: Ring, weight: number, { within, metre }: RoomSearch): number {
  const sides = segmentsOfRing(ring);
  const { x1, y1, x2, y2 } = rectFromPoints(ring);
  let length = 0;
  within(x1, y1, x2, y2, ([from, to, ink = 0, isDashed]) => {
    if (isDashed || ink < weight) return;
    const middle = midpoint(from, to);
    if (!ringHolds(ring, middle.x, middle.y)) return;
    // Not what the walls themselves are made of.
    const isBesideWall = sides.some(([start, end]) => distanceToSegment(middle, start, end) <= THINNEST_WALL * metre);
    if (!isBesideWall) length += pointDistance(from, to);
  });
  return length / sides.reduce((sum, [from, to]) => sum + pointDistance(from, to), 0);
}

function wallsWhere(isWall: (line: WallSegment) => boolean, { lines, point, metre }: RoomSearch): Walls {
  const walls = lines.filter(isWall);
  if (walls.length > MAX_WALL_LINES) throw new GivenUp();
  return wallsOf(walls, point, metre);
}

/** Of what only the part of a room has as its outline, how much lies on lines of one kind. */
function shareOn(lines: readonly WallSegment[], part: Ring, room: Ring): number {
  const edges = segmentsOfRing(room);
  const own = placesOn(segmentsOfRing(part)).filter((place) => !isOn(place, edges));
  return own.filter((place) => isOn(place, lines)).length / Math.max(1, own.length);
}

const isOn = (place: Point, lines: readonly WallSegment[]) =>
  lines.some(([from, to]) => distanceToSegment(place, from, to) <= STRAY);

/** Where thin partitions divide the room after all, the part with the point. */
function partitionedOff(room: Room, walls: Walls, weight: number, search: WallSearch): Room | null {
  const { lines, leaves, metre } = search;
  const { known } = walls;
  const lighter = lines.filter((line) => !known.has(line) && !leaves.has(line));
  const isInside = ([from, to]: WallSegment) => {
    const { x, y } = midpoint(from, to);
    return ringHolds(room.ring, x, y);
  };
  const shortest = SHORTEST_PARTITION * metre;
  const partitions = new Set(partitionsAmong(lighter, walls, { heavy: weight, shortest, isInside }));
  if (partitions.size === 0) return null;
  const all = wallsWhere((line) => known.has(line) || partitions.has(line), search);
  const part = outlineOfWalls(all, CLEAR * weight, search);
  return part && goesOnBehind(room.ring, part.ring, DEEPEST_CUPBOARD * metre) ? part : null;
}

/** How heavy the walls round a room are: a quarter of its outline lies on lines at least so heavy. */
function weightOfWalls(ring: Ring, { lines }: Walls): number {
  // Markups may lie on the drawing's own lines.
  const drawn = lines.filter(([, , ink]) => ink !== undefined);
  const inks = inksUnder(ring, drawn);
  return inks[Math.floor((3 / 4) * (inks.length - 1))] ?? 0;
}
