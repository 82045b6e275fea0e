/*
 * Breaks a label's geometry into straight segments and finds the point on them that lies nearest
 * to a given point, which relies on that breakdown.
 */
import { nearestOnSegment, type Point, pointDistance } from "@quorvel/core/geometry";
import type { LabelGeometry } from "../captions";
import { ringSegments } from "./regions";

type Segment = readonly [Point, Point];

/** The lines that a label is placed against; a region's holes have edges too. */
export function geometrySegments(geometry: LabelGeometry): Segment[] {
  switch (geometry.kind) {
    case "segment":
      return [[geometry.from, geometry.to]];
    case "path":
      // `slice(1)` shifts the indices by one, so `points[index]` is the point before `point`; a
      // path of one point gives no segments.
      return geometry.points.slice(1).map((point, index) => [geometry.points[index], point] as const);
    case "region":
      return [geometry.points, ...(geometry.holes ?? [])].flatMap(ringSegments);
    case "point":
      return [];
  }
}

/** Null for a geometry without any lines. */
export function nearestOnGeometry(geometry: LabelGeometry, point: Point): Point | null {
  // Answered here because a point has no segments, and the loop would leave null.
  if (geometry.kind === "point") return geometry.at;
  let nearest: Point | null = null;
  for (const [from, to] of geometrySegments(geometry)) {
    const candidate = nearestOnSegment(point, from, to);
    // On a tie the earlier segment wins.
    if (!nearest || pointDistance(candidate, point) < pointDistance(nearest, point)) nearest = candidate;
  }
  return nearest;
}
