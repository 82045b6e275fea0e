/*
 * Builds open polylines from the points that the path base class hands over, and angle markups as
 * a special case of them. AngleTool reuses the polyline record and only adds take-off data to it,
 * from which the label is then refreshed.
 */
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { DrawingToolOptions } from "../base/drawingTool";
import type { PathPoint } from "./pathPoint";
import { PathTool, type PathToolDefaults } from "./pathTool";
import { withTakeoffData } from "./takeoffData";

export class PolylineTool extends PathTool {
  constructor(options: DrawingToolOptions = {}, defaults: PathToolDefaults = { name: "polyline" }) {
    super(defaults, options);
  }

  protected override buildPath(page: number, points: readonly PathPoint[]): Annotation | null {
    const { startEnding, endEnding } = this.style;
    return this.upsert("polyline", {
      ...this.styleFields(page),
      fillColour: TRANSPARENT,
      page,
      points,
      startEnding,
      endEnding,
    });
  }
}

/** Measures the angle at the second of three points. */
export class AngleTool extends PolylineTool {
  protected override readonly labelsDraft = true;
  protected override readonly startsAtSnaps = true;

  constructor(options?: DrawingToolOptions) {
    // Equal limits fix the path at three points: the end of one arm, the corner, the end of the
    // other.
    super(options, { name: "angle", minPoints: 3, maxPoints: 3 });
  }

  protected override buildPath(page: number, points: readonly PathPoint[]): Annotation | null {
    const arms = super.buildPath(page, points);
    // A null from the polyline step passes through, so take-off data is put only on a markup that
    // was built.
    return arms && withTakeoffData(arms, { [TAKEOFF_KEYS.kind]: "angle" });
  }
}
