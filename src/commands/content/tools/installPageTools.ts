import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { applyToolToEngine } from "@app/state/engine-access/engineCommands";
import { toolMakerHooks } from "@app/state/engine-access/hooks/adapterHooks";
import type { ToolText } from "@quorvel/tools/drawing/placement/toolText";
import { PageTool } from "./pageTool";
import { watchMarkups } from "./watchMarkups";

const NAMES: ReadonlySet<ToolKind> = new Set(["redact", "contentEdit", "addText", "addImage", "snip"]);

/** Where these tools stand: whoever opens such a tab will soon take one. */
const THEIR_TABS: ReadonlySet<string> = new Set(["redact", "edit"]);

/** They bring along all that reads and writes content, so they are loaded when they are asked for. */
let makers: typeof import("./pageTools").PAGE_TOOLS | null = null;

async function loadTools(): Promise<void> {
  makers ??= (await import("./pageTools")).PAGE_TOOLS;
}

function makePageTool(name: ToolKind, quadsBetween: ToolText["quadsBetween"]) {
  if (!NAMES.has(name)) return null;
  if (makers) return makers[name]?.(quadsBetween) ?? null;
  loadTools().then(
    () => NAMES.has(appStore.get().tool) && applyToolToEngine(),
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
  const stopPreparing = appStore.subscribe(() => {
    if (!THEIR_TABS.has(appStore.get().ribbon)) return;
    stopPreparing();
    loadTools().catch(() => {}); // told when a tool is taken
  });
  return () => {
    toolMakerHooks.make = undefined;
    stopPreparing();
    stopWatching();
  };
}
