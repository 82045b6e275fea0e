import type { ToolKind } from "@app/model/tool-registry";
import { toolMakerHooks } from "@app/state/engine-access";
import type { Tool } from "@quorvel/tools/drawing/base";
import type { ToolText } from "@quorvel/tools/drawing/placement";
import { makeRedactTool } from "./redactTool";
import { watchMarkups } from "./watchMarkups";

type ToolMaker = (quadsBetween: ToolText["quadsBetween"]) => Tool;

/** The tools that work on what a page shows, by name. */
const PAGE_TOOLS: Readonly<Partial<Record<ToolKind, ToolMaker>>> = {
  redact: makeRedactTool,
};

/** Lends the adapter these tools, and keeps the list of redaction marks. Gives the function that ends it. */
export function installPageTools(): () => void {
  toolMakerHooks.make = (tool, quadsBetween) => PAGE_TOOLS[tool]?.(quadsBetween) ?? null;
  const stopWatching = watchMarkups();
  return () => {
    toolMakerHooks.make = undefined;
    stopWatching();
  };
}
