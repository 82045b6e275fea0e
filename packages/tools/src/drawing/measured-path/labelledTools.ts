/*
 * Switches on `labelsDraft` for five measuring tools, so that the label shows while the markup is
 * still being drawn. For areas, `draftOps` reads the flag and sends the outline through
 * `labelledDraftItems`; the classes add nothing else.
 */
import { EllipseAreaTool, RectangleAreaTool } from "../two-point/boxAreaTools";
import { DistanceTool } from "../two-point/lineTools";
import { AreaTool } from "./areaTools";
import { PerimeterTool } from "./runTools";

export class LabelledDistanceTool extends DistanceTool {
  protected override readonly labelsDraft = true;
}

export class LabelledPerimeterTool extends PerimeterTool {
  protected override readonly labelsDraft = true;
}

export class LabelledAreaTool extends AreaTool {
  protected override readonly labelsDraft = true;
}

export class LabelledRectangleAreaTool extends RectangleAreaTool {
  protected override readonly labelsDraft = true;
}

export class LabelledEllipseAreaTool extends EllipseAreaTool {
  protected override readonly labelsDraft = true;
}
