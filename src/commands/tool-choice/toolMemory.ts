/*
 * Remembers two things between visits: the tool last used on each ribbon tab, and the tab and tool
 * to start with. Each record is read from its kept text at first need and then held in a module
 * variable, which a change updates together with the kept text. What is read back is checked
 * against the present tabs and tools, so a damaged record ends as an empty one, as null or as the
 * select tool.
 */
import { keptText } from "@app/model/keptSetting";
import { isToolKind, type ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { RibbonTab } from "@app/state/app-store/appState";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { isRibbonTab, isToolOfTab, type LastTools, tabTools } from "./ribbonTabs";

/** The tab and the tool that the page starts with. */
export interface StartTab {
  readonly version: 1;
  readonly tab: RibbonTab;
  readonly tool: ToolKind;
  /** A tool of the forms was in use, which has no id here. */
  readonly own: boolean;
}

const VERSION = 1;
const keptTools = keptText("quorvel-markup.ribbon-tools.v1", readLastTools, (tools) =>
  JSON.stringify({ version: VERSION, tools }),
);
const keptTab = keptText("quorvel-markup.start-tab.v1", (text) => text);

let lastTools: LastTools | null = null;
/**
 * Undefined means not read yet, null that nothing usable was kept; with null for both, the text
 * would be read again at each call.
 */
let startTab: StartTab | null | undefined;
let startTabText: string | null = null;

/** The last tool that was used on each tab. */
export function lastToolsOfTabs(): LastTools {
  lastTools ??= keptTools.get();
  return lastTools;
}

export function rememberLastTool(tab: RibbonTab, tool: ToolKind): void {
  const known = lastToolsOfTabs();
  if (known[tab] === tool || !tabTools(tab).includes(tool)) return;
  lastTools = { ...known, [tab]: tool };
  keptTools.set(lastTools);
}

export function readLastTools(text: string | null): LastTools {
  const record = parseJson(text);
  if (!isPlainObject(record) || record.version !== VERSION || !isPlainObject(record.tools)) return {};
  // Entries are dropped one by one, so a tool that has left its tab does not cost the others
  // theirs.
  const known = Object.entries(record.tools).filter(
    ([tab, tool]) => isRibbonTab(tab) && isToolKind(tool) && tabTools(tab).includes(tool),
  );
  return Object.fromEntries(known);
}

/** Null when the page starts as it does for the first time. */
export function storedStartTab(): StartTab | null {
  if (startTab === undefined) {
    startTabText = keptTab.get();
    startTab = readStartTab(startTabText);
  }
  return startTab;
}

export function rememberStartTab(tab: RibbonTab, tool: ToolKind, own: boolean): void {
  // Fills `startTabText` first, or the comparison below would miss an equal record from an earlier
  // visit.
  storedStartTab();
  const record: StartTab = { version: VERSION, tab, tool: allowed(tab, tool), own };
  const text = JSON.stringify(record);
  if (text === startTabText) return;
  startTab = record;
  startTabText = text;
  keptTab.set(text);
}

export function readStartTab(text: string | null): StartTab | null {
  const record = parseJson(text);
  if (!isPlainObject(record) || record.version !== VERSION || !isRibbonTab(record.tab)) return null;
  const { tab, tool, own } = record;
  const hasOwn = tab === "fillsign" || tab === "forms";
  return {
    version: VERSION,
    tab,
    tool: isToolKind(tool) ? allowed(tab, tool) : "select",
    own: hasOwn && own === true,
  };
}

function allowed(tab: RibbonTab, tool: ToolKind): ToolKind {
  // With "freeText" the tab "fillsign" keeps it, as it accepts that tool, while "forms" falls back
  // to "select".
  return tool === "pan" || isToolOfTab(tab, tool) ? tool : "select";
}
