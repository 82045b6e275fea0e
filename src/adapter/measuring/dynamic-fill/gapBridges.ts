/*
 * Joins the loose ends of a drawing over its gaps, and holds the arithmetic of feet and crossings
 * for that. An end is led to the nearest other loose end; where there is none, or a line stands
 * between, it is led to the nearest line instead. A bridge that would cross a line is dropped.
 * Distances are in hundredths of a page unit, and `step` is called for each candidate that is
 * looked at.
 */
import type { Bridge, LineGraph, Split } from "./lineGraph";
import { type LineGrid, TOUCH_DISTANCE, type WholeLines } from "./lineGrid";

const MAX_BRIDGES = 5000;
/** A bridge may touch the lines that it joins. */
const ENDS = 0.001;

interface BridgeSearch {
  readonly lines: WholeLines;
  readonly grid: LineGrid;
  readonly graph: LineGraph;
  /** Hundredths of a page unit. */
  readonly gap: number;
  readonly step: () => void;
}

interface Nearest {
  readonly distance: number;
  readonly x: number;
  readonly y: number;
}

/** Short lines over the gaps of a drawing, from loose ends to others or to a line. Lines that are met get a split there. */
export function gapBridges(search: BridgeSearch, split: (line: number, at: Split) => void): Bridge[] {
  const { graph, gap, step } = search;
  const { xs, ys, neighbours } = graph;
  const ends = graph.looseEnds();
  // Cells are as wide as the gap, which must be above 0, so whatever is near enough stands in the
  // same cell or one of the eight round it.
  const cellOf = (value: number) => Math.floor(value / gap);
  const cells = new Map<string, number[]>();
  for (const end of ends) {
    const key = `${cellOf(xs[end])} ${cellOf(ys[end])}`;
    cells.set(key, [...(cells.get(key) ?? []), end]);
  }
  const bridges: Bridge[] = [];
  const bridged = new Set<string>();

  const nearestEnd = (end: number): number | null => {
    let nearest: number | null = null;
    let least = gap;
    for (let column = -1; column <= 1; column++) {
      for (let row = -1; row <= 1; row++) {
        for (const other of cells.get(`${cellOf(xs[end]) + column} ${cellOf(ys[end]) + row}`) ?? []) {
          step();
          const distance = Math.hypot(xs[other] - xs[end], ys[other] - ys[end]);
          // The first may stand at the full gap, later ones must be nearer. Ends that a line joins
          // already are passed over below, or a short line would be bridged to itself.
          const isBetter = nearest === null ? distance <= least : distance < least;
          if (other === end || !isBetter || neighbours[end].includes(other)) continue;
          nearest = other;
          least = distance;
        }
      }
    }
    return nearest;
  };

  for (const end of ends) {
    if (bridges.length === MAX_BRIDGES) break;
    const other = nearestEnd(end);
    if (other !== null) {
      const pair = `${Math.min(end, other)} ${Math.max(end, other)}`;
      // The other end has made this bridge already. The smaller number comes first in the key, so
      // 7 to 3 and 3 to 7 are one pair.
      if (bridged.has(pair)) continue;
      const bridge: Bridge = [xs[end], ys[end], xs[other], ys[other]];
      if (!crossesLine(search, bridge)) {
        bridged.add(pair);
        bridges.push(bridge);
        continue;
      }
    }
    const met = nearestLine(search, xs[end], ys[end]);
    if (!met) continue;
    const bridge: Bridge = [xs[end], ys[end], met.x, met.y];
    if (crossesLine(search, bridge)) continue;
    // Comes after the check for crossings, since a bridge that is given up mustn't leave a split
    // behind.
    split(met.line, met);
    bridges.push(bridge);
  }
  return bridges;
}

function nearestLine({ lines, grid, gap, step }: BridgeSearch, x: number, y: number) {
  const { ax, ay, bx, by } = lines;
  let nearest: (Nearest & Split & { readonly line: number }) | null = null;
  grid.within(x - gap, y - gap, x + gap, y + gap, (line) => {
    step();
    const along = projection(ax[line], ay[line], bx[line], by[line], x, y);
    // Written as a negation to drop lines without length too, for which `along` is NaN.
    if (!(along > 0 && along < 1)) return;
    const met = {
      x: Math.round(ax[line] + along * (bx[line] - ax[line])),
      y: Math.round(ay[line] + along * (by[line] - ay[line])),
    };
    const distance = Math.hypot(met.x - x, met.y - y);
    if (distance <= TOUCH_DISTANCE || distance > gap || (nearest && distance >= nearest.distance)) return;
    nearest = { ...met, distance, along, line };
  });
  // TypeScript doesn't see that the callback assigns it and would take it for null.
  return nearest as (Nearest & Split & { readonly line: number }) | null;
}

function crossesLine({ lines, grid, step }: BridgeSearch, [x1, y1, x2, y2]: Bridge): boolean {
  const { ax, ay, bx, by } = lines;
  let crosses = false;
  const isWithin = (part: number) => part > ENDS && part < 1 - ENDS;
  grid.within(Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2), (line) => {
    step();
    const met = crossing(x1, y1, x2, y2, ax[line], ay[line], bx[line], by[line]);
    if (met && isWithin(met[0]) && isWithin(met[1])) crosses = true;
  });
  return crosses;
}

/** How far along the line from a to b the point's foot stands: 0 at a, 1 at b. */
export function projection(ax: number, ay: number, bx: number, by: number, x: number, y: number): number {
  const [dx, dy] = [bx - ax, by - ay];
  // Not held between 0 and 1: from 0, 0 to 10, 0 the point 15, 3 gives 150 / 100 = 1.5.
  return ((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy);
}

/** How far along each of two lines they cross; null for parallel ones. */
export function crossing(
  ax: number,
  ay: number,
  bx: number,
  by: number,
  cx: number,
  cy: number,
  dx: number,
  dy: number,
): readonly [first: number, second: number] | null {
  const [ux, uy, vx, vy] = [bx - ax, by - ay, dx - cx, dy - cy];
  const turn = ux * vy - uy * vx;
  if (turn === 0) return null;
  const [wx, wy] = [cx - ax, cy - ay];
  // For 0, 0 to 10, 0 and 4, -2 to 4, 6 `turn` is 80, which gives 32 / 80 = 0.4 and 20 / 80 =
  // 0.25.
  return [(wx * vy - wy * vx) / turn, (wx * uy - wy * ux) / turn];
}
