import {
  measureToolGroups,
  type ToolInfo,
  type ToolKind,
  toolButtons,
  toolRegistry,
} from "@app/model/tool-registry/toolRegistry";
import type { RibbonTab } from "@app/state/app-store/appState";

/** A tab of the ribbon with the tools in its row. */
export interface RibbonTabInfo {
  readonly id: RibbonTab;
  readonly label: string;
  readonly tools: readonly ToolKind[];
  /** Style, undo, redo and the eraser stand at the end of its row. */
  readonly trailing: boolean;
  /** Tools of other tabs that can be used while it is shown. */
  readonly accepts?: readonly ToolKind[];
}

/** In the order of the ribbon. */
export const ribbonTabs: readonly RibbonTabInfo[] = [
  { id: "view", label: "View", tools: [], trailing: false },
  { id: "annotate", label: "Annotate", tools: toolButtons.annotate, trailing: true },
  { id: "shapes", label: "Shapes", tools: toolButtons.shapes, trailing: true },
  { id: "insert", label: "Insert", tools: toolButtons.insert, trailing: true },
  { id: "measure", label: "Measure", tools: measureToolGroups.flatMap(({ tools }) => tools), trailing: true },
  { id: "redact", label: "Redact", tools: toolButtons.redact, trailing: false },
  { id: "edit", label: "Edit", tools: toolButtons.edit, trailing: false },
  { id: "fillsign", label: "Fill and Sign", tools: [], trailing: false, accepts: ["freeText", "stamp"] },
  { id: "forms", label: "Forms", tools: [], trailing: false },
];

export const toolsById: ReadonlyMap<ToolKind, ToolInfo> = new Map(toolRegistry.map((tool) => [tool.id, tool]));

/** What a tab begins with; the others begin with their first tool. */
const FIRST_TOOLS: { readonly [tab in RibbonTab]?: ToolKind } = { edit: "select" };

const tabsById: ReadonlyMap<string, RibbonTabInfo> = new Map(ribbonTabs.map((tab) => [tab.id, tab]));

export function isRibbonTab(value: unknown): value is RibbonTab {
  return typeof value === "string" && tabsById.has(value);
}

/** The tools in the row of a tab. */
export function tabTools(tab: RibbonTab): readonly ToolKind[] {
  const info = tabsById.get(tab);
  if (!info) return [];
  return info.trailing ? [...info.tools, "eraser"] : info.tools;
}

/** The tool has its place on the tab, or can be used while the tab is shown. */
export function isToolOfTab(tab: RibbonTab, tool: ToolKind): boolean {
  return tabTools(tab).includes(tool) || tabsById.get(tab)?.accepts?.includes(tool) === true;
}

export function tabOfTool(tool: ToolKind): RibbonTab | null {
  return ribbonTabs.find(({ tools }) => tools.includes(tool))?.id ?? null;
}

export type LastTools = { readonly [tab in RibbonTab]?: ToolKind };

function lastToolOfTab(tab: RibbonTab, lastTools: LastTools): ToolKind {
  const last = lastTools[tab];
  if (last && tabTools(tab).includes(last)) return last;
  return FIRST_TOOLS[tab] ?? tabsById.get(tab)?.tools[0] ?? "select";
}

/** The tool to take up with another tab; null to stay with the current one. */
export function toolForTabSwitch(
  from: RibbonTab,
  to: RibbonTab,
  current: ToolKind,
  lastTools: LastTools,
): ToolKind | null {
  if (from === to) return null;
  const tool = lastToolOfTab(to, lastTools);
  return tool === current || (tool === "select" && current === "pan") ? null : tool;
}
