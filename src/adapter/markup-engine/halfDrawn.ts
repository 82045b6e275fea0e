import { noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { InkTool } from "@quorvel/tools/drawing/ink-select-pan/inkTool";
import { setDraftLabelHook } from "@quorvel/tools/drawing/labelledDraft";
import { PathTool, type RunningPath } from "@quorvel/tools/drawing/point-by-point/pathTool";
import type { ToolManager } from "@quorvel/tools/drawing/toolManager";
import { TwoPointTool } from "@quorvel/tools/drawing/two-point/twoPointTool";
import type { Adapter } from "../engine/adapter";
import type { MarkupEngine, OpenDrawing } from "../engine/openDrawing";

interface HalfDrawn {
  readonly tool: PathTool;
  readonly path: RunningPath;
  readonly pageId: string;
}

/** An outline may take a hundred clicks, and people look at other drawings between them. */
const halfDrawn = new WeakMap<Drawing, HalfDrawn>();

/** To be called before the tools are taken from a drawing that is being left. */
export function keepHalfDrawn(drawing: Drawing, { active }: ToolManager): void {
  const path = active instanceof PathTool && active.runningPath;
  if (!path) return;
  halfDrawn.set(drawing, { tool: active, path, pageId: drawing.pageIds[path.page] });
  if (isHalfDrawn(drawing)) noteChange(drawing); // nobody closes the window over it without a question
}

export function isHalfDrawn(drawing: Drawing): boolean {
  const kept = halfDrawn.get(drawing);
  return kept !== undefined && kept.path.fixed.length >= kept.tool.minPoints;
}

export function finishHalfDrawn({ active }: ToolManager): void {
  // Strokes of a pen wait a moment for the next one.
  if (active instanceof InkTool) active.completePending();
  else if (active instanceof PathTool && active.fixedPoints.length >= active.minPoints) active.finishPath();
}

/** The path is in hand again. If the person has chosen another tool meanwhile, they are asked about it as ever. */
export function resumeHalfDrawn(
  { state, engineStyle }: Adapter,
  { drawing, registered }: OpenDrawing,
  { tools, takeoff }: MarkupEngine,
): void {
  const kept = halfDrawn.get(drawing);
  halfDrawn.delete(drawing);
  const page = kept ? drawing.pageIds.indexOf(kept.pageId) : -1;
  if (!kept || page < 0) return;
  const { tool, path } = kept;
  registered.set(tool.name, tools.register(tool));
  tools.activate(tool.name);
  tool.resume({ ...path, page });
  setDraftLabelHook(tool, (index) => takeoff.draftLabelContext(index)); // it knew the pages as they were shown before
  if (tool.name === state.toolId) tool.restyle(engineStyle(state.toolId));
}

/** The pages of the drawing in front have other places now, or are gone. */
export function moveHalfDrawn({ active }: ToolManager, newPages: readonly (PageIndex | null)[]): void {
  const path = active instanceof PathTool && active.runningPath;
  const page = path ? newPages[path.page] : null;
  if (path && typeof page === "number") active.resume({ ...path, page });
  else if (active instanceof PathTool || active instanceof TwoPointTool) active.cancel();
}
