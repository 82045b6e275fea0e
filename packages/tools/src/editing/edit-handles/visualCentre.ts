import {
  clamp,
  type Point,
  polygonCentroid,
  type Rect,
  rectCentre,
  rectFromPoints,
  rectHeight,
  rectWidth,
} from "@quorvel/core/geometry";

/** The search ends this near to the best point, as a share of the shorter side or in page units. */
const PRECISION_SHARE = 1 / 1000;
const FINEST_PRECISION = 0.001;
/** Cells along the longer side at the start, however narrow the polygon. */
const MAX_FIRST_CELLS = 256;
const MAX_CELLS = 80_000;
/** Keeps the search within a frame for outlines with thousands of points. */
const MAX_EDGE_TESTS = 1_000_000;

interface Cell {
  readonly centre: Point;
  readonly half: number;
}

/** By the points of a polygon, which never change. */
const known = new WeakMap<readonly Point[], Point>();

/** The point inside a polygon that lies farthest from its edges. */
export function visualCentre(points: readonly Point[]): Point {
  const centre = known.get(points) ?? findCentre(points);
  known.set(points, centre);
  return centre;
}

function findCentre(points: readonly Point[]): Point {
  const bounds = rectFromPoints(points);
  const shorter = Math.min(rectWidth(bounds), rectHeight(bounds));
  if (points.length < 3 || !(shorter > 0)) return rectCentre(bounds);

  const precision = Math.max(shorter * PRECISION_SHARE, FINEST_PRECISION);
  // In a long shape many points are equally good: the centroid is then the one to expect.
  let best = polygonCentroid(points);
  let room = roomAround(best, points);
  let budget = Math.min(MAX_CELLS, MAX_EDGE_TESTS / points.length);
  let cells = cellsOver(bounds, shorter);
  // Nowhere is there more room than half the shorter side.
  while (room + precision < shorter / 2 && cells.length > 0 && cells.length <= budget) {
    budget -= cells.length;
    const rooms = cells.map(({ centre }) => roomAround(centre, points));
    for (const [index, { centre }] of cells.entries()) {
      if (rooms[index] <= room + precision / 2) continue;
      best = centre;
      room = rooms[index];
    }
    const canHoldBetter = ({ half }: Cell, index: number) => rooms[index] + half * Math.SQRT2 > room + precision;
    cells = cells.filter(canHoldBetter).flatMap(quarters);
  }
  return best;
}

function cellsOver(bounds: Rect, shorter: number): Cell[] {
  const [width, height] = [rectWidth(bounds), rectHeight(bounds)];
  const side = Math.max(shorter, Math.max(width, height) / MAX_FIRST_CELLS);
  const half = side / 2;
  const [columns, rows] = [Math.ceil(width / side), Math.ceil(height / side)];
  return Array.from({ length: columns * rows }, (_, index) => ({
    centre: {
      x: bounds.x1 + half + side * Math.floor(index / rows),
      y: bounds.y1 + half + side * (index % rows),
    },
    half,
  }));
}

function quarters({ centre: { x, y }, half }: Cell): Cell[] {
  const step = half / 2;
  return [
    { centre: { x: x - step, y: y - step }, half: step },
    { centre: { x: x + step, y: y - step }, half: step },
    { centre: { x: x - step, y: y + step }, half: step },
    { centre: { x: x + step, y: y + step }, half: step },
  ];
}

/** The distance to the nearest edge, negative outside. Called for thousands of cells while a vertex is dragged. */
function roomAround({ x, y }: Point, ring: readonly Point[]): number {
  let least = Number.POSITIVE_INFINITY;
  let isInside = false;
  let from = ring[ring.length - 1];
  for (const to of ring) {
    const [dx, dy] = [to.x - from.x, to.y - from.y];
    const [px, py] = [x - from.x, y - from.y];
    if (from.y > y !== to.y > y && px < (py / dy) * dx) isInside = !isInside;
    const squaredLength = dx * dx + dy * dy;
    const share = squaredLength === 0 ? 0 : clamp((px * dx + py * dy) / squaredLength, 0, 1);
    least = Math.min(least, (px - share * dx) ** 2 + (py - share * dy) ** 2);
    from = to;
  }
  return Math.sqrt(least) * (isInside ? 1 : -1);
}
