import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { inSeenDrawing } from "@app/state/drawing/front";
import { formCommandHooks } from "@app/state/engine-access/hooks/commandHooks";
import { menuHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { attempt } from "../attempt";
import { COMPARISON_OPEN } from "../reasons";
import { showDrawing } from "../showDrawing";
import { commandLabel, commands, isCommandId, toolOfCommand } from "./commands";
import { isSeenOnSheet } from "./needs";
import { needsNoDrawing } from "./shortcuts";

/** Whether a comparison lies over all that the command would do. */
export function isUnderComparison(id: string): boolean {
  return viewerStore.get().compare !== null && (!isCommandId(id) || isSeenOnSheet(commands[id]));
}

/** Runs a command from wherever it was picked: a menu, a key, a button. Unknown ones do nothing. */
export function runCommand(id: string): void {
  if (needsNoDrawing(id)) runNow(id);
  else inSeenDrawing(() => runNow(id));
}

function runNow(id: string): void {
  if (isUnderComparison(id)) {
    showToast(`${COMPARISON_OPEN}.`);
    return;
  }
  const isReady = appStore.get().doc.phase === "ready";
  const tool = toolOfCommand(id);
  if (tool) {
    if (isReady) showDrawing();
    attempt("Choosing a tool", () => chooseTool(tool));
  } else if (isCommandId(id)) {
    const command = commands[id];
    if (isSeenOnSheet(command)) {
      if (!isReady) return;
      showDrawing();
      if (formCommandHooks.run?.(id)) return; // a form that is being designed has some of them to itself
    }
    attempt(commandLabel(command), () => command.run());
  }
}

/** For those who may not import the menus: the desktop's own menu, for one. */
export function installMenuCommands(): () => void {
  menuHooks.runCommand = runCommand;
  return () => {
    delete menuHooks.runCommand;
  };
}
