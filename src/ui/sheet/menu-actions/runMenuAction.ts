/*
 * Carries out the row picked in the sheet's menu. The menu's state is taken before the menu closes
 * and handed on, because page commands and others need to know where it was opened. The id alone
 * decides which kind of command runs.
 */
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { ContextMenuState } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { saveToToolSet } from "@app/ui/panels/markup-popup/toolSetMenu";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { attempt } from "../../menus/attempt";
import { commands, isCommandId, toolOfCommand } from "../../menus/commands/commands";
import { isPageCommandId, pageCommand } from "../../menus/commands/pageCommands";
import { engineHandles } from "./selectedText";

/** Closes the menu that is open over the sheet and does what was picked in it. */
export function runMenuAction(id: string): void {
  const { menu } = viewerStore.get();
  viewerStore.set({ menu: null });
  // Without an open menu or an engine the pick is dropped.
  if (menu && engineHandles()) attempt("The command", () => runRow(id, menu));
}

function runRow(id: string, menu: ContextMenuState): void {
  const tool = toolOfCommand(id);
  // An id that changes here had the prefix: "page:delete" becomes "delete", while "copy" stays as
  // it is and is no page command.
  const pageId = id.replace(/^page:/, "");
  if (tool) chooseTool(tool);
  else if (id !== pageId && isPageCommandId(pageId)) pageCommand(pageId).run([pageOf(menu)]);
  else if (id.startsWith("stampStatus:")) changeStampStatus(id.slice("stampStatus:".length));
  else if (!saveToToolSet(id) && isCommandId(id)) commands[id].run(menu);
}

function changeStampStatus(stampStatus: string): void {
  const { selection } = appStore.get();
  // A status is set on exactly one markup, never on several.
  if (selection.length !== 1) return;
  callEngine("Change stamp status", (adapter) => adapter.updateMarkups(selection, { stampStatus }));
}

/** Where the selected markups are in the window. The menu keeps clear of them. */
export function selectionClientBox() {
  return callEngine("Reading the selection", (adapter) => adapter.selectionClientRect()) ?? null;
}

function pageOf({ page }: ContextMenuState): PageNumber {
  // The menu counts pages from 0 and commands from 1, so 0 becomes 1. A menu without a page, like
  // that of form fields, means the app's current page.
  return page === null ? appStore.get().page : page + 1;
}
