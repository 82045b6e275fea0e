import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import type { WallSegment } from "./rings";
import { countEnds, finderOf, inkOfLine, measureFrom, placeKey, STRAY, type Walls } from "./wallLines";

/** So many lines at equal distances are a hatch, tiles, or stairs. */
const FEWEST = 5;
/** Metres from one line to the next: the treads of stairs and large tiles. */
const WIDEST_SPACING = 0.7;
/** So many lines must end on a line to show that it bounds them. */
const BOUNDING = 3;
const DIRECTIONS = 720;

/** A line by its place among those of its direction. */
interface Stripe {
  readonly line: WallSegment;
  readonly off: number;
  readonly from: number;
  readonly to: number;
  /** How many follow on either side at one distance, and that distance. */
  readonly runs: { count: number; spacing: number }[];
}

/** The lines that repeat at equal distances, drawn with one pen. */
export function hatchesAmong(lines: readonly WallSegment[], metre: number, step: () => void): Set<WallSegment> {
  const directions = new Map<string, WallSegment[]>();
  for (const line of lines) {
    const [from, to] = line;
    const turn = Math.atan2(to.y - from.y, to.x - from.x) / Math.PI + 1;
    const key = `${Math.round(turn * DIRECTIONS) % DIRECTIONS} ${inkOfLine(line)}`;
    const known = directions.get(key);
    if (known) known.push(line);
    else directions.set(key, [line]);
  }
  const repeated = [...directions].flatMap(([key, parallel]) =>
    parallel.length < FEWEST
      ? []
      : repeatedAmong(parallel, (Number.parseInt(key, 10) * Math.PI) / DIRECTIONS, WIDEST_SPACING * metre, step),
  );
  const ends = countEnds(lines);
  const isCorner = (point: Point) => ends.get(placeKey(point))! > 1;
  const near = finderOf(repeated.map(({ line }) => line));
  // The wall beside a hatch may stand at the same distance as its lines.
  const hatches = repeated.filter(({ line, runs: [after, before] }) => {
    step();
    const isLast = after.count === 0 || before.count === 0 || !isEven(after, before);
    return !(isLast && (isCorner(line[0]) || isCorner(line[1]))) && !isBounding(line, near);
  });
  return new Set(hatches.map(({ line }) => line));
}

/** Whether other lines end on this one. */
function isBounding([from, to]: WallSegment, near: Walls["within"]): boolean {
  const length = pointDistance(from, to);
  const measure = measureFrom(from, to);
  const { x1, y1, x2, y2 } = rectFromPoints([from, to]);
  let ends = 0;
  near(x1 - STRAY, y1 - STRAY, x2 + STRAY, y2 + STRAY, ([first, last]) => {
    for (const end of [first, last]) {
      const { along, off } = measure(end);
      if (Math.abs(off) <= STRAY && along > STRAY && along < length - STRAY) ends++;
    }
  });
  return ends >= BOUNDING;
}

type Run = Stripe["runs"][number];

const isEven = (one: Run, other: Run) => Math.abs(one.spacing - other.spacing) <= STRAY;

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
      const run: Run = { count: next ? 1 : 0, spacing: next ? Math.abs(next.off - stripe.off) : 0 };
      const beyond = next?.runs.at(-1);
      if (beyond && beyond.count > 0 && isEven(beyond, run)) run.count += beyond.count;
      stripe.runs.push(run);
    }
  }
  return stripes.filter(({ runs: [after, before] }) => {
    const count = isEven(after, before) ? after.count + before.count : Math.max(after.count, before.count);
    return count + 1 >= FEWEST;
  });
}

/** The nearest line that runs beside this one. Beside long ones, short ones belong to something else. */
function nextStripe(stripes: readonly Stripe[], at: number, step: number, widest: number): Stripe | null {
  const { off, from, to } = stripes[at];
  const least = to - from > widest ? (to - from) / 2 : 0;
  for (let other = at + step; stripes[other]; other += step) {
    const next = stripes[other];
    const distance = Math.abs(next.off - off);
    if (distance > widest) return null;
    if (distance > STRAY && Math.min(to, next.to) - Math.max(from, next.from) > least) return next;
  }
  return null;
}
