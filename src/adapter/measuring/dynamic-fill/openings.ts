import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { midpoint, pointDistance } from "@quorvel/core/geometry/point";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { nearItems } from "./nearItems";
import type { WallSegment } from "./rings";
import { countEnds, type Measured, measureFrom, placeKey, STRAY, type Walls } from "./wallLines";

/** A stretch over which a wall is left out: from its end to where it goes on, or to the wall across. */
export type Opening = readonly [Point, Point];

/** Lengths are in page units. */
export interface OpeningSizes {
  readonly widest: number;
  /** Of those that end at a wall across. */
  readonly widestDoor: number;
  readonly thickestWall: number;
  /** Lines from this weight on can show what fills an opening; lighter ones may be a floor. */
  readonly clearInk: number;
}

/** Shorter lines, in page units, don't show which way a wall runs. */
const MIN_WALL = 1;
/**
 * What runs in line with a wall far beyond its end may be so far off, in page units and as part of the thickest wall.
 * Programs round places when they plot, which turns short pieces that run aslant: these may always be off by `aslant`.
 */
const MOST_STRAY = { units: 1, part: 1 / 30, aslant: 0.6 } as const;
/** The ends of the two faces of a wall may differ by this part of the thickest wall: a door's leaf stands at one. */
const UNEVEN = 1 / 6;
/** So much of an opening is spanned by its window, threshold, screen or door. */
const SPANNED = 0.9;
/** What fills an opening may reach beyond its ends by this part of its width: the hinge stands in the wall. */
const MARGIN = 0.1;
/** Of the weight from which on lines show what fills an opening: the arc of a door is known by its shape, too. */
const SWING_INK = 1 / 3;
/** Door swings are looked for in rings of this part of the opening's width. */
const SWING_RING = 0.04;

/**
 * Where walls may be open: both faces of a wall end there, or a wall that is a single line ends loose. Many of these are no
 * openings: `isOpening` tells.
 */
export function possibleOpenings(
  walls: Walls,
  leaves: ReadonlySet<WallSegment>,
  sizes: OpeningSizes,
  checkTime: () => void,
): Opening[] {
  const ends = countEnds(walls.lines);
  const found = new Map<string, Opening>();
  const loose = new Set<Opening>();
  const look = (wall: WallSegment, start: Point, end: Point) => {
    const far = nextWall(walls, leaves, { wall, start, end }, sizes);
    if (!far) return;
    const opening: Opening = [end, far];
    const [a, b] = [placeKey(end), placeKey(far)];
    found.set(a < b ? `${a} ${b}` : `${b} ${a}`, opening);
    if (ends.get(a) === 1 && pointDistance(start, end) > sizes.thickestWall) loose.add(opening);
  };
  for (const wall of walls.lines) {
    checkTime();
    const [from, to, ink] = wall;
    // Markups have no doors.
    if (ink === undefined || leaves.has(wall) || pointDistance(from, to) < MIN_WALL) continue;
    look(wall, from, to);
    look(wall, to, from);
  }
  const openings = [...found.values()];
  const hasOtherFace = otherFacesAmong(openings, sizes.thickestWall);
  return openings.filter((opening) => loose.has(opening) || hasOtherFace(opening));
}

/** Whether there is a doorway, or a window, a threshold or a door is drawn. `within` finds all lines, not only walls. */
export function isOpening(opening: Opening, walls: Walls, within: Walls["within"], sizes: OpeningSizes): boolean {
  return isDoorway(opening, walls, sizes) || isFilled(opening, within, walls, sizes);
}

/** Tells whether there is an opening on the other face of the same wall. */
function otherFacesAmong(openings: readonly Opening[], thickestWall: number): (opening: Opening) => boolean {
  const openingsNear = nearItems(openings, 1.2 * thickestWall, ([from, to]) => midpoint(from, to));
  return (opening) =>
    openingsNear(opening).some((other) => other !== opening && areFaces(opening, other, thickestWall));
}

/** Where the line of a wall meets the next one beyond its end; null where the wall goes on at once. */
function nextWall(
  walls: Walls,
  leaves: ReadonlySet<WallSegment>,
  { wall, start, end }: { readonly wall: WallSegment; readonly start: Point; readonly end: Point },
  { widest, widestDoor, thickestWall }: OpeningSizes,
): Point | null {
  const length = pointDistance(start, end);
  const [ux, uy] = [(end.x - start.x) / length, (end.y - start.y) / length];
  const ahead = (distance: number): Point => ({ x: end.x + distance * ux, y: end.y + distance * uy });
  const limit = ahead(widest);
  const isFree = walls.free.has(wall);
  const measure = measureFrom(end, limit);
  // A short piece of wall tells its direction less exactly.
  const isAslant = start.x !== end.x && start.y !== end.y;
  const mostStray = clamp(MOST_STRAY.part * thickestWall, isAslant ? MOST_STRAY.aslant : STRAY, MOST_STRAY.units);
  const strayAt = (along: number) => clamp((STRAY * along) / length, STRAY, mostStray);
  let nearest = widest;
  let next: Point | null = null;
  const { x1, y1, x2, y2 } = rectFromPoints([end, limit]);
  walls.within(x1 - mostStray, y1 - mostStray, x2 + mostStray, y2 + mostStray, (other) => {
    if (other === wall) return;
    const [a, b] = [measure(other[0]), measure(other[1])];
    const near = Math.min(a.along, b.along);
    const stray = strayAt(near);
    if (Math.abs(a.off) <= stray && Math.abs(b.off) <= stray) {
      if (Math.max(a.along, b.along) <= STRAY || near >= nearest) return;
      nearest = near;
      next = leaves.has(other) || (isFree && walls.free.has(other)) ? null : other[a.along < b.along ? 0 : 1];
    } else if (Math.min(a.off, b.off) < -stray && Math.max(a.off, b.off) > stray) {
      const along = a.along + ((b.along - a.along) * a.off) / (a.off - b.off);
      // Wall and end may be drawn a little apart.
      if (along <= mostStray || along >= nearest) return;
      nearest = along;
      next = !isFree && along <= widestDoor ? ahead(along) : null;
    }
  });
  return nearest > STRAY ? next : null;
}

/** Whether two openings are those of the two faces of one wall. */
function areFaces([from, to]: Opening, other: Opening, thickestWall: number): boolean {
  const difference = Math.abs(pointDistance(from, to) - pointDistance(other[0], other[1]));
  if (difference > 2 * UNEVEN * thickestWall + STRAY) return false;
  const measure = measureFrom(from, to);
  const [a, b] = [measure(other[0]), measure(other[1])];
  const [first, second] = a.along < b.along ? [a, b] : [b, a];
  const thickness = Math.abs(first.off);
  return (
    thickness > STRAY &&
    thickness <= thickestWall &&
    Math.abs(first.off - second.off) <= 2 * STRAY &&
    Math.abs(first.along) <= UNEVEN * thickestWall &&
    Math.abs(second.along - pointDistance(from, to)) <= UNEVEN * thickestWall
  );
}

/** Whether a gap no wider than a door parts the two ends of one wall: a doorway needs no door to be one. */
function isDoorway([from, to]: Opening, walls: Walls, { widestDoor, thickestWall }: OpeningSizes): boolean {
  if (pointDistance(from, to) > widestDoor) return false;
  return endsWall(from, to, walls, thickestWall) && endsWall(to, from, walls, thickestWall);
}

/** Whether a wall that runs in line with an opening ends at its first point. */
function endsWall(end: Point, beyond: Point, walls: Walls, thickestWall: number): boolean {
  const measure = measureFrom(end, beyond);
  let isEnd = false;
  walls.within(end.x - STRAY, end.y - STRAY, end.x + STRAY, end.y + STRAY, (wall) => {
    if (isEnd || walls.free.has(wall)) return;
    const [a, b] = [measure(wall[0]), measure(wall[1])];
    const isInLine = Math.max(Math.abs(a.off), Math.abs(b.off)) <= STRAY;
    isEnd = isInLine && Math.abs(Math.max(a.along, b.along)) <= STRAY && !isJamb(wall, walls, thickestWall);
  });
  return isEnd;
}

/** Whether a line is the end of a wall, and no face of one: the faces leave it on the same side. */
function isJamb(wall: WallSegment, walls: Walls, thickestWall: number): boolean {
  const [from, to] = wall;
  const length = pointDistance(from, to);
  if (length > thickestWall || length === 0) return false;
  const measure = measureFrom(from, to);
  const sides = [from, to].map(({ x, y }) => {
    let side = 0;
    walls.within(x - STRAY, y - STRAY, x + STRAY, y + STRAY, (line) => {
      const isThere = line.some((end) => typeof end === "object" && pointDistance(end, { x, y }) <= STRAY);
      const offs = [measure(line[0]).off, measure(line[1]).off];
      const furthest = Math.abs(offs[0]) > Math.abs(offs[1]) ? offs[0] : offs[1];
      if (isThere && Math.abs(furthest) > length / 2) side += Math.sign(furthest);
    });
    return Math.sign(side);
  });
  return sides[0] !== 0 && sides[0] === sides[1];
}

/** Whether a window, threshold, screen or door is drawn in an opening, in lighter lines than the walls. */
function isFilled(
  [from, to]: Opening,
  within: Walls["within"],
  walls: Walls,
  { clearInk, widestDoor, thickestWall }: OpeningSizes,
): boolean {
  const width = pointDistance(from, to);
  const measure = measureFrom(from, to);
  const margin = MARGIN * width + thickestWall / 4;
  const swings = width <= 2 * widestDoor ? [new Swing(0, width), new Swing(width, width)] : [];
  let beside = 0;
  const reach = swings.length > 0 ? width + margin : thickestWall;
  const { x1, y1, x2, y2 } = rectFromPoints([from, to]);
  let isClosed = false;
  within(x1 - reach, y1 - reach, x2 + reach, y2 + reach, (line) => {
    if (isClosed) return;
    const [start, end, ink = 0] = line;
    // A threshold, or the inner edge of a window, is often as pale as the floor.
    const isWhole = (isNear(start, from) && isNear(end, to)) || (isNear(start, to) && isNear(end, from));
    if (!isWhole && ink < SWING_INK * clearInk) return;
    const [a, b] = [measure(start), measure(end)];
    const [low, high] = [Math.min(a.along, b.along), Math.max(a.along, b.along)];
    if (high < 0 || low > width || walls.known.has(line)) return;
    isClosed = isWhole;
    const isParallel = Math.abs(a.off - b.off) <= STRAY;
    if (ink >= clearInk && isParallel && Math.abs(a.off) <= 0.4 * thickestWall && high - low > 0.2 * width) {
      beside += Math.min(high, width) - Math.max(low, 0);
    }
    if (low < -margin || high > width + margin) return;
    for (const swing of swings) swing.add(a, b);
  });
  if (isClosed) return true;
  if (beside >= SPANNED * width) return true;
  const isSingle = width <= widestDoor && swings.some((swing) => swing.isDrawn(0.75, 1.1));
  return isSingle || (swings.length > 0 && swings.every((swing) => swing.isDrawn(0.35, 0.55)));
}

const isNear = (a: Point, b: Point) => Math.abs(a.x - b.x) <= 2 * STRAY && Math.abs(a.y - b.y) <= 2 * STRAY;

/** Collects the pieces of arcs round one side of an opening: the edge of a door draws one. */
export class Swing {
  /** By their distance from the hinge, how long they are together. */
  readonly #lengths = new Map<number, number>();

  constructor(
    private readonly hinge: number,
    private readonly width: number,
  ) {}

  add(a: Measured, b: Measured): void {
    const length = Math.hypot(a.along - b.along, a.off - b.off) / this.width;
    if (length > 0.5) return;
    const first = Math.hypot(a.along - this.hinge, a.off) / this.width;
    const second = Math.hypot(b.along - this.hinge, b.off) / this.width;
    if (Math.abs(first - second) > SWING_RING) return;
    const ring = Math.round(first / SWING_RING);
    this.#lengths.set(ring, (this.#lengths.get(ring) ?? 0) + length);
  }

  /** Whether most of a quarter of a circle is there, with its radius between these parts of the opening's width. */
  isDrawn(from: number, to: number): boolean {
    return [...this.#lengths].some(([ring, length]) => {
      const radius = ring * SWING_RING;
      return radius > from && radius < to && length + (this.#lengths.get(ring + 1) ?? 0) > radius;
    });
  }
}
