import { moveToolBefore, moveToolToSet, renameSavedTool, toggleSavedToolMode } from "@app/adapter/tools/toolSets";
import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import { restartedCounter, type NumberingSettings as ToolSequence } from "@app/model/count-numbering/numbering";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { readLinkTarget, type SavedToolLink as ToolLink } from "@app/model/saved-tools/toolLinks";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { goTo } from "@app/state/engine-access/engineCommands";
import { asChestStep, offerUndoChest, shownName, shownToolName } from "../model/chestHistory";
import type { Objection } from "../model/setEdits";
import { chestLists, setChestLists } from "../model/toolChest";
import { countedDrawing } from "./counters";
import { endSavedTool, takeSavedTool } from "./takingTools";

export function renameTool(id: string, typed: string): Objection {
  const { tools } = chestLists();
  const renamed = renameSavedTool(tools, id, typed);
  if (!renamed.ok) return renamed.reason;
  if (renamed.tools.find((tool) => tool.id === id)?.name === tools.find((tool) => tool.id === id)?.name) return null;
  asChestStep(`Rename "${shownToolName(tools, id)}"`, () => setSavedTools(renamed.tools));
  return null;
}

export function deleteTool({ id, name }: SavedTool): void {
  const isActive = appStore.get().activeSavedTool === id;
  asChestStep(`Delete "${shownName(name)}"`, () =>
    setSavedTools(appStore.get().savedTools.filter((tool) => tool.id !== id)),
  );
  if (isActive) endSavedTool();
  offerUndoChest(`Deleted "${name}".`);
}

export function moveToolsToSet(ids: readonly string[], set: string): void {
  const { sets, tools } = chestLists();
  const moving = ids.filter((id) => tools.some((tool) => tool.id === id));
  if (moving.length === 0) return;
  const label = moving.length === 1 ? `Move "${shownToolName(tools, moving[0]!)}"` : `Move ${moving.length} tools`;
  const after = moving.reduce((list: readonly SavedTool[], id) => moveToolToSet(list, id, set), tools);
  const isStored = asChestStep(label, () => setChestLists({ sets, tools: after }));
  if (isStored) showToast(moving.length === 1 ? `Moved to ${set}.` : `Moved ${moving.length} tools to ${set}.`);
}

/** Without a tool to go before it goes to the end of the set. */
export function putToolBefore(id: string, set: string, before: string | null): void {
  const { sets, tools } = chestLists();
  const after = moveToolBefore(tools, id, set, before);
  asChestStep(`Move "${shownToolName(tools, id)}"`, () => setChestLists({ sets, tools: after }));
}

// What follows is part of using a tool, and no step of the chest's history.

function changeTool(id: string, change: (tool: SavedTool) => SavedTool): void {
  setSavedTools(appStore.get().savedTools.map((tool) => (tool.id === id ? change(tool) : tool)));
}

/** It then counts from the start. Null takes the numbering away. */
export function setToolSequence(id: string, sequence: ToolSequence | null): void {
  changeTool(id, ({ sequence: _sequence, counter: _counter, ...tool }) => (sequence ? { ...tool, sequence } : tool));
}

/** It counts from the start again, also where those numbers stand on the drawing. */
export function restartToolCounter(id: string): void {
  const name = countedDrawing(frontDrawing());
  changeTool(id, (tool) => (tool.sequence ? { ...tool, counter: restartedCounter(tool.sequence, name) } : tool));
}

/** Null takes the link away; one that leads nowhere changes nothing. */
export function setToolLink(id: string, given: ToolLink | null): void {
  const link = given && readLinkTarget(given);
  if (given && !link) return;
  changeTool(id, ({ link: _, ...tool }) => (link ? { ...tool, link } : tool));
}

export function toggleToolMode(id: string): void {
  setSavedTools(toggleSavedToolMode(appStore.get().savedTools, id));
  const { savedTools, activeSavedTool } = appStore.get();
  const active = savedTools.find((tool) => tool.id === id && id === activeSavedTool);
  if (active) takeSavedTool(active);
}

export function followToolLink(link: ToolLink): void {
  if (link.kind === "url") {
    window.open(link.url, "_blank", "noopener,noreferrer");
  } else if (link.page > appStore.get().doc.pages.length) {
    showToast(`This drawing has no page ${link.page}.`, "error");
  } else {
    goTo(link.page);
  }
}
