/*
 * Draws a closed polygon, or a cloud when the cloud option is given: that option decides the
 * tool's name and border style at construction, and buildPath reads it again for the arcs and
 * intent of the polygon record.
 */
import type { Annotation, PolygonMarkup } from "@quorvel/annotations/model/markupRecord";
import type { DrawingToolOptions } from "../base/drawingTool";
import { type CloudOption, withCloudyBorder } from "../ownStyle";
import { ClosedPathTool } from "./closedPathTool";
import type { PathPoint } from "./pathPoint";

export interface PolygonToolOptions extends DrawingToolOptions {
  readonly cloud?: CloudOption & { readonly arcs?: PolygonMarkup["cloudArcs"] };
}

export class PolygonTool extends ClosedPathTool {
  readonly #cloud: PolygonToolOptions["cloud"];

  constructor({ cloud, ...options }: PolygonToolOptions = {}) {
    // For a cloud, the caller's own style goes through withCloudyBorder. The result must follow
    // the spread in the super call, or options.style would replace it.
    const style = cloud ? withCloudyBorder(cloud, options.style) : options.style;
    super({ name: cloud ? "cloud" : "polygon", dragBox: true }, { ...options, style });
    this.#cloud = cloud;
  }

  protected override buildPath(page: number, points: readonly PathPoint[]): Annotation | null {
    return this.upsert("polygon", {
      ...this.styleFields(page),
      page,
      points,
      shape: "free",
      cloudArcs: this.#cloud?.arcs ?? "equal",
      intent: this.#cloud ? "PolygonCloud" : null,
    });
  }
}
