import { pointOnCircle } from "@quorvel/annotations/geometry/paths/arcPaths";
import { bulgeThroughPoints } from "@quorvel/annotations/geometry/paths/bulges";
import { BULGE_KEY } from "@quorvel/annotations/model/dataKeys";
import type { MarkupData } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { openRing } from "@quorvel/core/geometry/polygon";
import { arcFromBulge } from "@quorvel/measure/geometry/arcs";
import type { PathPoint } from "../point-by-point/pathPoint";

export interface BulgedPath {
  readonly vertices: readonly Point[];
  /** One per segment; 0 is straight. */
  readonly bulges: readonly number[];
}

/** The vertices that the points of an open run make, and the arcs between them. */
export function bulgedRun(points: readonly PathPoint[]): BulgedPath {
  const vertices: Point[] = [];
  const bulges: number[] = [];
  const addVertex = ({ x, y }: Point, through: Point | null = null) => {
    const last = vertices.at(-1);
    if (last) bulges.push(through ? bulgeThroughPoints(last, through, { x, y }) : 0);
    vertices.push({ x, y });
  };
  /** Of an arc that is half given: the point that it passes through, or its end. */
  let held: PathPoint | null = null;
  for (const point of points) {
    if (point.role === "through" || point.role === "endFirst") {
      held = point;
      continue;
    }
    if (held && point.role === "bulge") addVertex(held, point);
    else addVertex(point, held);
    held = null;
  }
  if (held) addVertex(held);
  return { vertices, bulges };
}

/** As `bulgedRun`, for a ring. A run that ends on its first vertex closes the ring with its last segment. */
export function bulgedRing(points: readonly PathPoint[]): BulgedPath {
  const { vertices, bulges } = bulgedRun(points);
  const ring = openRing(vertices);
  return withThirdVertex({ vertices: ring, bulges: ring.length < vertices.length ? bulges : [...bulges, 0] });
}

/** An area has three vertices or more: the arc of one between an arc and its chord gets a vertex in its middle. */
function withThirdVertex(ring: BulgedPath): BulgedPath {
  const { vertices, bulges } = ring;
  if (vertices.length !== 2) return ring;
  const index = bulges.findIndex((bulge) => bulge !== 0);
  if (index < 0) return ring;
  const arc = arcFromBulge(vertices[index], vertices[1 - index], bulges[index]);
  if (!arc) return ring;
  const middle = pointOnCircle(arc.centre, arc.radius, arc.startAngle + arc.sweep / 2);
  const half = Math.tan(arc.sweep / 8);
  return { vertices: vertices.toSpliced(index + 1, 0, middle), bulges: bulges.toSpliced(index, 1, half, half) };
}

/** What a markup keeps of its arcs: nothing when there are none. */
export function bulgeData(bulges: readonly number[]): MarkupData {
  return bulges.some((bulge) => bulge !== 0) ? { [BULGE_KEY]: bulges } : {};
}
