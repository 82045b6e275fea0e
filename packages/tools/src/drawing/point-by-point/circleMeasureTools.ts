/*
 * Draws a circle from two points, its centre and a point on its edge, and stores a measure with
 * it. The shared base makes both the draft under the pointer and the finished markup in buildPath,
 * which the inherited path code calls. The two exported tools differ in the kind they pass on,
 * which becomes the tool's name and the kind written into the takeoff data.
 */
import { derivedLengthLabel } from "@quorvel/annotations/drawing/captions/labelText";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import { pointDistance } from "@quorvel/core/geometry/point";
import type { LabelUnits } from "@quorvel/measure/geometry/labels";
import type { MeasuringToolOptions } from "../measuringTool";
import type { PathPoint } from "./pathPoint";
import { PathTool } from "./pathTool";
import { withTakeoffData } from "./takeoffData";

/** Draws a circle about the first point through the second, and measures it. */
abstract class CircleMeasureTool extends PathTool {
  protected override readonly labelsDraft = true;

  constructor(
    readonly kind: "radius" | "diameter",
    options?: MeasuringToolOptions,
  ) {
    super({ name: kind, maxPoints: 2, measures: true }, options);
  }

  protected override buildPath(page: number, [centre, edge]: readonly PathPoint[]): Annotation | null {
    const measure = this.newMeasure("ellipse");
    // Without a measure there is neither a draft nor a finished circle.
    if (!measure) return null;
    // The distance between the points is the radius: centre (100, 100) and edge (140, 130) are 50
    // apart, so the box is 100 wide and high.
    const diameter = 2 * pointDistance(centre, edge);
    const circle = this.upsert("circle", {
      ...this.styleFields(page),
      fillColour: TRANSPARENT,
      page,
      box: rectAbout(centre, diameter, diameter),
      rotation: 0,
      measure,
    });
    return withTakeoffData(circle, { [TAKEOFF_KEYS.kind]: this.kind });
  }

  protected override restyledDraft(draft: Annotation): Annotation {
    // Set again after the inherited restyling, so that a changed style can't fill the circle.
    return updateAnnotation(super.restyledDraft(draft), { fillColour: TRANSPARENT });
  }

  protected override displayLabel(markup: Annotation, units: LabelUnits): string | null {
    return derivedLengthLabel(markup, units);
  }
}

export class RadiusTool extends CircleMeasureTool {
  constructor(options?: MeasuringToolOptions) {
    super("radius", options);
  }
}

export class DiameterTool extends CircleMeasureTool {
  constructor(options?: MeasuringToolOptions) {
    super("diameter", options);
  }
}
