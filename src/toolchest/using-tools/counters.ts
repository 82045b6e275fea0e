import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import type { NumberingCounter, NumberingSettings } from "@app/model/count-numbering/numbering";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";

/** A tool that numbers what it places. */
export type NumberingTool = SavedTool & { readonly sequence: NumberingSettings };

export function isNumbering(tool: SavedTool): tool is NumberingTool {
  return tool.sequence?.enabled === true;
}

/** By what a counter knows the drawing that it counts in: copies in other folders have the same name. */
export function countedDrawing(drawing: Drawing | null): string {
  return drawing?.token ?? drawing?.name ?? "";
}

/** Keeps what the tools have counted. That is no edit of the tool chest. */
export function putCounters(counters: ReadonlyMap<string, NumberingCounter>): void {
  const { savedTools } = appStore.get();
  const changed = savedTools.map((tool) => {
    const counter = counters.get(tool.id);
    return counter && counter !== tool.counter && tool.sequence ? { ...tool, counter } : tool;
  });
  if (changed.some((tool, place) => tool !== savedTools[place])) setSavedTools(changed);
}
