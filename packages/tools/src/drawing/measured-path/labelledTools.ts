import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/types";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { DistanceTool, EllipseAreaTool, RectangleAreaTool } from "../two-point";
import { AreaTool } from "./areaTools";
import { labelledDraftItems } from "./labelledDraft";
import { PerimeterTool } from "./runTools";

// The measuring tools with drafts that show their labels where those of the finished markups will stand.

export class LabelledDistanceTool extends DistanceTool {
  protected override draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    return labelledDraftItems(this, draft, unitsPerPixel);
  }
}

export class LabelledPerimeterTool extends PerimeterTool {
  protected override draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    return labelledDraftItems(this, draft, unitsPerPixel);
  }
}

export class LabelledAreaTool extends AreaTool {
  protected override draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    return labelledDraftItems(this, draft, unitsPerPixel, super.draftOps(draft, unitsPerPixel));
  }
}

export class LabelledRectangleAreaTool extends RectangleAreaTool {
  protected override draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    return labelledDraftItems(this, draft, unitsPerPixel);
  }
}

export class LabelledEllipseAreaTool extends EllipseAreaTool {
  protected override draftOps(draft: Annotation, unitsPerPixel: number): DrawingItem[] {
    return labelledDraftItems(this, draft, unitsPerPixel);
  }
}
