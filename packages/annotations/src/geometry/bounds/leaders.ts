import type { Point } from "@quorvel/core/geometry/geometry";
import { addPoints, perpendicular, scalePoint, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import type { LineMarkup } from "../../model/markupRecord";

export interface LeaderGeometry {
  /** The ends of the dimension line, shifted away from the measured points. */
  readonly from: Point;
  readonly to: Point;
  /** None or two lines from the measured points past the dimension line. */
  readonly leaders: readonly (readonly [Point, Point])[];
}

export function lineLeaderGeometry({ start, end, leader }: LineMarkup): LeaderGeometry {
  const left = perpendicular(unitVector(subtractPoints(end, start)));
  if (!leader || leader.length === 0 || (left.x === 0 && left.y === 0)) return { from: start, to: end, leaders: [] };
  const shifted = (point: Point, distance: number) => addPoints(point, scalePoint(left, distance));
  const sign = leader.length >= 0 ? 1 : -1;
  const near = sign * Math.max(0, leader.offset);
  const far = leader.length + sign * Math.max(0, leader.extension);
  return {
    from: shifted(start, leader.length),
    to: shifted(end, leader.length),
    leaders: [start, end].map((point) => [shifted(point, near), shifted(point, far)] as const),
  };
}
