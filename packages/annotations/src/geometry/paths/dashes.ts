/*
 * Turns a path of curves into separate short curves, one group for each dash. Neighbouring curves
 * that meet smoothly are first gathered into runs, and each curve of a run is measured by
 * sampling. The dash pattern is then scaled to the length of the whole run, which gives intervals
 * along it, and each interval is cut out of the curves it covers. Positions are lengths along the
 * run until the sampled table turns them into curve parameters, so the measuring has to come
 * before the cutting.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { dotProduct, pointBetween, pointDistance, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import { type Cubic, cubicAt, moveTo } from "./path";
import { drawnDashes } from "./pathBudget";
import type { PathOp } from "./pathOp";

/**
 * The entry at this index is read as a curve's full length, so each table must hold the leading 0
 * and exactly this many samples.
 */
const SAMPLES = 32;
const FEWEST_DASHES = 5;
const MOST_DASHES = 63;
/** Five dashes may be squeezed to this share of their length, not further. */
const FIT_SHARE = 0.9;
/** Below this cosine between tangents a run of curves is broken. */
const SMOOTH_COSINE = 0.9;
const SHORTEST_PIECE = 1e-9;

interface MeasuredCurve {
  readonly curve: Cubic;
  /** Length from the curve's start at each of the samples. */
  readonly lengths: readonly number[];
}

interface Interval {
  readonly start: number;
  readonly end: number;
}

/**
 * Lays the dashes along the curves of a path, fitted so that each run begins and ends alike; straight lines drop out. The
 * path itself where those dashes aren't drawn.
 */
export function dashPath(path: readonly PathOp[], dashList: readonly number[]): PathOp[] {
  // An odd list swaps dashes and gaps on its second round, so doubling it keeps dashes at even
  // indexes: [3] becomes [3, 3].
  const pattern = dashList.length % 2 === 1 ? [...dashList, ...dashList] : dashList;
  // Without a dash of positive length nothing is visible, so [0, 2] gives an empty path. This test
  // must precede the next one, which would return the path undashed for [0, 0].
  if (pattern.length > 0 && pattern.every((entry, index) => index % 2 === 1 || entry <= 0)) return [];
  const total = pattern.reduce((sum, entry) => sum + entry, 0);
  if (!(total > 0 && Number.isFinite(total)) || pattern.some((entry) => entry < 0)) return [...path];
  if (!drawnDashes(path, pattern)) return [...path];
  return smoothRuns(path).flatMap((run) => dashRun(run.map(measure), pattern));
}

function smoothRuns(path: readonly PathOp[]): Cubic[][] {
  const runs: Cubic[][] = [];
  let run: Cubic[] = [];
  let current: Point = { x: 0, y: 0 };
  let start = current;
  for (const step of path) {
    if (step.op === "C") {
      const curve: Cubic = [current, { x: step.x1, y: step.y1 }, { x: step.x2, y: step.y2 }, { x: step.x, y: step.y }];
      const previous = run.at(-1);
      // A cosine of 0.9 is a turn of about 26 degrees. A sharper corner starts a new run, so the
      // dashes are fitted afresh on each side of it.
      if (!previous || dotProduct(endTangent(previous), startTangent(curve)) < SMOOTH_COSINE) {
        run = [];
        runs.push(run);
      }
      run.push(curve);
    } else {
      // The empty run isn't stored; the next curve finds no predecessor in it and opens a run of
      // its own.
      run = [];
    }
    current = step.op === "Z" ? start : { x: step.x, y: step.y };
    if (step.op === "M") start = current;
  }
  return runs;
}

function startTangent([a, b, c, d]: Cubic): Point {
  return firstDirection(a, [b, c, d]);
}

function endTangent([a, b, c, d]: Cubic): Point {
  // Looks back from the end for the nearest distinct control point, hence the reversed sign of the
  // result.
  const back = firstDirection(d, [c, b, a]);
  return { x: -back.x, y: -back.y };
}

/** Control points may coincide with the curve's end. */
function firstDirection(from: Point, towards: readonly Point[]): Point {
  const target = towards.find((point) => pointDistance(point, from) > 0) ?? from;
  return unitVector(subtractPoints(target, from));
}

function measure(curve: Cubic): MeasuredCurve {
  const lengths = [0];
  let previous = curve[0];
  for (let i = 1; i <= SAMPLES; i++) {
    const point = cubicAt(curve, i / SAMPLES);
    // Adds up chords between samples, so the lengths never decrease, which the search in
    // parameterAt relies on.
    lengths.push(lengths[i - 1] + pointDistance(previous, point));
    previous = point;
  }
  return { curve, lengths };
}

function dashRun(run: readonly MeasuredCurve[], pattern: readonly number[]): PathOp[] {
  const length = run.reduce((sum, { lengths }) => sum + lengths[SAMPLES], 0);
  if (!(length > 0 && Number.isFinite(length))) return [];
  return fitDashes(length, pattern).flatMap((interval) => cutRun(run, interval));
}

function fitDashes(length: number, pattern: readonly number[]): Interval[] {
  const entry = (index: number) => pattern[index % pattern.length];
  const margin = Math.max(0, entry(1));
  const patternLength = (dashes: number) => {
    // Counts a margin at both ends as wide as the first gap, plus the gaps between dashes: five
    // dashes of [3, 3] take 6 + 15 + 12 = 33.
    let sum = 2 * margin;
    for (let i = 0; i < dashes; i++) sum += entry(2 * i) + (i > 0 ? entry(2 * i - 1) : 0);
    return sum;
  };
  // Too short for five dashes even when squeezed, the run gets a single one in its middle. The
  // inset is the first gap, held between a sixth and a quarter of the length: with [3, 3], a run
  // of 12 is drawn from 3 to 9.
  if (FIT_SHARE * patternLength(FEWEST_DASHES) > length) {
    const inset = Math.min(Math.max(margin, length / 6), length / 4);
    return [{ start: inset, end: length - inset }];
  }

  let best = FEWEST_DASHES;
  let leastStretch = Number.POSITIVE_INFINITY;
  for (let dashes = FEWEST_DASHES; dashes <= MOST_DASHES; dashes += 2) {
    // The logarithm weighs stretching and squeezing by the same factor alike. For [3, 3] on a
    // length of 50, seven dashes take 45 and nine take 57; seven is nearer, and everything is
    // scaled by 50 / 45.
    const stretch = Math.abs(Math.log(patternLength(dashes) / length));
    if (stretch < leastStretch) {
      leastStretch = stretch;
      best = dashes;
    }
    // More dashes never make the pattern shorter, so beyond the run's length the fit can't
    // improve.
    if (patternLength(dashes) > length) break;
  }

  const scale = length / patternLength(best);
  const intervals: Interval[] = [];
  let position = margin * scale;
  for (let i = 0; i < best; i++) {
    const dash = entry(2 * i) * scale;
    // A dash of zero length draws nothing, but its gap still moves the position on.
    if (dash > 0) intervals.push({ start: position, end: Math.min(position + dash, length) });
    position += dash + entry(2 * i + 1) * scale;
  }
  return intervals;
}

function cutRun(run: readonly MeasuredCurve[], { start, end }: Interval): PathOp[] {
  const path: PathOp[] = [];
  let before = 0;
  for (const { curve, lengths } of run) {
    const length = lengths[SAMPLES];
    // The interval counts from the start of the run; subtracting the earlier curves' length makes
    // it relative to this curve. Outside the interval the difference turns negative and the curve
    // is skipped.
    const from = Math.max(0, start - before);
    const to = Math.min(length, end - before);
    before += length;
    if (to - from < SHORTEST_PIECE) continue;
    const [first, second, third, last] = cutCurve(curve, parameterAt(lengths, from), parameterAt(lengths, to));
    // One move for the whole interval keeps a dash that crosses from one curve to the next in a
    // single subpath.
    if (path.length === 0) path.push(moveTo(first));
    path.push({ op: "C", x1: second.x, y1: second.y, x2: third.x, y2: third.y, x: last.x, y: last.y });
  }
  return path;
}

function parameterAt(lengths: readonly number[], length: number): number {
  if (length <= 0) return 0;
  if (length >= lengths[SAMPLES]) return 1;
  // The length is above 0 here, so the index is at least 1, and the sample before is strictly
  // shorter, which keeps the divisor positive.
  const upper = lengths.findIndex((reached) => reached >= length);
  const share = (length - lengths[upper - 1]) / (lengths[upper] - lengths[upper - 1]);
  return (upper - 1 + share) / SAMPLES;
}

export function cutCurve(curve: Cubic, from: number, to: number): Cubic {
  const [, tail] = splitCurve(curve, from);
  // At the very end the remaining range is zero and the division below would fail.
  if (from === 1) return tail;
  // The tail has its own parameter from 0 to 1, so the end is rescaled: for 0.25 to 0.75 it is
  // split at 0.5 / 0.75, two thirds.
  const [piece] = splitCurve(tail, (to - from) / (1 - from));
  return piece;
}

/** De Casteljau's construction. */
function splitCurve([a, b, c, d]: Cubic, t: number): [Cubic, Cubic] {
  const ab = pointBetween(a, b, t);
  const bc = pointBetween(b, c, t);
  const cd = pointBetween(c, d, t);
  const abc = pointBetween(ab, bc, t);
  const bcd = pointBetween(bc, cd, t);
  const middle = pointBetween(abc, bcd, t);
  return [
    [a, ab, abc, middle],
    [middle, bcd, cd, d],
  ];
}
