/*
 * Finds the closed outline round a point among loose lines. Lines are cut where they touch or
 * cross and joined into a graph, with bridges over gaps if asked for; then the face round the
 * point is walked, and separate parts inside it become islands. The graph works in places, page
 * units times PLACES_PER_UNIT, and results are turned back into page units. Outlines must be kept
 * with keepOutlines before a face is walked. A step callback is handed down through the stages and
 * ends a long search by throwing.
 */
import { monotonicClock } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { crossProduct, subtractPoints } from "@quorvel/core/geometry/point";
import { polygonArea, polygonSignedArea } from "@quorvel/core/geometry/polygon";
import { crossing, gapBridges, projection } from "./gapBridges";
import { LineGraph, MAX_PLACE, type Split } from "./lineGraph";
import { LineGrid, PLACES_PER_UNIT, TOUCH_DISTANCE, type WholeLines, wholeLinesOf } from "./lineGrid";
import { type FillProblem, type Ring, ringHolds, type WallSegment } from "./rings";

export interface OutlineOptions {
  /** Gaps up to so many page units are closed; 20 at most. */
  readonly gap?: number;
  readonly budgetMs?: number;
  /**
   * More lines than this don't fail the search: those whose middles lie farthest from the point
   * are left out.
   */
  readonly maxSegments?: number;
  readonly maxIslands?: number;
  readonly now?: () => number;
}

export type FoundOutline =
  | {
      readonly ok: true;
      readonly ring: Ring;
      /** Closed shapes within it. */
      readonly islands: readonly Ring[];
    }
  | { readonly ok: false; readonly problem: FillProblem };

const MAX_GAP = 20;
/** Bridges are longer than what already counts as touching. */
const MIN_GAP = 2;
/**
 * The clock is read once in so many steps, so a search with fewer steps never runs out of time.
 */
const STEPS_BETWEEN_LOOKS = 256;
/**
 * Compared with a cross product, so it is in square page units and not a distance or an angle.
 */
const STRAIGHT = 1e-6;
const NOTHING: FoundOutline = { ok: false, problem: "none" };

class OutOfTime extends Error {}

/** The smallest closed outline of lines round a point. A search that takes too long finds nothing. */
export function findClosedOutline(
  segments: readonly WallSegment[],
  x: number,
  y: number,
  { gap = 0, budgetMs = 300, maxSegments = 20_000, maxIslands = 200, now = monotonicClock }: OutlineOptions = {},
): FoundOutline {
  if (!Number.isFinite(x) || !Number.isFinite(y)) return NOTHING;
  const start = now();
  let steps = 0;
  const step = () => {
    if (++steps % STEPS_BETWEEN_LOOKS === 0 && now() - start > budgetMs) throw new OutOfTime();
  };
  // The seed is rounded to a place to search the graph, while the exact point still decides
  // whether a ring holds it.
  const seed = { x: Math.round(x * PLACES_PER_UNIT), y: Math.round(y * PLACES_PER_UNIT) };
  const closedGap = Math.round(PLACES_PER_UNIT * clamp(gap, 0, MAX_GAP));
  try {
    const lines = nearestLines(segments, seed, maxSegments);
    if (lines.count === 0) return NOTHING;
    const graph = graphOf(lines, closedGap, step);
    graph.keepOutlines();
    const face = faceAround(graph, seed, { x, y }, step);
    if (!face) return NOTHING;
    const ring = ringOf(graph, face);
    // Islands are tested against the full ring; straight points are only taken out of the result.
    return { ok: true, ring: withoutStraightPoints(ring), islands: islandsIn(graph, face, ring, maxIslands, step) };
  } catch (error) {
    if (error instanceof OutOfTime) return { ok: false, problem: "too-complex" };
    throw error;
  }
}

/** The lines that are some, and on a page; of too many those nearest to a place. */
function nearestLines(segments: readonly WallSegment[], { x, y }: Point, most: number): WholeLines {
  const { count, ax, ay, bx, by } = wholeLinesOf(segments);
  const isOnPage = (place: number) => Math.abs(place) < MAX_PLACE;
  let kept: number[] = [];
  for (let line = 0; line < count; line++) {
    const isLine = ax[line] !== bx[line] || ay[line] !== by[line];
    if (isLine && isOnPage(ax[line]) && isOnPage(ay[line]) && isOnPage(bx[line]) && isOnPage(by[line])) kept.push(line);
  }
  if (kept.length > most) {
    const distanceTo = (line: number) => Math.hypot((ax[line] + bx[line]) / 2 - x, (ay[line] + by[line]) / 2 - y);
    const distances = Float64Array.from(kept, distanceTo);
    // With a most of 3 and distances 5, 1, 4, 2, 4 the limit is 4, which four lines meet. The
    // slice then keeps the first three of them, so ties can't exceed the maximum.
    const limit = distances.toSorted()[most - 1];
    kept = kept.filter((_, index) => distances[index] <= limit).slice(0, most);
  }
  const placesOf = (side: Float64Array) => Float64Array.from(kept, (line) => side[line]);
  return { count: kept.length, ax: placesOf(ax), ay: placesOf(ay), bx: placesOf(bx), by: placesOf(by) };
}

function graphOf(lines: WholeLines, gap: number, step: () => void): LineGraph {
  const splits = new Map<number, Split[]>();
  const split = (line: number, at: Split) => {
    const known = splits.get(line);
    if (known) known.push(at);
    else splits.set(line, [at]);
  };
  const grid = new LineGrid(lines, step);
  for (let line = 0; line < lines.count; line++) {
    grid.after(line, (other) => {
      step();
      // A pair that touches isn't tested for a crossing, so that one meeting doesn't leave two
      // cuts almost at the same place.
      if (!splitWhereTouching(lines, line, other, split)) splitWhereCrossing(lines, line, other, split);
    });
  }
  const graph = new LineGraph(lines, splits, []);
  // Both are in places here, not in page units.
  if (gap <= MIN_GAP) return graph;
  const bridges = gapBridges({ lines, grid, graph, gap, step }, split);
  // The bridges are sought in the graph without them, and the search can add cuts through split.
  // The graph is therefore built anew from the same map.
  return bridges.length > 0 ? new LineGraph(lines, splits, bridges) : graph;
}

/** The outlines that lines make, with no gap closed. */
export function graphAmong(segments: readonly WallSegment[], step: () => void): LineGraph {
  const graph = graphOf(nearestLines(segments, { x: 0, y: 0 }, Number.POSITIVE_INFINITY), 0, step);
  graph.keepOutlines();
  return graph;
}

type SplitLine = (line: number, at: Split) => void;

/** Cuts a line at the ends of the other that lie on it; true when there was one. */
function splitWhereTouching({ ax, ay, bx, by }: WholeLines, first: number, second: number, split: SplitLine): boolean {
  let touches = false;
  const touch = (line: number, x: number, y: number) => {
    const along = projection(ax[line], ay[line], bx[line], by[line], x, y);
    // The ends themselves are no cuts. Written as a negation, the test turns away NaN, too.
    if (!(along > 0 && along < 1)) return;
    const dx = ax[line] + along * (bx[line] - ax[line]) - x;
    const dy = ay[line] + along * (by[line] - ay[line]) - y;
    if (dx * dx + dy * dy > TOUCH_DISTANCE ** 2) return;
    // The cut takes the other line's end, not the nearest point on this line, so both lines get
    // the very same node. An end at (50, 1) near a line from (0, 0) to (100, 0) cuts it at along
    // 0.5, but at (50, 1).
    split(line, { along, x, y });
    touches = true;
  };
  touch(first, ax[second], ay[second]);
  touch(first, bx[second], by[second]);
  touch(second, ax[first], ay[first]);
  touch(second, bx[first], by[first]);
  return touches;
}

function splitWhereCrossing({ ax, ay, bx, by }: WholeLines, first: number, second: number, split: SplitLine): void {
  const met = crossing(
    ...([ax[first], ay[first], bx[first], by[first]] as const),
    ...([ax[second], ay[second], bx[second], by[second]] as const),
  );
  if (!met?.every((along) => along > 0 && along < 1)) return;
  // The place is worked out once, from the first line, and given to both: rounding each line's own
  // result could put them on different nodes.
  const x = Math.round(ax[first] + met[0] * (bx[first] - ax[first]));
  const y = Math.round(ay[first] + met[0] * (by[first] - ay[first]));
  split(first, { along: met[0], x, y });
  split(second, { along: met[1], x, y });
}

/** The edges to the right of the seed, the nearest first, each with the seed on its left: one of them bounds its face. */
function edgesBeside({ xs, ys, neighbours }: LineGraph, seed: Point, step: () => void) {
  const edges: { readonly x: number; readonly from: number; readonly to: number }[] = [];
  for (const [node, joined] of neighbours.entries()) {
    // An edge counts when it starts at or below the seed's height and ends above it. So each edge
    // is taken in its upward direction only, level ones drop out, and the division below never has
    // a zero divisor.
    if (ys[node] > seed.y) continue;
    for (const upper of joined) {
      step();
      if (ys[upper] <= seed.y) continue;
      // An edge from (10, 0) up to (20, 40) passes a seed height of 10 at x = 10 + 10 * 10 / 40 =
      // 12.5.
      const x = xs[node] + ((xs[upper] - xs[node]) * (seed.y - ys[node])) / (ys[upper] - ys[node]);
      if (x > seed.x) edges.push({ x, from: node, to: upper });
    }
  }
  return edges.sort((a, b) => a.x - b.x);
}

/**
 * The nearest edge may belong to a column between the point and the wall. The walk round its outer
 * side gives no positive area, so the next edge is tried, without walking again what was walked
 * already.
 */
function faceAround(graph: LineGraph, seed: Point, point: Point, step: () => void): number[] | null {
  const edgeCount = graph.neighbours.reduce((sum, joined) => sum + joined.length, 0) / 2;
  // Direction matters: among 100 nodes, 3 to 7 is 307 and 7 to 3 is 703.
  const edgeKey = (from: number, to: number) => from * graph.xs.length + to;
  const walked = new Set<number>();
  for (const { from, to } of edgesBeside(graph, seed, step)) {
    if (walked.has(edgeKey(from, to))) continue;
    // Neighbours are listed at both ends of an edge, hence the half above; a walk can pass an edge
    // once each way, hence the double here.
    const face = graph.faceFrom(from, to, 2 * edgeCount + 2, (a, b) => {
      step();
      walked.add(edgeKey(a, b));
    });
    const ring = face && ringOf(graph, face);
    if (ring && polygonSignedArea(ring) > 0 && ringHolds(ring, point.x, point.y)) return face;
  }
  return null;
}

function ringOf({ xs, ys }: LineGraph, nodes: readonly number[]): Point[] {
  return nodes.map((node) => ({ x: xs[node] / PLACES_PER_UNIT, y: ys[node] / PLACES_PER_UNIT }));
}

/**
 * Cuts leave nodes in the middle of straight walls: (50, 0) between (0, 0) and (100, 0) has a
 * cross product of 0 and goes. With fewer than three corners left, the ring stays as it was.
 */
function withoutStraightPoints(ring: Ring): Ring {
  const corners = ring.filter((point, index) => {
    const before = ring[(index + ring.length - 1) % ring.length];
    const after = ring[(index + 1) % ring.length];
    return Math.abs(crossProduct(subtractPoints(point, before), subtractPoints(after, point))) > STRAIGHT;
  });
  return corners.length < 3 ? ring : corners;
}

/** The outlines of what stands free within a face, the largest first, but for what stands within one of them. */
function islandsIn(
  graph: LineGraph,
  face: readonly number[],
  ring: Ring,
  most: number,
  step: () => void,
): readonly Ring[] {
  // Whatever is joined to the face belongs to its walls and can't be an island.
  const seen = graph.connectedTo(face[0]);
  const found: { readonly outline: Ring; readonly area: number }[] = [];
  for (const [node, joined] of graph.neighbours.entries()) {
    if (joined.length === 0 || seen.has(node)) continue;
    const part = graph.connectedTo(node);
    for (const place of part) seen.add(place);
    const outline = ringHoldsAll(graph, part, ring, step) && outlineOf(graph, part, step);
    if (!outline || outline.length < 3) continue;
    const area = polygonArea(outline);
    if (area > 0) found.push({ outline, area });
  }
  const islands: Ring[] = [];
  for (const { outline } of found.sort((a, b) => b.area - a.area)) {
    if (islands.length === most) break;
    const [{ x, y }] = outline;
    // Larger outlines come first, so a container is there before its contents. One corner is
    // enough to test, since parts that met would be joined in the graph.
    if (!islands.some((island) => ringHolds(island, x, y))) islands.push(outline);
  }
  return islands;
}

function ringHoldsAll({ xs, ys }: LineGraph, nodes: Iterable<number>, ring: Ring, step: () => void): boolean {
  for (const node of nodes) {
    // Testing a node takes longer the more corners the ring has, so it counts as more steps: 3 for
    // a ring of 40 corners.
    for (let looked = 0; looked < ring.length; looked += 16) step();
    if (!ringHolds(ring, xs[node] / PLACES_PER_UNIT, ys[node] / PLACES_PER_UNIT)) return false;
  }
  return true;
}

/** From the leftmost node on, where the outer side is known. */
function outlineOf(graph: LineGraph, part: ReadonlySet<number>, step: () => void): Ring | null {
  const { xs, ys, neighbours } = graph;
  let [first] = part;
  // Of equally far left nodes the lowest is taken, so that nothing of the part lies to the left of
  // it or straight below.
  for (const node of part) if (xs[node] < xs[first] || (xs[node] === xs[first] && ys[node] < ys[first])) first = node;
  const face = graph.faceFrom(first, neighbours[first].at(-1)!, 4 * part.size + 4, step);
  return face && withoutStraightPoints(ringOf(graph, face));
}
