import type { Point } from "@quorvel/core/geometry/geometry";
import { pointBetween, pointDistance } from "@quorvel/core/geometry/point";
import { rectFromPoints, rectsIntersect } from "@quorvel/core/geometry/rect";
import type { WorkLimit } from "@quorvel/core/workLimit";
import type { Outline } from "../analysis/spaceOutlines";
import { crossingHeights, cutsAlong } from "./cutting";
import { innermost, type PageZones, type ZoneRegion, zonesAt } from "./zoneRegions";

/** Less than this of the whole is what rounding leaves over between neighbours. */
const MIN_PART = 1e-6;

/** What lies in the same zones: none, one, or several where they overlap. */
export interface Part {
  readonly zones: readonly ZoneRegion[];
  /** Of the whole, which is 1. */
  readonly fraction: number;
}

/** Collects lengths or areas by the zones that they lie in. */
class Parts {
  /** Overlapping zones by their ids, others by themselves. */
  readonly #byZones = new Map<unknown, { readonly zones: readonly ZoneRegion[]; size: number }>();

  add(zones: readonly ZoneRegion[], size: number): void {
    const key = zones.length < 2 ? zones[0] : JSON.stringify(zones.map(({ info }) => info.id).sort());
    const part = this.#byZones.get(key);
    if (part) part.size += size;
    else this.#byZones.set(key, { zones, size });
  }

  /** Empty when nothing has a size. */
  read(): Part[] {
    const sum = (parts: readonly { readonly size: number }[]) => parts.reduce((total, { size }) => total + size, 0);
    const all = [...this.#byZones.values()];
    const least = MIN_PART * sum(all);
    const kept = all.filter(({ size }) => size > least);
    const whole = sum(kept);
    return kept.map(({ zones, size }) => ({ zones, fraction: size / whole }));
  }
}

function nearby(points: readonly Point[], regions: readonly ZoneRegion[]): readonly ZoneRegion[] {
  const box = rectFromPoints(points);
  return regions.filter((region) => rectsIntersect(region.box, box));
}

const ringsOf = ({ outline, cutouts }: ZoneRegion): readonly Outline[] => [outline, ...cutouts];

/** What is too much costs nothing, so that smaller things can still be cut. */
function startCutting(pointCount: number, near: readonly ZoneRegion[], work: WorkLimit): boolean {
  const cost = pointCount * near.reduce((count, zone) => count + ringsOf(zone).flat().length, 0);
  return work.allows(cost) && work.spend(cost);
}

/** The parts of an open path; null when it would take too long. */
export function partsOfPath(points: readonly Point[], { regions }: PageZones, work: WorkLimit): Part[] | null {
  const near = nearby(points, regions);
  if (!startCutting(points.length, near, work)) return null;
  const parts = new Parts();
  for (let i = 1; i < points.length; i++) {
    const [a, b] = [points[i - 1], points[i]];
    const length = pointDistance(a, b);
    if (length === 0) continue;
    const cuts = [0, ...near.flatMap(({ outline }) => cutsAlong(a, b, outline)), 1].sort((x, y) => x - y);
    for (let cut = 1; cut < cuts.length; cut++) {
      const [from, to] = [cuts[cut - 1], cuts[cut]];
      if (to - from <= 1e-12) continue;
      const middle = pointBetween(a, b, (from + to) / 2);
      parts.add(zonesAt(middle, near, work), (to - from) * length);
    }
  }
  return work.isSpent ? null : parts.read();
}

/** An edge that isn't level, from its lower end up. */
interface Edge {
  readonly low: Point;
  readonly high: Point;
  readonly ring: Outline;
  /** Null for the area itself. */
  readonly zone: ZoneRegion | null;
  /** Where it stands in the present slice. */
  x: number;
}

/**
 * The parts of an area, which the even-odd rule makes of its rings; null when it would take too long. The area is cut
 * into level slices between the heights where any edge ends or meets another: inside a slice nothing changes sides, so
 * that its middle line tells how wide everything is.
 */
export function partsOfArea(rings: readonly Outline[], page: PageZones, work: WorkLimit): Part[] | null {
  const near = nearby(rings[0], page.regions);
  const { y1, y2 } = rectFromPoints(rings[0]);
  if (!startCutting(rings.flat().length, near, work)) return null;
  const edges = [
    ...rings.flatMap((ring) => edgesOf(ring, null)),
    ...near.flatMap((zone) => ringsOf(zone).flatMap((ring) => edgesOf(ring, zone))),
  ]
    .filter(({ low, high }) => high.y > y1 && low.y < y2)
    .sort((a, b) => a.low.y - b.low.y);
  const meetings = near.flatMap(ringsOf).flatMap((other) => rings.flatMap((ring) => crossingHeights(ring, other)));
  const heights = [...edges.flatMap(({ low, high }) => [low.y, high.y]), ...meetings, ...page.crossings]
    .filter((height) => height >= y1 && height <= y2)
    .sort((a, b) => a - b);

  const parts = new Parts();
  let next = 0;
  let present: Edge[] = [];
  for (let i = 1; i < heights.length; i++) {
    const [from, to] = [heights[i - 1], heights[i]];
    if (to === from) continue;
    const middle = (from + to) / 2;
    while (next < edges.length && edges[next].low.y <= from) present.push(edges[next++]);
    present = present.filter(({ high }) => high.y >= to);
    if (!work.spend(present.length)) return null;
    for (const edge of present) {
      const { low, high } = edge;
      edge.x = low.x + ((middle - low.y) / (high.y - low.y)) * (high.x - low.x);
    }
    // They hardly change their order from slice to slice, which makes this quick.
    present.sort((a, b) => a.x - b.x);
    addSlice(present, to - from, parts);
  }
  return parts.read();
}

function edgesOf(ring: Outline, zone: ZoneRegion | null): Edge[] {
  return ring.flatMap((a, index) => {
    const b = ring[(index + 1) % ring.length];
    if (a.y === b.y) return [];
    return { low: a.y < b.y ? a : b, high: a.y < b.y ? b : a, ring, zone, x: 0 };
  });
}

function addSlice(edges: readonly Edge[], height: number, parts: Parts): void {
  const zones = new Set<ZoneRegion>();
  const cutouts = new Set<Outline>();
  let isInside = false;
  let before = 0;
  for (const { ring, zone, x } of edges) {
    if (isInside && x > before) {
      const here = innermost([...zones]).filter((inner) => !inner.cutouts.some((cutout) => cutouts.has(cutout)));
      parts.add(here, (x - before) * height);
    }
    before = x;
    if (!zone) isInside = !isInside;
    else if (ring !== zone.outline) toggle(cutouts, ring);
    else toggle(zones, zone);
  }
}

function toggle<T>(all: Set<T>, one: T): void {
  if (!all.delete(one)) all.add(one);
}
