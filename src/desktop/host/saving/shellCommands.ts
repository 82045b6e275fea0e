/*
 * Carries out commands of the desktop's own menu. A command is looked up in a table of functions
 * that are given the desktop, and one that isn't there goes to the page's menu hook instead.
 */
import { closeOpenDrawing } from "@app/drawings/opening";
import { cycle } from "@app/drawings/tabs";
import { hiddenMarkupHooks, menuHooks } from "@app/state/engine-access";
import type { MenuCommand, QuorvelDesktop } from "@quorvel/core/bridge";
import { saveDrawing, saveDrawingAs } from "./saveDrawing";

/** The menus of the page know the others. */
const COMMANDS: { readonly [command in MenuCommand]?: (desktop: QuorvelDesktop) => unknown } = {
  open: (desktop) => desktop.openDialog(),
  save: (desktop) => saveDrawing(desktop),
  saveAs: (desktop) => saveDrawingAs(desktop),
  // Without a hook this does nothing.
  exportXfdf: () => hiddenMarkupHooks.askXfdf?.(),
  closeTab: () => closeOpenDrawing(),
  nextTab: () => cycle(1),
  prevTab: () => cycle(-1),
  settings: () => window.dispatchEvent(new Event("quorvel:open-settings")),
};

/** Runs a command of the desktop's own menu. */
export function runShellCommand(desktop: QuorvelDesktop, command: MenuCommand): void {
  const run = COMMANDS[command];
  // What the command returns is dropped: a save goes on after this call has ended.
  if (run) run(desktop);
  else menuHooks.runCommand?.(command);
}
