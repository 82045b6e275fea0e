import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { openRing } from "@quorvel/core/geometry/polygon";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { closeMarker } from "../../editing/editingOverlays";
import type { MeasuringToolOptions } from "../measuringTool";
import { PathTool, type PathToolDefaults } from "./pathTool";

/** Screen pixels along either axis, and the side of the marker that shows them. */
const CLOSE_DISTANCE = 10;
const CLOSE_MARKER_SIZE = 20;

/** The base of the tools whose path ends where it began: a press near the first vertex finishes it. */
export abstract class ClosedPathTool extends PathTool {
  constructor(defaults: PathToolDefaults, options?: MeasuringToolOptions) {
    super({ minPoints: 3, ...defaults }, options);
  }

  /** What a press near the first vertex does: finish, finish with that vertex as the last point, or nothing special. */
  protected get closeAction(): "close" | "end" | "ignore" {
    return "close";
  }

  protected nearFirstVertex(point: Point): boolean {
    const [first] = this.fixedPoints;
    if (this.fixedPoints.length < 3) return false;
    const { x, y } = this.screenOffset(first, point);
    return Math.max(Math.abs(x), Math.abs(y)) < CLOSE_DISTANCE;
  }

  /** The first vertex holds the pointer more firmly than the drawing does, so that the path can always be closed. */
  protected override pathPointAt(pointer: ViewerPointer): Point {
    const closes = this.closeAction !== "ignore" && this.nearFirstVertex(this.clampedPoint(pointer, pointer.page!));
    if (!closes) return super.pathPointAt(pointer);
    this.setSnap(null);
    return this.fixedPoints[0];
  }

  protected override interceptPress(_pointer: ViewerPointer, point: Point): boolean {
    const action = this.closeAction;
    if (action === "ignore" || !this.nearFirstVertex(point)) return false;
    if (action === "end") this.appendFixed(this.fixedPoints[0]);
    this.finishPath();
    return true;
  }

  protected override isTooSmall(points: readonly Point[], pointer: ViewerPointer): boolean {
    return super.isTooSmall(openRing(points), pointer);
  }

  /** The closed shape would hide where the path stands. */
  protected override draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    return this.pathStroke(this.currentPoints, draft, unitsPerPixel);
  }

  protected override extraOverlay(page: number, unitsPerPixel: number): DrawingItem[] {
    const items = super.extraOverlay(page, unitsPerPixel);
    const [first] = this.fixedPoints;
    if (page !== this.pathPage || this.fixedPoints.length < 3) return items;
    const closes = this.rubberPoint !== null && this.closeAction !== "ignore" && this.nearFirstVertex(this.rubberPoint);
    return [...items, closeMarker(first, unitsPerPixel, CLOSE_MARKER_SIZE, closes)];
  }
}
