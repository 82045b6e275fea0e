import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { crossProduct, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import type { MeasuringToolOptions } from "../measuringTool";
import type { PathPoint } from "./pathPoint";
import { PathTool } from "./pathTool";

/** The sine of the angle at the start under which three points count as lying on one line. */
const STRAIGHT = 1e-6;

export interface ArcToolOptions extends MeasuringToolOptions {
  readonly measure?: boolean;
}

/** Three clicks give start, a point on the arc, and end; a drag gives start and end, and the click after it the point. */
export class ArcTool extends PathTool {
  constructor({ measure = false, ...options }: ArcToolOptions = {}) {
    super({ name: measure ? "arc-measure" : "arc", minPoints: 3, maxPoints: 3, measures: measure }, options);
  }

  protected override get dragEndsArc(): boolean {
    return this.fixedPoints.length === 1;
  }

  protected override buildPath(page: number, points: readonly PathPoint[]): Annotation | null {
    const [start, second, third] = points.map(({ x, y }): Point => ({ x, y }));
    const [through, end] = points[1].role === "endFirst" ? [third, second] : [second, third];
    if (isStraightArc(start, through, end)) return null;
    const measure = this.newMeasure("arc");
    return this.upsert("arc", {
      ...this.styleFields(page),
      fillColour: TRANSPARENT,
      page,
      points: [start, through, end],
      intent: measure && "ArcDimension",
      measure,
    });
  }

  // The third point alone finishes an arc.
  override doubleClick(): void {}
  override contextMenu(): void {}
}

/** Whether no arc can be told to go through three points. */
export function isStraightArc(start: Point, through: Point, end: Point): boolean {
  const bend = crossProduct(subtractPoints(through, start), subtractPoints(end, start));
  return Math.abs(bend) <= STRAIGHT * pointDistance(start, through) * pointDistance(start, end);
}
