import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment, segmentsIntersect } from "@quorvel/core/geometry/polygon";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { Groups } from "./groups";
import { LineGrid, PLACES_PER_UNIT, wholeLinesOf } from "./lineGrid";
import type { WallSegment } from "./rings";

/** What strays no further from the line of a wall, in page units, runs in it. */
export const STRAY = 0.25;

export interface Measured {
  readonly along: number;
  readonly off: number;
}

/** Measures places along and off the line from one point to another. */
export function measureFrom(from: Point, to: Point): (point: Point) => Measured {
  const length = pointDistance(from, to);
  const [ux, uy] = [(to.x - from.x) / length, (to.y - from.y) / length];
  return ({ x, y }) => ({
    along: (x - from.x) * ux + (y - from.y) * uy,
    off: (y - from.y) * ux - (x - from.x) * uy,
  });
}

/** The lines that are taken for walls. */
export interface Walls {
  readonly lines: readonly WallSegment[];
  /** The same lines, to tell whether a line is among them. */
  readonly known: ReadonlySet<WallSegment>;
  /** Lines of small shapes that touch nothing else: a pillar, the frame of a label, a piece of wall between two doors. */
  readonly free: ReadonlySet<WallSegment>;
  /** The marks of dimensions and their like, which aren't among the lines: short ones with loose ends, and thin bodies. */
  readonly marks: readonly WallSegment[];
  /** Gives the lines that may come into a box. */
  within(x1: number, y1: number, x2: number, y2: number, meet: (line: WallSegment) => void): void;
}

/** Metres. */
const LARGEST_FREE = 0.6;
const RAYS = 16;
/** Turns the rays off the directions that walls mostly run in. */
const TURN = 0.37;
/** Weights that make up a smaller part of all lines aren't a kind of their own. */
const RARE = 1 / 500;
/** Walls are drawn at least with this part of the heaviest weight, and with that part at most things that aren't. */
const LIGHTEST_WALL = 0.3;
const HEAVIEST_OTHER = 0.6;
/** The marks at the ends of dimensions are no longer than this, in page units. */
export const LONGEST_TICK = 14;

/** The outlines of markups have no weight: what a person has drawn bounds a room like any wall. */
export const inkOfLine = ([, , ink = Number.POSITIVE_INFINITY]: WallSegment): number => ink;

/** How heavy the walls round a point are: three of four looks from there meet a line at least so heavy. */
export function wallInkAround(segments: readonly WallSegment[], { x, y }: Point, sight: number): number {
  const heaviest = new Float64Array(RAYS);
  const rays = Array.from(heaviest, (_, ray) => {
    const angle = (2 * Math.PI * (ray + TURN)) / RAYS;
    return [Math.cos(angle), Math.sin(angle)];
  });
  for (const [a, b, ink = 0] of segments) {
    const [ax, ay, bx, by] = [a.x - x, a.y - y, b.x - x, b.y - y];
    if (Math.min(ax, bx) > sight || Math.max(ax, bx) < -sight) continue;
    if (Math.min(ay, by) > sight || Math.max(ay, by) < -sight) continue;
    for (let ray = 0; ray < RAYS; ray++) {
      if (ink <= heaviest[ray]) continue;
      const [ux, uy] = rays[ray];
      const [offA, offB] = [ay * ux - ax * uy, by * ux - bx * uy];
      if (offA > 0 === offB > 0) continue;
      const [alongA, alongB] = [ax * ux + ay * uy, bx * ux + by * uy];
      const along = alongA + ((alongB - alongA) * offA) / (offA - offB);
      if (along > 0 && along < sight) heaviest[ray] = ink;
    }
  }
  // Beyond the walls some look at the frame of the sheet.
  return heaviest.sort()[RAYS / 4];
}

/** The weight from which on lines are walls: above the widest gap between the weights in use. */
export function lightestWall(segments: readonly WallSegment[], heavy: number): number {
  const lengths = new Map<number, number>();
  let total = 0;
  for (const [from, to, ink] of segments) {
    if (ink === undefined) continue;
    const length = pointDistance(from, to);
    total += length;
    lengths.set(ink, (lengths.get(ink) ?? 0) + length);
  }
  const inks = [...lengths].flatMap(([ink, length]) => (ink <= heavy && length > RARE * total ? [ink] : []));
  inks.sort((a, b) => b - a);
  let lightest = LIGHTEST_WALL * heavy;
  let widest = 1;
  for (const [index, below] of inks.entries()) {
    const above = inks[index - 1];
    if (index === 0 || below > HEAVIEST_OTHER * heavy) continue;
    if (above < LIGHTEST_WALL * heavy) break;
    const gap = above / Math.max(below, (LIGHTEST_WALL * heavy) / 2);
    if (gap <= widest) continue;
    widest = gap;
    lightest = above;
  }
  return lightest;
}

/** Metres from one face of a wall to the other. */
export const THINNEST_WALL = 0.05;
export const THICKEST_WALL = 0.45;
/** So much of a face has the other one beside it. */
const FACED = 0.5;

/** Of lines that are lighter than the sure walls, those that run as the two faces of a wall, and what joins their ends. */
export function wallFaces(lines: readonly WallSegment[], sure: readonly WallSegment[], metre: number): WallSegment[] {
  const [thinnest, thickest] = [THINNEST_WALL * metre, THICKEST_WALL * metre];
  const near = finderOf(lines);
  const faces = new Set(
    lines.filter((line) => {
      const length = pointDistance(line[0], line[1]);
      if (length < thinnest) return false;
      const measure = measureFrom(line[0], line[1]);
      const { x1, y1, x2, y2 } = rectFromPoints([line[0], line[1]]);
      let faced = 0;
      near(x1 - thickest, y1 - thickest, x2 + thickest, y2 + thickest, (other) => {
        const [a, b] = [measure(other[0]), measure(other[1])];
        const thickness = Math.abs(a.off);
        if (Math.abs(a.off - b.off) > STRAY || thickness < thinnest || thickness > thickest) return;
        if (thickness > length || thickness > pointDistance(other[0], other[1])) return;
        if (Math.abs(inkOfLine(other) - inkOfLine(line)) > 0.1 * inkOfLine(line)) return;
        faced += Math.max(0, Math.min(Math.max(a.along, b.along), length) - Math.max(Math.min(a.along, b.along), 0));
      });
      return faced >= FACED * length;
    }),
  );
  const short = lines.filter((line) => !faces.has(line) && pointDistance(line[0], line[1]) <= thickest);
  return [...faces, ...jointsAmong(short, [...faces, ...sure])];
}

/** Of short lines, those that lead from the end of a wall to the end of a wall, one after the other. */
function jointsAmong(short: readonly WallSegment[], walls: readonly WallSegment[]): WallSegment[] {
  let joints = [...short];
  for (let count = -1; count !== joints.length; ) {
    count = joints.length;
    const ends = countEnds([...joints, ...walls]);
    joints = joints.filter((line) => [line[0], line[1]].every((end) => ends.get(placeKey(end))! > 1));
  }
  const wallEnds = countEnds(walls);
  return shapesOf(joints)
    .filter((shape) => shape.some(([from, to]) => wallEnds.has(placeKey(from)) || wallEnds.has(placeKey(to))))
    .flat();
}

/** Finds the lines that may come into a box. */
export function finderOf(lines: readonly WallSegment[]): Walls["within"] {
  const grid = new LineGrid(wholeLinesOf(lines), () => {});
  return (x1, y1, x2, y2, meet) => {
    const meetLine = (line: number) => meet(lines[line]);
    grid.within(x1 * PLACES_PER_UNIT, y1 * PLACES_PER_UNIT, x2 * PLACES_PER_UNIT, y2 * PLACES_PER_UNIT, meetLine);
  };
}

/** Of the heaviest walls' weight: what is lighter is a floor or a hatch, and no thin partition. */
const LIGHTEST_PARTITION = 0.2;
/** So many lines of one length beside each other are stairs, shelves or a hatch. */
const MOST_BESIDE = 3;

/**
 * Lighter lines that may be thin partitions all the same: long ones that begin at a wall. Axes and sections run on through
 * the walls, dimensions end in slanted marks, and hatches repeat.
 */
export function partitionsAmong(
  lighter: readonly WallSegment[],
  walls: Walls,
  {
    heavy,
    shortest,
    isInside,
  }: { readonly heavy: number; readonly shortest: number; readonly isInside: (line: WallSegment) => boolean },
): WallSegment[] {
  const clear = lighter.filter((line) => inkOfLine(line) >= LIGHTEST_PARTITION * heavy);
  const long = clear.filter(
    (line) => pointDistance(line[0], line[1]) >= shortest && isInside(line) && beginsAtWall(line, walls),
  );
  const marks = [...clear, ...walls.marks].filter(([from, to]) => pointDistance(from, to) <= LONGEST_TICK);
  return long.filter(
    (line) =>
      long.filter((other) => isBeside(line, other, 2 * shortest)).length < MOST_BESIDE &&
      !marks.some((mark) => isMarked(line, mark)),
  );
}

/** Whether a line touches a wall with one end at least, and crosses none. */
function beginsAtWall([from, to]: WallSegment, walls: Walls): boolean {
  const length = pointDistance(from, to);
  const measure = measureFrom(from, to);
  const box = rectFromPoints([from, to]);
  let touches = false;
  let crosses = false;
  walls.within(box.x1 - STRAY, box.y1 - STRAY, box.x2 + STRAY, box.y2 + STRAY, (wall) => {
    const [start, end] = wall;
    touches ||=
      !walls.free.has(wall) &&
      (distanceToSegment(from, start, end) <= STRAY || distanceToSegment(to, start, end) <= STRAY);
    const [a, b] = [measure(start), measure(end)];
    if (Math.min(a.off, b.off) >= -STRAY || Math.max(a.off, b.off) <= STRAY) return;
    const along = a.along + ((b.along - a.along) * a.off) / (a.off - b.off);
    crosses ||= along > STRAY && along < length - STRAY;
  });
  return touches && !crosses;
}

/** Whether a short line stands aslant on an end of a long one. */
function isMarked([from, to]: WallSegment, [a, b]: WallSegment): boolean {
  if (distanceToSegment(from, a, b) > STRAY && distanceToSegment(to, a, b) > STRAY) return false;
  const measure = measureFrom(from, to);
  const [start, end] = [measure(a), measure(b)];
  const slope = Math.abs(start.off - end.off) / pointDistance(a, b);
  return slope > 0.15 && slope < 0.95;
}

/** Whether another line runs beside this one, as long as it and no further off than that. */
export function isBeside([from, to]: WallSegment, [a, b]: WallSegment, reach: number): boolean {
  const [first, second] = pointDistance(from, a) < pointDistance(from, b) ? [a, b] : [b, a];
  const [dx, dy] = [first.x - from.x, first.y - from.y];
  const off = Math.hypot(dx, dy);
  if (off === 0 || off > reach) return false;
  return Math.hypot(second.x - to.x - dx, second.y - to.y - dy) <= 2 * STRAY;
}

/** What comes so near, in page units, meets. */
export const MEET = 0.05;

/** One figure for points that meet. */
export const placeKey = ({ x, y }: Point): number => Math.round(x / MEET) * 2 ** 22 + Math.round(y / MEET);

export function countEnds(lines: readonly WallSegment[]): Map<number, number> {
  const ends = new Map<number, number>();
  for (const [from, to] of lines) {
    for (const key of [placeKey(from), placeKey(to)]) ends.set(key, (ends.get(key) ?? 0) + 1);
  }
  return ends;
}

export function boxRoundLines(lines: readonly WallSegment[]): Rect {
  const box = { x1: Infinity, y1: Infinity, x2: -Infinity, y2: -Infinity };
  for (const [a, b] of lines) {
    box.x1 = Math.min(box.x1, a.x, b.x);
    box.x2 = Math.max(box.x2, a.x, b.x);
    box.y1 = Math.min(box.y1, a.y, b.y);
    box.y2 = Math.max(box.y2, a.y, b.y);
  }
  return box;
}

/** Shapes round the point are never free: they may be its room. */
export function wallsOf(segments: readonly WallSegment[], point: Point, metre: number): Walls {
  const ends = countEnds(segments);
  const isLoose = (point: Point) => ends.get(placeKey(point)) === 1;
  const bars = new Set(
    shapesOf(segments)
      .filter((shape) => isThinBar(shape, THINNEST_WALL * metre))
      .flat(),
  );
  const isMark = (line: WallSegment) =>
    bars.has(line) || (pointDistance(line[0], line[1]) <= LONGEST_TICK && isLoose(line[0]) && isLoose(line[1]));
  const lines = segments.filter((line) => !isMark(line));
  const within = finderOf(lines);
  return {
    lines,
    known: new Set(lines),
    marks: segments.filter(isMark),
    within,
    free: new Set(
      shapesOf(lines)
        .filter((shape) => isFree(shape, point, LARGEST_FREE * metre, within))
        .flat(),
    ),
  };
}

/** Whether a small shape is a thick stroke drawn as a body, such as the mark at the end of a dimension. */
export function isThinBar(shape: readonly WallSegment[], thinnestWall: number): boolean {
  if (shape.length < 3) return false;
  const [from, to] = shape.reduce((longest, side) =>
    pointDistance(side[0], side[1]) > pointDistance(longest[0], longest[1]) ? side : longest,
  );
  const length = pointDistance(from, to);
  if (length > LONGEST_TICK) return false;
  const measure = measureFrom(from, to);
  const places = shape.flat().flatMap((place) => (typeof place === "object" ? [measure(place)] : []));
  const offs = places.map(({ off }) => off);
  const alongs = places.map(({ along }) => along);
  const thickness = Math.max(...offs) - Math.min(...offs);
  return (
    thickness < thinnestWall && length >= 2 * thickness && Math.max(...alongs) - Math.min(...alongs) <= LONGEST_TICK
  );
}

/** Lines that hang together by their ends. */
export function shapesOf(lines: readonly WallSegment[]): WallSegment[][] {
  const places = new Map<number, number>();
  const placeOf = (point: Point): number => {
    const key = placeKey(point);
    const known = places.get(key);
    if (known !== undefined) return known;
    places.set(key, places.size);
    return places.size - 1;
  };
  const groups = new Groups(2 * lines.length);
  for (const [from, to] of lines) groups.join(placeOf(from), placeOf(to));
  return [...groupBy(lines, ([from]) => groups.rootOf(placeOf(from))).values()];
}

function isFree(shape: readonly WallSegment[], point: Point, largest: number, within: Walls["within"]): boolean {
  const own = new Set(shape);
  const { x1: left, y1: bottom, x2: right, y2: top } = boxRoundLines(shape);
  // Between doors and windows each piece of a wall may be a shape of its own.
  if (Math.max(right - left, top - bottom) > largest) return false;
  if (point.x > left && point.x < right && point.y > bottom && point.y < top) return false;
  let isTouched = false;
  within(left - MEET, bottom - MEET, right + MEET, top + MEET, (line) => {
    if (!isTouched && !own.has(line)) isTouched = shape.some((side) => meet(side, line));
  });
  return !isTouched;
}

function meet([a, b]: WallSegment, [c, d]: WallSegment): boolean {
  if (Math.max(a.x, b.x) < Math.min(c.x, d.x) - MEET || Math.min(a.x, b.x) > Math.max(c.x, d.x) + MEET) return false;
  if (Math.max(a.y, b.y) < Math.min(c.y, d.y) - MEET || Math.min(a.y, b.y) > Math.max(c.y, d.y) + MEET) return false;
  const ends = [
    distanceToSegment(a, c, d),
    distanceToSegment(b, c, d),
    distanceToSegment(c, a, b),
    distanceToSegment(d, a, b),
  ];
  return Math.min(...ends) <= MEET || segmentsIntersect(a, b, c, d);
}
