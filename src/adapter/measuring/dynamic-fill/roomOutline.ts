import { monotonicClock } from "@quorvel/annotations/model/markupRecord";
import {
  distanceToSegment,
  midpoint,
  type Point,
  pointDistance,
  polygonArea,
  polygonSignedArea,
  rectArea,
  rectFromPoints,
  rectsIntersect,
} from "@quorvel/core/geometry";
import { type FoundOutline, findClosedOutline } from "./closedOutline";
import { hatchesAmong } from "./hatches";
import { leavesAmong, THICKEST_LEAF } from "./leaves";
import { isOpening, type Opening, possibleOpenings } from "./openings";
import { type Ring, ringHolds, segmentsOfRing, type WallSegment } from "./rings";
import { findRoomByShape } from "./roomByShape";
import {
  boxOf,
  finderOf,
  lightestWall,
  lineInk,
  measureFrom,
  partitionsAmong,
  STRAY,
  THINNEST_WALL,
  type Walls,
  wallFaces,
  wallInkAround,
  wallsOf,
} from "./wallLines";

export interface RoomOptions {
  /** As for any closed outline, in page units. */
  readonly gap?: number;
  /** Of the building, at the page's scale. */
  readonly unitsPerMetre: number;
  readonly budgetMs?: number;
  readonly now?: () => number;
}

type Room = Extract<FoundOutline, { ok: true }>;
type BackedRoom = Room & {
  /** How much of its outline has a wall behind it, from 0 to 1. */
  readonly backed: number;
  /** True for an outline that the person should check. */
  readonly isDoubtful: boolean;
};

/** Metres, and square metres. */
const SIGHT = 15;
const WIDEST_OPENING = 5;
const WIDEST_DOOR = 1.3;
const THICKEST_WALL = 0.6;
const SHORTEST_PARTITION = 0.5;
/** Counters and cupboards at a wall are no deeper. */
const DEEPEST_CUPBOARD = 0.85;
/** Bathtubs and the swings of doors. */
const DEEPEST_FIXTURE = 1;
export const SMALLEST_ROOM = 0.3;
const SMALLEST_PILLAR = 0.015;
/** Less may be the lining of a wall. */
const SMALLEST_FURNITURE = 0.3;
/** What parts a room may lie on single lighter lines to this part: the edges of furniture do. */
const MOST_SINGLE = 0.45;

/** Of the weight of the walls: lines from here on can show that something fills an opening, or part a room. */
const CLEAR = 0.2;
/** Of the weight of the walls round a room: what is drawn lighter within it is equipment, and no pillar. */
const SOLID = 0.9;
/** An outline that covers more of the drawing is its frame, or a whole building. */
const MOST_OF_DRAWING = 0.5;
/** Rooms with walls behind less of their outline end at something else; a long side may be a thin partition. */
const SURELY_BACKED = 0.7;
/** Of two outlines of a room that are backed about as much, one may leave out furniture as heavy as the walls. */
const ABOUT_AS_MUCH = 0.95;
/** The other face of a wall may run at this slope to the first one, and be drawn so much lighter or heavier. */
const BEND = 0.1;
const SAME_PEN = 0.7;
/** A room is looked for among the lines so near, in metres, and further off only where it isn't found whole. */
const FIRST_REACH = 6;
const WIDER = 8;
const MAX_WALL_LINES = 20_000;

class GivenUp extends Error {}

/**
 * The room round a point, by its walls: the heavy lines of the drawing, closed where doors and windows stand in them, or,
 * where no other face of a wall stands behind these, whatever is as thin as a wall. Null where no room can be told so.
 */
export function findRoom(segments: readonly WallSegment[], point: Point, options: RoomOptions): BackedRoom | null {
  const { budgetMs = 1000, now = monotonicClock, unitsPerMetre } = options;
  const end = now() + budgetMs;
  const drawn = segments.filter(([, , , isDashed]) => !isDashed);
  const heavy = wallInkAround(drawn, point, SIGHT * unitsPerMetre);
  if (!(heavy > 0)) return null;
  const pens = { heavy, lightest: lightestWall(drawn, heavy) };
  const largest = largestRoomIn(segments);
  const searches: RoomSearch[] = [];
  const look = (find: (search: RoomSearch) => BackedRoom | null): BackedRoom | null => {
    for (let wider = 0; ; wider++) {
      const reach = FIRST_REACH * WIDER ** wider * unitsPerMetre;
      searches[wider] ??= new RoomSearch(linesNear(segments, point, reach), point, {
        ...options,
        now,
        end,
        largest,
        pens,
      });
      const room = find(searches[wider]);
      // Of a room that reaches further, some walls may be missing.
      if (searches[wider].lineCount === segments.length || (room && isWithinReach(room.ring, point, reach)))
        return room;
    }
  };
  let byWeight: BackedRoom | null = null;
  try {
    byWeight = look((search) => search.byWeight());
    // Pens don't tell the walls of every drawing.
    const byShape = look((search) => search.byShape());
    return byWeight && byShape ? surerOf(byWeight, byShape, unitsPerMetre) : (byShape ?? byWeight);
  } catch (error) {
    if (error instanceof GivenUp) return byWeight;
    throw error;
  }
}

/** Of the rooms that the weight of the lines and their shapes tell, the one to trust. Where they differ and both seem sure, neither is. */
function surerOf(byWeight: BackedRoom, byShape: BackedRoom, metre: number): BackedRoom {
  const isWider = (one: Room, other: Room) => isParted(one.ring, other.ring, DEEPEST_FIXTURE * metre);
  const isSame = !isWider(byShape, byWeight) && !isWider(byWeight, byShape);
  if (!isSame && byWeight.backed >= SURELY_BACKED) {
    return { ...byWeight, isDoubtful: byShape.backed >= SURELY_BACKED };
  }
  if (byShape.backed > byWeight.backed) return byShape;
  const leftOut = polygonArea(byShape.ring) - polygonArea(byWeight.ring);
  const isFuller = leftOut > SMALLEST_FURNITURE * metre ** 2;
  return isSame && isFuller && byShape.backed > ABOUT_AS_MUCH * byWeight.backed ? byShape : byWeight;
}

/** How the whole drawing is drawn. */
interface Pens {
  /** The weight of the heaviest lines that stand all round the point. */
  readonly heavy: number;
  /** Lighter lines are no walls. */
  readonly lightest: number;
}

interface SearchOptions extends RoomOptions {
  readonly now: () => number;
  /** By this clock. */
  readonly end: number;
  /** In square page units. */
  readonly largest: number;
  readonly pens: Pens;
}

function linesNear(segments: readonly WallSegment[], { x, y }: Point, reach: number): WallSegment[] {
  return segments.filter(
    ([a, b]) =>
      Math.min(a.x, b.x) <= x + reach &&
      Math.max(a.x, b.x) >= x - reach &&
      Math.min(a.y, b.y) <= y + reach &&
      Math.max(a.y, b.y) >= y - reach,
  );
}

function isWithinReach(ring: Ring, { x, y }: Point, reach: number): boolean {
  return ring.every((corner) => Math.abs(corner.x - x) <= reach && Math.abs(corner.y - y) <= reach);
}

class RoomSearch {
  readonly lineCount: number;
  readonly #metre: number;
  readonly #lightest: number;
  /** But for those in dashes. */
  readonly #drawn: readonly WallSegment[];
  /** Without clear hatches: their lines could pass for walls. */
  readonly #lines: readonly WallSegment[];
  /** Finds all lines: dashes show what lies above or below, which is no wall, but it may span an opening. */
  readonly #within: Walls["within"];

  constructor(
    lines: readonly WallSegment[],
    private readonly point: Point,
    private readonly options: SearchOptions,
  ) {
    const { pens, unitsPerMetre } = options;
    this.#metre = unitsPerMetre;
    this.lineCount = lines.length;
    this.#within = finderOf(lines);
    this.#lightest = pens.lightest;
    this.#drawn = lines.filter(([, , , isDashed]) => !isDashed);
    const clear = this.#drawn.filter((line) => lineInk(line) >= CLEAR * pens.heavy);
    const hatches = hatchesAmong(clear, this.#metre, () => this.#checkTime());
    this.#lines = this.#drawn.filter((line) => !hatches.has(line));
  }

  byWeight(): BackedRoom | null {
    return this.#backed(this.#roomByWeight());
  }

  byShape(): BackedRoom | null {
    const room = findRoomByShape({
      lines: this.#drawn,
      within: this.#within,
      point: this.point,
      metre: this.#metre,
      checkTime: () => this.#checkTime(),
    });
    return this.#backed(room?.ok && this.#isRoom(room) ? room : null);
  }

  #backed(room: Room | null): BackedRoom | null {
    if (!room) return null;
    const backed = this.#backedShare(room.ring);
    // Where the walls are single lines, nothing is.
    return { ...room, backed, isDoubtful: backed > 0 && backed < SURELY_BACKED };
  }

  /** How much of an outline has the other face of a wall behind it, drawn with the same pen. */
  #backedShare(ring: Ring): number {
    const turn = Math.sign(polygonSignedArea(ring));
    const [thinnest, thickest] = [THINNEST_WALL * this.#metre, THICKEST_WALL * this.#metre];
    let [drawn, backed] = [0, 0];
    for (const side of segmentsOfRing(ring)) {
      const measure = measureFrom(side[0], side[1]);
      for (const place of placesOn([side], LOOK_EVERY)) {
        const { along } = measure(place);
        let face = 0;
        const behind: number[] = [];
        this.#within(place.x - thickest, place.y - thickest, place.x + thickest, place.y + thickest, (line) => {
          const [a, b] = [measure(line[0]), measure(line[1])];
          if (Math.min(a.along, b.along) > along || Math.max(a.along, b.along) < along) return;
          if (Math.abs(a.off - b.off) > BEND * Math.abs(a.along - b.along)) return;
          const off = (-turn * (a.off + b.off)) / 2;
          if (Math.abs(off) <= STRAY) face = Math.max(face, lineInk(line));
          else if (off >= thinnest && off <= thickest) behind.push(lineInk(line));
        });
        // Closed openings don't count.
        if (face === 0) continue;
        drawn++;
        if (behind.some((ink) => ink >= SAME_PEN * face && face >= SAME_PEN * ink)) backed++;
      }
    }
    return drawn === 0 ? 0 : backed / drawn;
  }

  #roomByWeight(): Room | null {
    const [heaviest, ...others] = this.#levels();
    if (heaviest === undefined) return null;
    const room = this.#roomOf(heaviest);
    if (room || others.length === 0) return room;
    // Where not even all of them close, fewer won't.
    const lightest = this.#roomOf(others.pop()!);
    if (!lightest) return null;
    for (const level of others) {
      const heavier = this.#roomOf(level);
      if (heavier) return heavier;
    }
    return lightest;
  }

  /** The weights that walls may be drawn with, the heaviest first. */
  #levels(): number[] {
    const { heavy } = this.options.pens;
    const inks = new Set(this.#lines.flatMap(([, , ink]) => (ink !== undefined && ink >= this.#lightest ? [ink] : [])));
    const levels: number[] = [];
    for (const ink of [...inks].sort((a, b) => b - a)) {
      if (ink > heavy) continue;
      if (levels.length === 0 || ink < SOLID * levels.at(-1)!) levels.push(ink);
    }
    return levels.map((level) => SOLID * level);
  }

  /** The room by the lines that are at least so heavy, and by lighter ones that run as the two faces of a wall. */
  #roomOf(level: number): Room | null {
    const sure = this.#wallsWhere((line) => lineInk(line) >= level);
    const whole = this.#outline(sure, level);
    if (!whole || !this.#isRoom(whole)) return null;
    const lighter = this.#lines.filter((line) => lineInk(line) >= this.#lightest && lineInk(line) < level);
    const faces = new Set(wallFaces(lighter, sure.lines, this.#metre));
    const single = lighter.filter((line) => !faces.has(line));
    let [walls, room] = [sure, whole];
    for (const added of [faces, new Set(lighter)]) {
      if (added.size === 0) continue;
      const all = this.#wallsWhere((line) => lineInk(line) >= level || added.has(line));
      const part = this.#outline(all, level);
      if (!part || !this.#isRoom(part) || !isParted(room.ring, part.ring, DEEPEST_CUPBOARD * this.#metre)) continue;
      if (shareOn(single, part.ring, room.ring) > MOST_SINGLE) continue;
      [walls, room] = [all, part];
    }
    const { ring, islands } = this.#part(room, walls, level) ?? room;
    const solid = SOLID * weightAt(3 / 4, drawnInks(room.ring, walls));
    return {
      ok: true,
      ring: withoutLeaves(ring, THICKEST_LEAF * this.#metre),
      islands: islands.filter(
        (island) =>
          polygonArea(island) >= SMALLEST_PILLAR * this.#metre ** 2 &&
          weightAt(0, inksUnder(island, walls.lines)) >= solid,
      ),
    };
  }

  #isRoom({ ring }: Room): boolean {
    if (polygonArea(ring) < SMALLEST_ROOM * this.#metre ** 2) return false;
    return !this.#isTooLarge(ring);
  }

  #isTooLarge(ring: Ring): boolean {
    return rectArea(rectFromPoints(ring)) > this.options.largest;
  }

  /** Where thin partitions divide the room after all, the part with the point. */
  #part(room: Room, walls: Walls, level: number): Room | null {
    const { known } = walls;
    const leaves = leavesAmong(this.#lines, this.#within, this.#metre);
    const lighter = this.#lines.filter((line) => !known.has(line) && !leaves.has(line));
    const isInside = (line: WallSegment) => {
      const { x, y } = midpoint(line[0], line[1]);
      return ringHolds(room.ring, x, y);
    };
    const shortest = SHORTEST_PARTITION * this.#metre;
    const partitions = new Set(partitionsAmong(lighter, walls, { heavy: level, shortest, isInside }));
    if (partitions.size === 0) return null;
    const part = this.#outline(
      this.#wallsWhere((line) => known.has(line) || partitions.has(line)),
      level,
    );
    return part && this.#isRoom(part) && isParted(room.ring, part.ring, DEEPEST_CUPBOARD * this.#metre) ? part : null;
  }

  #wallsWhere(isWall: (line: WallSegment) => boolean): Walls {
    const lines = this.#lines.filter(isWall);
    if (lines.length > MAX_WALL_LINES) throw new GivenUp();
    return wallsOf(lines, this.point, this.#metre);
  }

  /**
   * The outline round the point by these walls, with their openings closed. To test an opening takes long, so only those
   * that stand at an outline are: the ones that are none make way for a larger outline.
   */
  #outline(walls: Walls, level: number): Room | null {
    const { gap, now } = this.options;
    const sizes = {
      widest: WIDEST_OPENING * this.#metre,
      widestDoor: WIDEST_DOOR * this.#metre,
      thickestWall: THICKEST_WALL * this.#metre,
      clearInk: CLEAR * level,
    };
    const isReal = (opening: Opening) => {
      this.#checkTime();
      return isOpening(opening, walls, this.#within, sizes);
    };
    const outlineWith = (openings: readonly Opening[]): Room | null => {
      const { x, y } = this.point;
      const found = findClosedOutline([...walls.lines, ...openings], x, y, { gap, budgetMs: this.#checkTime(), now });
      return found.ok && !this.#isTooLarge(found.ring) ? found : null;
    };
    const possible = possibleOpenings(walls, sizes, () => this.#checkTime());
    const smallest = outlineWith(possible);
    if (!smallest) return null;
    const box = rectFromPoints(smallest.ring);
    const isNear = (opening: Opening) => rectsIntersect(box, rectFromPoints(opening));
    const [near, others] = [possible.filter(isNear), possible.filter((opening) => !isNear(opening))];
    const real = near.filter(isReal);
    return real.length === near.length ? smallest : outlineWith([...real, ...others.filter(isReal)]);
  }

  #checkTime(): number {
    const left = this.options.end - this.options.now();
    if (left <= 0) throw new GivenUp();
    return left;
  }
}

/** Whether there is more of a room beyond a long edge that only a part of it has than cupboards fill. */
function isParted(room: Ring, part: Ring, deepest: number): boolean {
  const turn = Math.sign(polygonSignedArea(part));
  return segmentsOfRing(part).some(([from, to]) => {
    const length = pointDistance(from, to);
    if (length <= deepest) return false;
    const middle = midpoint(from, to);
    const isBeyond = (distance: number) => {
      const x = middle.x + ((turn * distance) / length) * (to.y - from.y);
      const y = middle.y - ((turn * distance) / length) * (to.x - from.x);
      return ringHolds(room, x, y) && !ringHolds(part, x, y);
    };
    return isBeyond(1) && isBeyond(deepest);
  });
}

/** Of what only the part of a room has as its outline, how much lies on lines of one kind. */
function shareOn(lines: readonly WallSegment[], part: Ring, room: Ring): number {
  const edges = segmentsOfRing(room);
  const near = (place: Point, all: readonly WallSegment[]) =>
    all.some(([from, to]) => distanceToSegment(place, from, to) <= STRAY);
  const own = placesOn(segmentsOfRing(part), 5).filter((place) => !near(place, edges));
  return own.filter((place) => near(place, lines)).length / Math.max(1, own.length);
}

/** Places all along lines. */
function placesOn(lines: readonly WallSegment[], apart: number): Point[] {
  return lines.flatMap(([from, to]) => {
    const parts = Math.ceil(pointDistance(from, to) / apart);
    return Array.from({ length: parts }, (_, part) => {
      const along = (part + 0.5) / parts;
      return { x: from.x + along * (to.x - from.x), y: from.y + along * (to.y - from.y) };
    });
  });
}

/** How large the box round a room can be, in square page units. */
export function largestRoomIn(drawing: readonly WallSegment[]): number {
  return MOST_OF_DRAWING * rectArea(boxOf(drawing));
}

const weightAt = (share: number, inks: readonly number[]) => inks[Math.floor(share * (inks.length - 1))] ?? 0;

/** Of the drawing's own lines: markups may lie on them. */
const drawnInks = (ring: Ring, { lines }: Walls) =>
  inksUnder(
    ring,
    lines.filter(([, , ink]) => ink !== undefined),
  );

/** How far apart an outline's lines are looked at, and how far off they may be, in page units. */
const LOOK_EVERY = 20;
const UNDER = 0.1;

/** How heavy the lines under an outline are, place by place, the lightest first. Closed openings don't count. */
function inksUnder(ring: Ring, walls: readonly WallSegment[]): number[] {
  const places = placesOn(segmentsOfRing(ring), LOOK_EVERY).map((place) => ({ ...place, ink: 0 }));
  const { x1, y1, x2, y2 } = rectFromPoints(ring);
  for (const line of walls) {
    const [a, b] = line;
    const [left, right] = [Math.min(a.x, b.x) - UNDER, Math.max(a.x, b.x) + UNDER];
    const [bottom, top] = [Math.min(a.y, b.y) - UNDER, Math.max(a.y, b.y) + UNDER];
    if (left > x2 || right < x1 || bottom > y2 || top < y1) continue;
    const ink = lineInk(line);
    for (const place of places) {
      if (ink <= place.ink || place.x < left || place.x > right || place.y < bottom || place.y > top) continue;
      if (distanceToSegment(place, a, b) < UNDER) place.ink = ink;
    }
  }
  return places
    .map(({ ink }) => ink)
    .filter((ink) => ink > 0)
    .sort((a, b) => a - b);
}

/** Leaves out what stands into a room and is no thicker than an open door. */
function withoutLeaves(ring: Ring, thickness: number): Ring {
  let points = ring;
  for (let at = 0; at < points.length && points.length > 6; at++) {
    const [before, first, second, after] = [0, 1, 2, 3].map((step) => points[(at + step) % points.length]);
    const isThin = pointDistance(first, second) <= thickness && pointDistance(before, after) <= 2 * thickness;
    if (!isThin || pointDistance(before, first) <= 3 * thickness) continue;
    points = points.filter((point) => point !== first && point !== second);
    at = -1;
  }
  return points;
}
