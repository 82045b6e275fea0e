/*
 * Turns clicked and dragged points into a closed polygon that carries a measure: an area, the
 * length of its outline or a volume. The base path tool gathers the points; `buildPath` folds them
 * into vertices and bulges and passes the polygon to `upsert`, while `draftOps` draws the same
 * points as an open run. The subclasses vary the result through the measure kind or by adding
 * take-off data to the polygon, and both switch on the label of the draft.
 */
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointsEqual } from "@quorvel/core/geometry/point";
import { isPositive } from "@quorvel/measure/scales/scale";
import type { LengthUnit } from "@quorvel/measure/units/units";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { labelledDraftItems } from "../labelledDraft";
import { type CloudOption, withCloudyBorder } from "../ownStyle";
import { ClosedPathTool } from "../point-by-point/closedPathTool";
import type { PathPoint } from "../point-by-point/pathPoint";
import { withTakeoffData } from "../point-by-point/takeoffData";
import { bulgeData, bulgedRing, bulgedRun } from "./bulgedPath";
import type { MeasuredPathOptions } from "./runTools";

export interface AreaToolOptions extends MeasuredPathOptions {
  readonly cloud?: CloudOption;
}

export class AreaTool extends ClosedPathTool {
  protected readonly measureKind: "area" | "perimeter" = "area";

  /**
   * An empty `cloud` object is enough to make a cloud. A name in `options` goes before the one
   * chosen here, so the subclasses keep theirs.
   */
  constructor({ cloud, arcMode, ...options }: AreaToolOptions = {}) {
    const style = cloud ? withCloudyBorder(cloud, options.style) : options.style;
    super({ name: cloud ? "cloudy-area" : "area", measures: true, arcMode }, { ...options, style });
  }

  /** A cloud follows straight segments only. */
  protected override get arcNext(): boolean {
    return this.style.border.style !== "cloudy" && super.arcNext;
  }

  /**
   * Decides what a click near the first vertex means. After the through point of an arc it gives
   * the arc's end; when another kind of arc point is due, it counts as that point; in a straight
   * run it closes the ring.
   */
  protected override get closeAction(): "close" | "end" | "ignore" {
    const role = this.nextRole;
    if (role === "end") return "end";
    return role ? "ignore" : "close";
  }

  /**
   * With the first vertex at (100, 100), an end at (104, 96) becomes exactly that vertex.
   * `isComplete` compares the two points for equality, so a near miss would leave the ring open.
   */
  protected override arcEndAt(pointer: ViewerPointer): Point {
    const end = super.arcEndAt(pointer);
    return this.nearFirstVertex(end) ? this.fixedPoints[0] : end;
  }

  /** Also once the point on an arc that was dragged to the first vertex is given. */
  protected override isComplete(points: readonly PathPoint[]): boolean {
    // Five points are at least three before the arc, then its end and its bulge. The end alone
    // doesn't close the ring, as the bend is still to be given.
    const closes = points.length >= 5 && points.at(-1)?.role === "bulge" && pointsEqual(points.at(-2)!, points[0]);
    return closes || super.isComplete(points);
  }

  protected override buildPath(page: number, points: readonly PathPoint[]): Annotation | null {
    const measure = this.newMeasure(this.measureKind);
    const { vertices, bulges } = bulgedRing(points);
    // An arc and its chord have gained a third vertex in `bulgedRing` by now; two points on a
    // straight line have not, and make no area.
    if (!measure || vertices.length < 3) return null;
    return this.upsert("polygon", {
      ...this.styleFields(page),
      page,
      points: vertices,
      shape: "free",
      cloudArcs: "equal",
      intent: "PolygonDimension",
      measure,
      data: bulgeData(bulges),
    });
  }

  protected override draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    const { vertices, bulges } = bulgedRun(this.currentPoints);
    const outline = this.pathStroke(vertices, draft, unitsPerPixel, bulges);
    return this.labelsDraft ? labelledDraftItems(this, draft, unitsPerPixel, outline) : outline;
  }
}

/** Measures the length of a closed outline. */
export class ClosedPerimeterTool extends AreaTool {
  protected override readonly measureKind = "perimeter";
  protected override readonly labelsDraft = true;

  constructor(options: AreaToolOptions = {}) {
    super({ ...options, name: options.name ?? "closed-perimeter" });
  }
}

export interface VolumeToolOptions extends AreaToolOptions {
  readonly depth?: number;
  readonly depthUnit?: LengthUnit;
}

/** Measures the volume of an area with a depth. */
export class VolumeTool extends AreaTool {
  protected override readonly labelsDraft = true;
  readonly #depthUnit: LengthUnit | undefined;
  #depth = 1;

  constructor({ depth, depthUnit, ...options }: VolumeToolOptions = {}) {
    super({ ...options, name: options.name ?? "volume" });
    this.#depthUnit = depthUnit;
    this.setDepth(depth);
  }

  get depth(): number {
    return this.#depth;
  }

  /** Ignores what is no positive number. */
  setDepth(depth: number | undefined): void {
    if (!isPositive(depth)) return;
    this.#depth = depth;
    // Rebuilds the path, so that a draft shows the new depth without waiting for the pointer.
    this.refreshPath();
  }

  protected override buildPath(page: number, points: readonly PathPoint[]): Annotation | null {
    const area = super.buildPath(page, points);
    // Null, as for too few vertices, passes through. Without a depth unit the key is left out.
    return (
      area &&
      withTakeoffData(area, {
        [TAKEOFF_KEYS.kind]: "volume",
        [TAKEOFF_KEYS.depth]: this.#depth,
        ...(this.#depthUnit && { [TAKEOFF_KEYS.depthUnit]: this.#depthUnit }),
      })
    );
  }

  /** The units of lengths and areas say nothing about volumes. */
  protected override displayLabel(): null {
    return null;
  }
}
