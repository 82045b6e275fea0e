import { measureToolKinds } from "@app/model/measuring/quantity-units";
import { measureToolGroups, type ToolKind } from "@app/model/tool-registry";
import type { CutoutResult } from "@quorvel/tools/drawing/point-by-point";

/** Calibrating finds the scale and leaves no markup. */
const measuringTools = measureToolKinds.filter((tool) => tool !== "calibrate");
const measuring: ReadonlySet<string> = new Set(measuringTools);

export function isMeasuringTool(tool: string): boolean {
  return measuring.has(tool);
}

const snapping: ReadonlySet<string> = new Set([
  ...measureToolGroups.flatMap(({ tools }) => tools),
  "calibrate",
  "viewport",
]);

/** Whether what a tool draws snaps to the drawing. */
export function isSnappingTool(tool: string): boolean {
  return snapping.has(tool);
}

const restyled: ReadonlySet<string> = new Set<ToolKind>([
  "line",
  "arrow",
  "polyline",
  "polygon",
  "cloud",
  "cloudPlus",
  "ink",
  "arc",
  "rectangle",
  "ellipse",
  ...measuringTools.filter((tool) => tool !== "count" && tool !== "viewport"),
]);

/** Whether a shape that is being drawn takes a new style. */
export function restylesDraft(tool: ToolKind): boolean {
  return restyled.has(tool);
}

/** What people are told when a cut-out can't be made. */
export const CUTOUT_MESSAGES: Readonly<Record<NonNullable<CutoutResult["problem"]>, string>> = {
  "no-area": "Draw the cutout inside an area.",
  outside: "The cutout must sit inside the area.",
  overlaps: "Cutouts cannot overlap.",
  "self-crossing": "The cutout crosses itself.",
  "too-few-points": "A cutout needs three points.",
  "too-many": "This area cannot take more cutouts.",
};
