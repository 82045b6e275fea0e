import { midpoint, type Point, pointDistance } from "@quorvel/core/geometry";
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
const MIN_WALL = 2;
/** The ends of the two faces of a wall may differ by this part of the thickest wall: a door's leaf stands at one. */
const UNEVEN = 1 / 6;
/** So much of an opening is spanned by its window, threshold, screen or door. */
const SPANNED = 0.6;
/** What fills an opening may reach beyond its ends by this part of its width: the hinge stands in the wall. */
const MARGIN = 0.1;
/** Of the weight from which on lines show what fills an opening: the arc of a door is known by its shape, too. */
const SWING_INK = 1 / 3;
/** Door swings are looked for in rings of this part of the opening's width. */
const SWING_RING = 0.04;

/** Where walls may have openings. Both faces of a wall end there; a wall that is a single line ends loose. */
export function openingsOf(walls: Walls, sizes: OpeningSizes, checkTime: () => void): Opening[] {
  const ends = countEnds(walls.lines);
  const found = new Map<string, Opening>();
  const loose = new Set<Opening>();
  const look = (wall: WallSegment, start: Point, end: Point) => {
    const far = nextWall(walls, { wall, start, end }, sizes);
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
    if (ink === undefined || pointDistance(from, to) < MIN_WALL) continue;
    look(wall, from, to);
    look(wall, to, from);
  }
  return withTwoFaces([...found.values()], loose, sizes.thickestWall, checkTime);
}

/** Leaves out the openings of which the wall has only one, but for loose ends. */
function withTwoFaces(
  openings: readonly Opening[],
  loose: ReadonlySet<Opening>,
  thickestWall: number,
  checkTime: () => void,
): Opening[] {
  /** Openings by the place of their middles, in squares so large that the other face is in the next one at most. */
  const squares = new Map<string, Opening[]>();
  const squareOf = ([from, to]: Opening) => {
    const { x, y } = midpoint(from, to);
    return [x, y].map((place) => Math.floor(place / (1.2 * thickestWall)));
  };
  for (const opening of openings) {
    const key = squareOf(opening).join(" ");
    const known = squares.get(key);
    if (known) known.push(opening);
    else squares.set(key, [opening]);
  }
  return openings.filter((opening) => {
    checkTime();
    if (loose.has(opening)) return true;
    const [column, row] = squareOf(opening);
    return [-1, 0, 1].some((right) =>
      [-1, 0, 1].some((up) =>
        squares.get(`${column + right} ${row + up}`)?.some((other) => areFaces(opening, other, thickestWall)),
      ),
    );
  });
}

/** Where the line of a wall meets the next one beyond its end; null where the wall goes on at once. */
function nextWall(
  walls: Walls,
  { wall, start, end }: { readonly wall: WallSegment; readonly start: Point; readonly end: Point },
  { widest, widestDoor }: OpeningSizes,
): Point | null {
  const length = pointDistance(start, end);
  const [ux, uy] = [(end.x - start.x) / length, (end.y - start.y) / length];
  const ahead = (distance: number): Point => ({ x: end.x + distance * ux, y: end.y + distance * uy });
  const limit = ahead(widest);
  const isFree = walls.free.has(wall);
  const measure = measureFrom(end, limit);
  let nearest = widest;
  let next: Point | null = null;
  const [x1, x2] = [Math.min(end.x, limit.x), Math.max(end.x, limit.x)];
  const [y1, y2] = [Math.min(end.y, limit.y), Math.max(end.y, limit.y)];
  walls.within(x1, y1, x2, y2, (other) => {
    if (other === wall) return;
    const [a, b] = [measure(other[0]), measure(other[1])];
    if (Math.abs(a.off) <= STRAY && Math.abs(b.off) <= STRAY) {
      const near = Math.min(a.along, b.along);
      if (Math.max(a.along, b.along) <= STRAY || near >= nearest) return;
      nearest = near;
      next = isFree && walls.free.has(other) ? null : other[a.along < b.along ? 0 : 1];
    } else if (Math.min(a.off, b.off) < -STRAY && Math.max(a.off, b.off) > STRAY) {
      const along = a.along + ((b.along - a.along) * a.off) / (a.off - b.off);
      if (along <= STRAY || along >= nearest) return;
      nearest = along;
      next = !isFree && along <= widestDoor ? ahead(along) : null;
    }
  });
  return nearest > STRAY ? next : null;
}

/** Whether two openings are those of the two faces of one wall. */
export function areFaces([from, to]: Opening, other: Opening, thickestWall: number): boolean {
  const measure = measureFrom(from, to);
  const [a, b] = [measure(other[0]), measure(other[1])];
  const [first, second] = a.along < b.along ? [a, b] : [b, a];
  const thickness = Math.abs(first.off);
  return (
    thickness > STRAY &&
    thickness <= thickestWall &&
    Math.abs(first.off - second.off) <= STRAY &&
    Math.abs(first.along) <= UNEVEN * thickestWall &&
    Math.abs(second.along - pointDistance(from, to)) <= UNEVEN * thickestWall
  );
}

/** Whether a window, threshold, screen or door is drawn in an opening, in lighter lines than the walls. */
export function isFilled(
  [from, to]: Opening,
  lighter: readonly WallSegment[],
  { clearInk, widestDoor, thickestWall }: OpeningSizes,
): boolean {
  const width = pointDistance(from, to);
  const measure = measureFrom(from, to);
  const margin = MARGIN * width + thickestWall / 4;
  const swings = [new Swing(0, width), new Swing(width, width)];
  let beside = 0;
  const reach = width + margin;
  const [left, right] = [Math.min(from.x, to.x) - reach, Math.max(from.x, to.x) + reach];
  const [bottom, top] = [Math.min(from.y, to.y) - reach, Math.max(from.y, to.y) + reach];
  for (const [start, end, ink = 0] of lighter) {
    // Few of many thousands come near.
    if ((start.x < left && end.x < left) || (start.x > right && end.x > right)) continue;
    if ((start.y < bottom && end.y < bottom) || (start.y > top && end.y > top)) continue;
    const [a, b] = [measure(start), measure(end)];
    const [low, high] = [Math.min(a.along, b.along), Math.max(a.along, b.along)];
    const isParallel = Math.abs(a.off - b.off) <= STRAY;
    const isWhole = Math.abs(low) <= 2 * STRAY && Math.abs(high - width) <= 2 * STRAY;
    // A threshold, or the inner edge of a window, is often as pale as the floor.
    if (isParallel && isWhole && Math.abs(a.off) <= STRAY) return true;
    if (ink < SWING_INK * clearInk || high < 0 || low > width) continue;
    if (ink >= clearInk && isParallel && Math.abs(a.off) <= 0.4 * thickestWall && high - low > 0.2 * width) {
      beside += Math.min(high, width) - Math.max(low, 0);
    }
    if (low < -margin || high > width + margin) continue;
    for (const swing of swings) swing.add(a, b);
  }
  if (beside >= SPANNED * width) return true;
  const isSingle = width <= widestDoor && swings.some((swing) => swing.isDrawn(0.75, 1.1));
  return isSingle || (width <= 2 * widestDoor && swings.every((swing) => swing.isDrawn(0.35, 0.55)));
}

/** Collects the pieces of arcs round one side of an opening: the edge of a door draws one. */
class Swing {
  /** By their distance from the hinge, how long they are together. */
  readonly #lengths = new Map<number, number>();

  constructor(
    private readonly hinge: number,
    private readonly width: number,
  ) {}

  add(a: Measured, b: Measured): void {
    const [first, second] = [a, b].map(({ along, off }) => Math.hypot(along - this.hinge, off) / this.width);
    const length = Math.hypot(a.along - b.along, a.off - b.off) / this.width;
    if (Math.abs(first - second) > SWING_RING || length > 0.5) return;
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
