import type { Point } from "@quorvel/core/geometry/geometry";
import { midpoint, pointDistance } from "@quorvel/core/geometry/point";
import type { WallSegment } from "./rings";
import {
  countEnds,
  finderOf,
  isThinBar,
  LONGEST_TICK,
  MEET,
  measureFrom,
  placeKey,
  STRAY,
  shapesOf,
  type Walls,
} from "./wallLines";

/** Shorter ones, in page units, are dots and corners. */
const SHORTEST_TICK = 2;
/** The turn of a tick against its line, as a slope: from about 20 to 70 degrees. */
const SLANTED = [0.36, 2.75] as const;
/** A tick stands with its middle on the line, give or take this part of its length. */
const OFF_MIDDLE = 0.15;

/** The slanted mark at an end of a dimension. */
interface Tick {
  readonly from: Point;
  readonly to: Point;
}

/**
 * Leaves out the lines of dimensions, which may run through a room as heavily as its walls: they begin and end at slanted
 * ticks that stand on them with their middles.
 */
export function withoutDimensions(lines: readonly WallSegment[], thinnestWall: number): readonly WallSegment[] {
  const ticks = ticksAmong(lines, thinnestWall);
  if (ticks.length < 2) return lines;
  const near = finderOf(lines);
  const ticked = new Map<WallSegment, { along: number; reach: number }[]>();
  for (const { from, to } of ticks) {
    const length = pointDistance(from, to);
    const middle = midpoint(from, to);
    const aside = Math.max(STRAY, OFF_MIDDLE * length);
    near(middle.x - aside, middle.y - aside, middle.x + aside, middle.y + aside, (line) => {
      if (pointDistance(line[0], line[1]) < length / 2) return;
      const measure = measureFrom(line[0], line[1]);
      const { along, off } = measure(middle);
      if (Math.abs(off) > aside) return;
      const [start, end] = [measure(from), measure(to)];
      const slope = Math.abs(start.off - end.off) / Math.abs(start.along - end.along);
      if (!(slope > SLANTED[0] && slope < SLANTED[1])) return;
      const known = ticked.get(line);
      const tick = { along, reach: Math.max(length, STRAY) };
      if (known) known.push(tick);
      else ticked.set(line, [tick]);
    });
  }
  const isDimension = (line: WallSegment) => {
    const found = ticked.get(line)?.toSorted((a, b) => a.along - b.along);
    if (!found) return false;
    const [first, last] = [found[0], found.at(-1)!];
    const length = pointDistance(line[0], line[1]);
    if (last.along - first.along <= STRAY || first.along > first.reach || last.along < length - last.reach)
      return false;
    // A dimension ends at the face of a wall, so that its tick stands on that, too.
    return !line.slice(0, 2).some((end) => isCorner(end as Point, line, near));
  };
  return lines.filter((line) => !isDimension(line));
}

/** Whether another line that runs elsewhere begins at the end of a line. */
function isCorner({ x, y }: Point, line: WallSegment, near: Walls["within"]): boolean {
  const measure = measureFrom(line[0], line[1]);
  let isFound = false;
  near(x - MEET, y - MEET, x + MEET, y + MEET, ([from, to]) => {
    const meets = [from, to].some((end) => pointDistance(end, { x, y }) <= MEET);
    isFound ||= meets && Math.abs(measure(from).off - measure(to).off) > LONGEST_TICK;
  });
  return isFound;
}

function ticksAmong(lines: readonly WallSegment[], thinnestWall: number): Tick[] {
  const ends = countEnds(lines);
  const isLoose = (point: Point) => ends.get(placeKey(point)) === 1;
  const short = lines.filter(([from, to]) => pointDistance(from, to) <= LONGEST_TICK);
  const strokes = short.filter(
    ([from, to]) => pointDistance(from, to) >= SHORTEST_TICK && isLoose(from) && isLoose(to),
  );
  const bars = shapesOf(short).filter((shape) => shape.length === 4 && isThinBar(shape, thinnestWall));
  return [
    ...strokes.map(([from, to]) => ({ from, to })),
    ...bars.map((shape) => {
      const [one, other] = shape.toSorted((a, b) => pointDistance(a[0], a[1]) - pointDistance(b[0], b[1]));
      return { from: midpoint(one[0], one[1]), to: midpoint(other[0], other[1]) };
    }),
  ];
}
