import type { Point } from "@quorvel/core/geometry/geometry";

/**
 * What a point of a path with arcs stands for. An arc is given either by a point that it passes `through` and then its
 * `end`, or by a drag to its end (`endFirst`) and then the point through which it bends (`bulge`).
 */
export type ArcRole = "through" | "end" | "endFirst" | "bulge";

/** A point as it was placed; one without a role is an ordinary corner. */
export interface PathPoint extends Point {
  readonly role?: ArcRole;
}

/** What the next point stands for; `arcNext` when the next segment is to be an arc. */
export function roleAfter(last: PathPoint | undefined, arcNext: boolean): ArcRole | undefined {
  if (last?.role === "through") return "end";
  if (last?.role === "endFirst") return "bulge";
  return last && arcNext ? "through" : undefined;
}
