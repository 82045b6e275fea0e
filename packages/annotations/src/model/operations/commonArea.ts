/*
 * Finds the area two polygons share by cutting it into horizontal slices. When no edges meet,
 * point-in-polygon tests settle the answer; otherwise the heights of corners and crossings bound
 * the slices, and each adds its height times the common width at its middle.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointInPolygon, polygonArea, segmentsIntersect } from "@quorvel/core/geometry/polygon";
import { rectFromPoints } from "@quorvel/core/geometry/rect";

type Ring = readonly Point[];
type Edge = readonly [from: Point, to: Point];

/** Smaller differences from all of a ring are those of rounding. */
const TOLERANCE = 1e-9;

/** The area that a ring covers of an outline, by the even-odd rule. */
export function commonArea(ring: Ring, outline: Ring): number {
  if (ring.length < 3 || outline.length < 3) return 0;
  const { x1, y1, x2, y2 } = rectFromPoints(ring);
  const edges = edgesOf(ring);
  // Outline edges wholly beside, above or below the ring's box cannot bound the common area, so
  // their corners need no slices.
  const near = edgesOf(outline).filter(([{ x, y }, to]) => {
    const besides = Math.max(x, to.x) < x1 || Math.min(x, to.x) > x2;
    return !besides && Math.max(y, to.y) >= y1 && Math.min(y, to.y) <= y2;
  });
  const meeting = near.filter(([c, d]) => edges.some(([a, b]) => segmentsIntersect(a, b, c, d)));
  const whole = polygonArea(ring);
  // Without meeting edges, one shape holds the other or they lie apart, so one corner of each
  // decides.
  if (meeting.length === 0) {
    if (pointInPolygon(ring[0], outline)) return whole;
    return pointInPolygon(outline[0], ring) ? polygonArea(outline) : 0;
  }
  const crossings = meeting.flatMap((edge) => edges.flatMap((other) => crossingHeight(edge, other)));
  const heights = [...ring, ...near.flat()].map(({ y }) => y).filter((y) => y >= y1 && y <= y2);
  const area = sliceAreas(
    ring,
    outline,
    [...new Set([...heights, ...crossings])].sort((a, b) => a - b),
  );
  return Math.abs(area - whole) <= TOLERANCE * whole ? whole : area;
}

function edgesOf(ring: Ring): Edge[] {
  return ring.map((point, index) => [point, ring[(index + 1) % ring.length]]);
}

/** Between two heights at which nothing bends or crosses, the common width changes evenly. */
function sliceAreas(a: Ring, b: Ring, heights: readonly number[]): number {
  let area = 0;
  for (let i = 1; i < heights.length; i++) {
    // Width is linear within a slice, so its middle value is the mean: widths 2 and 4 over height
    // 3 give 9.
    const middle = (heights[i - 1] + heights[i]) / 2;
    area += (heights[i] - heights[i - 1]) * commonWidth(edgesAt(a, middle), edgesAt(b, middle));
  }
  return area;
}

/** Where a ring's edges stand at a height: it lies between each first and second of them. */
function edgesAt(ring: Ring, height: number): number[] {
  // The one-sided comparison counts a corner shared by a rising pair once and skips level edges,
  // which would divide by zero. From (0, 0) to (4, 2), height 1 gives x = 2.
  const places = edgesOf(ring).flatMap(([{ x, y }, to]) =>
    y > height === to.y > height ? [] : x + ((height - y) / (to.y - y)) * (to.x - x),
  );
  return places.sort((a, b) => a - b);
}

function commonWidth(a: readonly number[], b: readonly number[]): number {
  let width = 0;
  // Places pair up as spans: 0–4 against 1–2 and 3–6 shares 1 + 1 = 2.
  for (let i = 1; i < a.length; i += 2) {
    for (let j = 1; j < b.length; j += 2) {
      width += Math.max(0, Math.min(a[i], b[j]) - Math.max(a[i - 1], b[j - 1]));
    }
  }
  return width;
}

function crossingHeight([a, b]: Edge, [c, d]: Edge): number[] {
  const [across, up] = [b.x - a.x, b.y - a.y];
  const divisor = across * (d.y - c.y) - up * (d.x - c.x);
  // Parallel edges have no single crossing; where they overlap, their corners already supply the
  // heights.
  if (divisor === 0) return [];
  const along = ((c.x - a.x) * (d.y - c.y) - (c.y - a.y) * (d.x - c.x)) / divisor;
  // Only the first edge's extent is checked, since a surplus height merely splits a slice and
  // leaves the sum unchanged.
  return along >= 0 && along <= 1 ? [a.y + along * up] : [];
}
