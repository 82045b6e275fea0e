/*
 * Provides the box tools that measure an area while they draw. Both take the drag, the size check
 * and the square constraint from BoxTool and differ in the markup that buildShape makes of the two
 * corners. Each shape gets a new measure of its own kind along with the current style.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectCorners, rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import { withCloudyBorder } from "../ownStyle";
import { BoxTool, type RectangleToolOptions } from "./boxTools";
import type { TwoPointToolOptions } from "./twoPointTool";

/** Measures a rectangle, which is kept as a polygon so that its corners can be moved. */
export class RectangleAreaTool extends BoxTool {
  /**
   * A cloudy border changes the name too, so the plain and the cloudy tool can be registered side
   * by side; the manager refuses a name that is taken.
   */
  constructor({ cloudy, ...options }: RectangleToolOptions = {}) {
    const style = cloudy ? withCloudyBorder(cloudy, options.style) : options.style;
    super({ name: cloudy ? "cloudy-rectangle-area" : "rectangle-area", measures: true }, { ...options, style });
  }

  /**
   * Stores four corner points instead of a box.
   */
  protected override buildShape(page: number, start: Point, end: Point): Annotation | null {
    return this.upsert("polygon", {
      ...this.styleFields(page),
      page,
      points: rectCorners(rectFromTwoPoints(start, end)),
      shape: "rectangle",
      cloudArcs: "equal",
      intent: "PolygonDimension",
      measure: this.newMeasure("area"),
    });
  }
}

export class EllipseAreaTool extends BoxTool {
  constructor(options: TwoPointToolOptions = {}) {
    super({ name: "ellipse-area", measures: true }, options);
  }

  /**
   * Unlike the rectangle, this stays a box with a rotation, starting at 0.
   */
  protected override buildShape(page: number, start: Point, end: Point): Annotation | null {
    return this.upsert("circle", {
      ...this.styleFields(page),
      page,
      box: rectFromTwoPoints(start, end),
      rotation: 0,
      intent: "EllipseDimension",
      measure: this.newMeasure("ellipse"),
    });
  }
}
