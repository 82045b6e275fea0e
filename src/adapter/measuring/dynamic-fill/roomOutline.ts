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
} from "@quorvel/core/geometry";
import { type FoundOutline, findClosedOutline } from "./closedOutline";
import { hasOnePen, withPens } from "./onePen";
import { areFaces, isFilled, type Opening, openingsOf } from "./openings";
import { type Ring, ringHolds, type WallSegment } from "./rings";
import { lightestWall, lineInk, partitionsAmong, STRAY, type Walls, wallInkAround, wallsOf } from "./wallLines";

export interface RoomOptions {
  /** As for any closed outline, in page units. */
  readonly gap?: number;
  /** Of the building, at the page's scale. */
  readonly unitsPerMetre: number;
  readonly budgetMs?: number;
  readonly now?: () => number;
}

type Room = Extract<FoundOutline, { ok: true }>;

/** Metres, and square metres. */
const SIGHT = 15;
const WIDEST_OPENING = 5;
const WIDEST_DOOR = 1.3;
const THICKEST_WALL = 0.6;
const THICKEST_LEAF = 0.06;
const SHORTEST_PARTITION = 0.5;
/** Counters and cupboards at a wall are no deeper. */
const DEEPEST_CUPBOARD = 0.85;
const SMALLEST_ROOM = 1;
const SMALLEST_PILLAR = 0.01;

/** Of the weight of the lightest wall: lines from here on can show that something fills an opening. */
const CLEAR = 0.3;
/** Of the weight of the walls round a room: what is drawn lighter within it is equipment, and no pillar. */
const SOLID = 0.9;
/** A room may grow by this factor when only its heavier lines are taken: what stood at its walls is gone, no wall is. */
const FREED = 1.15;
/** An outline that covers more of the drawing is its frame, or a whole building. */
const MOST_OF_DRAWING = 0.5;
const MAX_WALL_LINES = 20_000;
const MAX_ROUNDS = 30;

class GivenUp extends Error {}

/**
 * The room round a point, by its walls: the heavy lines of the drawing, closed where doors and windows stand in them.
 * Floors, furniture and texts are lighter, and don't count. Null where no room can be told by that.
 */
export function findRoom(segments: readonly WallSegment[], point: Point, options: RoomOptions): Room | null {
  const heavy = wallInkAround(segments, point, SIGHT * options.unitsPerMetre);
  if (!(heavy > 0)) return null;
  const { budgetMs = 1000, now = monotonicClock } = options;
  const end = now() + budgetMs;
  try {
    return new RoomSearch(segments, point, { ...options, now }, end).room(heavy);
  } catch (error) {
    if (error instanceof GivenUp) return null;
    throw error;
  }
}

class RoomSearch {
  readonly #metre: number;
  #hasOnePen = false;

  constructor(
    private segments: readonly WallSegment[],
    private readonly point: Point,
    private readonly options: RoomOptions & { readonly now: () => number },
    private readonly end: number,
  ) {
    this.#metre = options.unitsPerMetre;
  }

  room(heavy: number): Room | null {
    let lightest = lightestWall(this.segments, heavy);
    this.#hasOnePen = hasOnePen(this.segments, lightest);
    if (this.#hasOnePen) {
      this.segments = withPens(this.segments, { heavy, metre: this.#metre, checkTime: () => this.#checkTime() });
      lightest = lightestWall(this.segments, heavy);
    }
    const walls = this.#wallsWhere((line) => lineInk(line) >= lightest);
    const room = this.#outline(walls, lightest);
    if (!room || !this.#isRoom(room)) return null;
    const { ring, islands, bridges } =
      this.#part(room, walls, { heavy, lightest }) ?? this.#emptied(room, walls, lightest);
    const solid = SOLID * weightAt(3 / 4, drawnInks(room.ring, walls));
    return {
      ok: true,
      ring: withoutLeaves(ring, THICKEST_LEAF * this.#metre),
      islands: islands.filter(
        (island) =>
          polygonArea(island) >= SMALLEST_PILLAR * this.#metre ** 2 &&
          weightAt(0, inksUnder(island, walls.lines)) >= solid,
      ),
      bridges,
    };
  }

  #isRoom({ ring }: Room): boolean {
    if (polygonArea(ring) < SMALLEST_ROOM * this.#metre ** 2) return false;
    return rectArea(rectFromPoints(ring)) <= MOST_OF_DRAWING * drawnArea(this.segments);
  }

  /** Where thin partitions divide the room after all, the part with the point. */
  #part(
    room: Room,
    walls: Walls,
    { heavy, lightest }: { readonly heavy: number; readonly lightest: number },
  ): Room | null {
    const lighter = this.segments.filter((line) => lineInk(line) < lightest);
    const isInside = (line: WallSegment) => {
      const { x, y } = midpoint(line[0], line[1]);
      return ringHolds(room.ring, x, y);
    };
    const shortest = SHORTEST_PARTITION * this.#metre;
    const partitions = new Set(partitionsAmong(lighter, walls, { heavy, shortest, isInside }));
    if (partitions.size === 0) return null;
    const part = this.#outline(
      this.#wallsWhere((line) => lineInk(line) >= lightest || partitions.has(line)),
      lightest,
    );
    return part && this.#isRoom(part) && isParted(room.ring, part.ring, DEEPEST_CUPBOARD * this.#metre) ? part : null;
  }

  /** The room without what stands at its walls in lighter lines than theirs. */
  #emptied(room: Room, walls: Walls, lightest: number): Room {
    const light = SOLID * weightAt(1 / 4, drawnInks(room.ring, walls));
    if (light <= lightest) return room;
    const emptied = this.#outline(
      this.#wallsWhere((line) => lineInk(line) >= light),
      lightest,
    );
    return emptied && polygonArea(emptied.ring) <= FREED * polygonArea(room.ring) ? emptied : room;
  }

  #wallsWhere(isWall: (line: WallSegment) => boolean): Walls {
    const lines = this.segments.filter(isWall);
    if (lines.length > MAX_WALL_LINES) throw new GivenUp();
    return wallsOf(lines, this.point);
  }

  /** Openings are closed on trial: those that bound the outline must show what fills them. */
  #outline(walls: Walls, lightest: number): Room | null {
    const { gap, now } = this.options;
    const { x, y } = this.point;
    const sizes = {
      widest: WIDEST_OPENING * this.#metre,
      widestDoor: WIDEST_DOOR * this.#metre,
      thickestWall: THICKEST_WALL * this.#metre,
      clearInk: CLEAR * lightest,
    };
    const lines = new Set(walls.lines);
    const lighter = this.segments.filter((line) => !lines.has(line));
    let openings = openingsOf(walls, sizes, () => this.#checkTime());
    const filled = new Set<Opening>();
    for (let round = 0; round < MAX_ROUNDS; round++) {
      const budgetMs = this.#checkTime();
      const found = findClosedOutline([...walls.lines, ...openings], x, y, { gap, budgetMs, now });
      if (!found.ok) return null;
      const empty = new Set<Opening>();
      for (const opening of openings) {
        if (filled.has(opening) || !isOn(found.ring, opening)) continue;
        // With one pen only the door itself shows an opening, and it stands on one face of the wall.
        const faces = openings.filter(
          (other) => other === opening || (this.#hasOnePen && areFaces(opening, other, sizes.thickestWall)),
        );
        (faces.some((face) => isFilled(face, lighter, sizes)) ? filled : empty).add(opening);
      }
      if (empty.size === 0) return found;
      openings = openings.filter((opening) => !empty.has(opening));
    }
    return null;
  }

  #checkTime(): number {
    const left = this.end - this.options.now();
    if (left <= 0) throw new GivenUp();
    return left;
  }
}

/** Whether there is more of a room beyond the longest edge that only a part of it has than cupboards fill. */
function isParted(room: Ring, part: Ring, deepest: number): boolean {
  let longest = 0;
  let beyond: Point | null = null;
  const turn = Math.sign(polygonSignedArea(part));
  for (const [index, from] of part.entries()) {
    const to = part[(index + 1) % part.length];
    const length = pointDistance(from, to);
    const middle = midpoint(from, to);
    const outwards = (distance: number): Point => ({
      x: middle.x + ((turn * distance) / length) * (to.y - from.y),
      y: middle.y - ((turn * distance) / length) * (to.x - from.x),
    });
    const beside = outwards(1);
    if (length <= longest || !ringHolds(room, beside.x, beside.y)) continue;
    longest = length;
    beyond = outwards(deepest);
  }
  return beyond !== null && ringHolds(room, beyond.x, beyond.y) && !ringHolds(part, beyond.x, beyond.y);
}

function isOn(ring: Ring, [from, to]: Opening): boolean {
  const middle = midpoint(from, to);
  return ring.some((point, index) => distanceToSegment(middle, point, ring[(index + 1) % ring.length]) <= STRAY);
}

function drawnArea(segments: readonly WallSegment[]): number {
  let [left, bottom, right, top] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [a, b] of segments) {
    left = Math.min(left, a.x, b.x);
    right = Math.max(right, a.x, b.x);
    bottom = Math.min(bottom, a.y, b.y);
    top = Math.max(top, a.y, b.y);
  }
  return (right - left) * (top - bottom);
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
  const places = ring.flatMap((from, index) => {
    const to = ring[(index + 1) % ring.length];
    const parts = Math.ceil(pointDistance(from, to) / LOOK_EVERY);
    return Array.from({ length: parts }, (_, part) => {
      const along = (part + 0.5) / parts;
      return { x: from.x + along * (to.x - from.x), y: from.y + along * (to.y - from.y), ink: 0 };
    });
  });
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
