import type { ToolKind } from "@app/model/tool-registry";
import { appStore } from "@app/state/app-store";
import { applyToolToEngine, reportEngineFailure, toolMakerHooks } from "@app/state/engine-access";
import type { ToolText } from "@quorvel/tools/drawing/placement";
import { PageTool } from "./pageTool";
import { watchMarkups } from "./watchMarkups";

const NAMES: ReadonlySet<ToolKind> = new Set(["redact", "contentEdit", "addText", "addImage", "snip"]);

/** Loaded with the first of these tools that someone takes: they bring along all that reads and writes content. */
let makers: typeof import("./pageTools").PAGE_TOOLS | null = null;

function makePageTool(name: ToolKind, quadsBetween: ToolText["quadsBetween"]) {
  if (!NAMES.has(name)) return null;
  if (makers) return makers[name]?.(quadsBetween) ?? null;
  import("./pageTools").then(
    ({ PAGE_TOOLS }) => {
      makers = PAGE_TOOLS;
      const { tool } = appStore.get();
      if (NAMES.has(tool)) applyToolToEngine();
    },
    (error) => reportEngineFailure("The tool", error),
  );
  return new ComingTool(name);
}

/** In hand while the real one loads. */
class ComingTool extends PageTool {
  constructor(readonly name: string) {
    super();
  }

  cancel(): void {}
  pointerDown(): void {}
  pointerMove(): void {}
  pointerUp(): void {}
  overlay(): [] {
    return [];
  }
}

/** Lends the adapter the tools that work on what a page shows, and keeps the list of redaction marks. Gives the function that ends it. */
export function installPageTools(): () => void {
  toolMakerHooks.make = makePageTool;
  const stopWatching = watchMarkups();
  return () => {
    toolMakerHooks.make = undefined;
    stopWatching();
  };
}
