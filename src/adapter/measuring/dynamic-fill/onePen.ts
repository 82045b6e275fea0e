import { type Point, pointDistance } from "@quorvel/core/geometry";
import type { WallSegment } from "./rings";
import { countEnds, lineInk, measureFrom, placeKey, STRAY, wallFaces } from "./wallLines";

/** Of the length of all lines: where so much has the weight of walls, weights tell nothing. */
const ONE_PEN = 0.9;
/** Weights as part of the walls', for what isn't one. */
const FLOOR = 0.05;
const DOOR = 0.15;
/** Furniture is drawn in single lines, and so are some walls. */
export const SINGLE = 0.5;
/** So many lines at equal distances are a hatch, tiles, or stairs. */
const FEWEST_IN_HATCH = 5;
/** Metres. */
const WIDEST_SPACING = 0.7;
const WIDEST_LEAF = 1.4;
/** The hinge of a door may stand so far from the middle of its arc, as part of its width. */
const UNEVEN = 0.1;
/** How many lines must end on a line to show that it bounds a hatch. */
const BOUNDING = 3;
const DIRECTIONS = 720;

/** Whether a drawing has one pen for walls and all else. */
export function hasOnePen(segments: readonly WallSegment[], lightest: number): boolean {
  let [walls, all] = [0, 0];
  for (const line of segments) {
    if (line[2] === undefined) continue;
    const length = pointDistance(line[0], line[1]);
    all += length;
    if (lineInk(line) >= lightest) walls += length;
  }
  return walls > ONE_PEN * all;
}

/** Gives hatches and doors the lighter weights that other drawings have for them: their shapes tell them. */
export function withPens(
  segments: readonly WallSegment[],
  { heavy, metre, checkTime }: { readonly heavy: number; readonly metre: number; readonly checkTime: () => void },
): WallSegment[] {
  const drawn = segments.filter(([from, to, ink]) => ink !== undefined && pointDistance(from, to) > 0);
  const hatches = hatchesAmong(drawn, WIDEST_SPACING * metre, checkTime);
  const doors = doorsAmong(drawn, WIDEST_LEAF * metre);
  const others = drawn.filter((line) => !hatches.has(line) && !doors.has(line));
  const faces = new Set(wallFaces(others, [], metre));
  return segments.map((line) => {
    if (hatches.has(line)) return [line[0], line[1], FLOOR * heavy];
    if (doors.has(line)) return [line[0], line[1], DOOR * heavy];
    return line[2] === undefined || faces.has(line) ? line : [line[0], line[1], SINGLE * heavy];
  });
}

/** A line by its place among those of its direction. */
interface Stripe {
  readonly line: WallSegment;
  readonly off: number;
  readonly from: number;
  readonly to: number;
  /** How many follow on either side at one distance, and that distance. */
  readonly runs: { count: number; spacing: number }[];
}

function hatchesAmong(lines: readonly WallSegment[], widest: number, checkTime: () => void): Set<WallSegment> {
  const directions = new Map<number, WallSegment[]>();
  for (const line of lines) {
    const angle = Math.atan2(line[1].y - line[0].y, line[1].x - line[0].x);
    const direction = Math.round(((angle / Math.PI + 1) * DIRECTIONS) % DIRECTIONS) % DIRECTIONS;
    const known = directions.get(direction);
    if (known) known.push(line);
    else directions.set(direction, [line]);
  }
  const repeated: Stripe[] = [];
  for (const [direction, parallel] of directions) {
    if (parallel.length < FEWEST_IN_HATCH) continue;
    repeated.push(...repeatedAmong(parallel, (direction * Math.PI) / DIRECTIONS, widest, checkTime));
  }
  const ends = new EndsOnLines(repeated.map(({ line }) => line));
  const stripes = new Set(repeated.map(({ line }) => line));
  const corners = countEnds(lines.filter((line) => !stripes.has(line)));
  const isCorner = (point: Point) => corners.has(placeKey(point));
  const hatches = new Set<WallSegment>();
  for (const { line, runs } of repeated) {
    checkTime();
    // The wall beside a hatch may stand at the same distance as its lines.
    const isLast = runs.some(({ count }) => count === 0);
    if (isLast && (isCorner(line[0]) || isCorner(line[1]))) continue;
    if (ends.countOn(line) < BOUNDING) hatches.add(line);
  }
  return hatches;
}

function repeatedAmong(lines: readonly WallSegment[], angle: number, widest: number, checkTime: () => void): Stripe[] {
  const measure = measureFrom({ x: 0, y: 0 }, { x: Math.cos(angle), y: Math.sin(angle) });
  const stripes = lines.map((line): Stripe => {
    const [a, b] = [measure(line[0]), measure(line[1])];
    const [from, to] = [Math.min(a.along, b.along), Math.max(a.along, b.along)];
    return { line, off: (a.off + b.off) / 2, from, to, runs: [] };
  });
  stripes.sort((a, b) => a.off - b.off);
  for (const step of [1, -1]) {
    for (let at = step > 0 ? stripes.length - 1 : 0; stripes[at]; at -= step) {
      checkTime();
      const stripe = stripes[at];
      const next = nextStripe(stripes, at, step, widest);
      const spacing = next ? Math.abs(next.off - stripe.off) : 0;
      const beyond = next?.runs.at(-1);
      const goesOn = beyond && beyond.count > 0 && Math.abs(beyond.spacing - spacing) <= STRAY;
      stripe.runs.push({ count: next ? 1 + (goesOn ? beyond.count : 0) : 0, spacing });
    }
  }
  return stripes.filter(({ runs: [after, before] }) => {
    const isEven = Math.abs(after.spacing - before.spacing) <= STRAY;
    const count = isEven ? after.count + before.count : Math.max(after.count, before.count);
    return count + 1 >= FEWEST_IN_HATCH;
  });
}

/** The nearest line that runs beside this one. */
function nextStripe(stripes: readonly Stripe[], at: number, step: number, widest: number): Stripe | null {
  const { off, from, to } = stripes[at];
  for (let other = at + step; stripes[other]; other += step) {
    const next = stripes[other];
    const distance = Math.abs(next.off - off);
    if (distance > widest) return null;
    if (distance > STRAY && Math.min(to, next.to) - Math.max(from, next.from) > 0) return next;
  }
  return null;
}

/** Finds the ends that lie on a line, but for its own ends. */
class EndsOnLines {
  /** By squares of this side, in page units. */
  static readonly #SIDE = 8;
  readonly #squares = new Map<string, Point[]>();

  constructor(lines: readonly WallSegment[]) {
    for (const [from, to] of lines) {
      for (const point of [from, to]) {
        const key = this.#keyOf(point.x, point.y);
        const known = this.#squares.get(key);
        if (known) known.push(point);
        else this.#squares.set(key, [point]);
      }
    }
  }

  #keyOf(x: number, y: number): string {
    return `${Math.floor(x / EndsOnLines.#SIDE)} ${Math.floor(y / EndsOnLines.#SIDE)}`;
  }

  countOn([from, to]: WallSegment): number {
    const length = pointDistance(from, to);
    const measure = measureFrom(from, to);
    const steps = Math.ceil((2 * length) / EndsOnLines.#SIDE);
    const keys = new Set<string>();
    for (let step = 0; step <= steps; step++) {
      const x = from.x + (step / steps) * (to.x - from.x);
      const y = from.y + (step / steps) * (to.y - from.y);
      for (const aside of [-STRAY, STRAY]) {
        keys.add(this.#keyOf(x + aside, y + aside));
        keys.add(this.#keyOf(x + aside, y - aside));
      }
    }
    let count = 0;
    for (const key of keys) {
      for (const point of this.#squares.get(key) ?? []) {
        const { along, off } = measure(point);
        if (Math.abs(off) <= STRAY && along > STRAY && along < length - STRAY) count++;
      }
    }
    return count;
  }
}

/** Arcs no wider than doors, and the leaves that stand at their ends. */
function doorsAmong(lines: readonly WallSegment[], widestLeaf: number): Set<WallSegment> {
  const byEnd = new Map<number, WallSegment[]>();
  for (const line of lines) {
    for (const key of [placeKey(line[0]), placeKey(line[1])]) {
      const known = byEnd.get(key);
      if (known) known.push(line);
      else byEnd.set(key, [line]);
    }
  }
  const meeting = (line: WallSegment, end: Point) =>
    (byEnd.get(placeKey(end)) ?? []).filter(
      (other) => other !== line && placeKey(otherEnd(other, end)) !== placeKey(end),
    );
  const nextPiece = (piece: WallSegment, end: Point) =>
    meeting(piece, end).find((other) => isArc(piece, other, widestLeaf)) ?? null;

  const arcs = new Set(lines.filter((line) => nextPiece(line, line[0]) || nextPiece(line, line[1])));
  const doors = new Set(arcs);
  for (const arc of arcs) {
    for (const end of [arc[0], arc[1]]) {
      if (nextPiece(arc, end)) continue;
      let far = otherEnd(arc, end);
      const walked = new Set([arc]);
      for (let piece = nextPiece(arc, far); piece && !walked.has(piece); piece = nextPiece(piece, far)) {
        walked.add(piece);
        far = otherEnd(piece, far);
      }
      // The leaf goes from the arc to the hinge in its middle; walls go elsewhere.
      const leaf = meeting(arc, end).find((line) => {
        const hinge = otherEnd(line, end);
        const width = pointDistance(hinge, end);
        return width <= widestLeaf && Math.abs(pointDistance(hinge, far) - width) <= UNEVEN * width;
      });
      if (leaf) doors.add(leaf);
    }
  }
  return doors;
}

function otherEnd([from, to]: WallSegment, end: Point): Point {
  return placeKey(from) === placeKey(end) ? to : from;
}

/** How far two lines turn from each other, up to a right angle. */
function turnBetween([a, b]: WallSegment, [c, d]: WallSegment): number {
  const turn = Math.abs(Math.atan2(b.y - a.y, b.x - a.x) - Math.atan2(d.y - c.y, d.x - c.x)) % Math.PI;
  return Math.min(turn, Math.PI - turn);
}

/** Whether two lines that meet are pieces of one arc with no larger radius. */
function isArc(one: WallSegment, other: WallSegment, widest: number): boolean {
  const [a, b] = [pointDistance(one[0], one[1]), pointDistance(other[0], other[1])];
  const turn = turnBetween(one, other);
  return turn > 0.02 && turn < 0.5 && Math.max(a, b) < 2 * Math.min(a, b) && (a + b) / 2 / turn <= widest;
}
