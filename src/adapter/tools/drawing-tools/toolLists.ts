import { engineTools, isMeasuringTool, type ToolKind, toolRegistry } from "@app/model/tool-registry/toolRegistry";
import type { MarkupType } from "@quorvel/annotations/model/markupRecord";
import type { CutoutResult } from "@quorvel/tools/drawing/point-by-point/cutoutTool";

const snapping: ReadonlySet<string> = new Set(
  toolRegistry.filter(({ group }) => group === "measure").map(({ id }) => id),
);

/** Whether what a tool draws snaps to the drawing. */
export function isSnappingTool(tool: string): boolean {
  return snapping.has(tool);
}

const SHAPES: readonly (MarkupType | null)[] = ["line", "polyline", "polygon", "square", "circle", "arc", "ink"];

/** Whether a shape that is being drawn takes a new style. */
export function restylesDraft(tool: ToolKind): boolean {
  if (tool === "highlighter" || tool === "count" || tool === "viewport") return false;
  return isMeasuringTool(tool) || SHAPES.includes(engineTools[tool].markup);
}

/** What people are told when a cut-out can't be made. */
export const CUTOUT_MESSAGES: Readonly<Record<NonNullable<CutoutResult["problem"]>, string>> = {
  "no-area": "Draw the cutout inside an area.",
  fixed: "Not cut out: the area is locked, or somebody else made it.",
  outside: "The cutout must sit inside the area.",
  overlaps: "Cutouts cannot overlap.",
  "self-crossing": "The cutout crosses itself.",
  "too-few-points": "A cutout needs three points.",
  "too-many": "This area cannot take more cutouts.",
};
