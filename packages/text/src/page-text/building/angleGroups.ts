import type { Point } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import type { RunLayout } from "./runLayout";

/** Runs that are read in about the same direction: that of the first one. */
export interface AngleGroup {
  readonly angle: number;
  readonly dir: Point;
  readonly runs: RunLayout[];
}

const MAX_ANGLE_DIFFERENCE = 2;

/** There are never more than 180 groups, since each lies further than the tolerance from all others. */
export function groupByAngle(runs: readonly RunLayout[]): AngleGroup[] {
  const groups: AngleGroup[] = [];
  for (const run of runs) {
    const group = groups.find(({ angle }) => angleDifference(angle, run.angle) <= MAX_ANGLE_DIFFERENCE);
    if (group) group.runs.push(run);
    else groups.push({ angle: run.angle, dir: run.dir, runs: [run] });
  }
  return groups;
}

function angleDifference(a: number, b: number): number {
  const difference = normaliseDegrees(Math.abs(a - b));
  return Math.min(difference, 360 - difference);
}
