/*
 * Joins the page and the desktop shell in both directions. Hooks set here carry the page's
 * requests for opening, saving and exporting to the shell, while handlers registered on `desktop`
 * bring the shell's events back. Files from the shell wait until the engine and the tabs are
 * there. Menu commands don't wait: they go through a table first, then to the page's own menu
 * hook.
 */
import { saveMarkups } from "@app/drawings/exporting/saveMarkups";
import { bringBackNewDrawings } from "@app/drawings/lostDrawings";
import { closeOpenDrawing } from "@app/drawings/opening/closeDrawing";
import { shellOpens } from "@app/drawings/opening/pendingOpens";
import { dropAllDrafts } from "@app/drawings/save-state/saveWatch";
import { cycle, tabsInstalled } from "@app/drawings/tabs/drawingTabs";
import { activeDrawing } from "@app/drawings/tabs/showing";
import { showToast } from "@app/state/app-store/toasts";
import { desktopHooks, hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { menuHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { keepTyped } from "@app/state/textEditing";
import type { MenuCommand } from "@quorvel/core/bridge/menuCommands";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { openShellDrawings } from "../firstDrawings";
import { relieveMemoryWhenIdle } from "./notices/relieveMemory";
import { showNotices } from "./notices/showNotices";
import { openFromShell } from "./opening/openFromShell";
import { followState, reportState } from "./opening/stateReports";
import { exportXfdfToDisk, keepAllDrawings, saveAllDrawings, saveDrawing, saveDrawingAs } from "./saving/saveDrawing";

/** The menus of the page know the others. */
const COMMANDS: { readonly [command in MenuCommand]?: (desktop: QuorvelDesktop) => unknown } = {
  open: (desktop) => desktop.openDialog(),
  save: () => saveMarkups(),
  saveAs: () => saveMarkups(true),
  exportXfdf: () => hiddenMarkupHooks.askXfdf?.(),
  closeTab: () => closeOpenDrawing(),
  nextTab: () => cycle(1),
  prevTab: () => cycle(-1),
  settings: () => window.dispatchEvent(new Event("quorvel:open-settings")),
};

/** What else works with the shell for as long as the page lives. */
const SHELL_SERVICES: readonly ((desktop: QuorvelDesktop) => void)[] = [
  showNotices,
  relieveMemoryWhenIdle,
  followState,
];

/** Joins the page to the desktop shell, once. The shell reads its drawings while the page gets ready to open them. */
export async function wireDesktop(desktop: QuorvelDesktop, engineStarted: Promise<unknown>): Promise<void> {
  desktopHooks.openFile = (file) => desktop.openPicked(file);
  desktopHooks.openDialog = async () => desktop.openDialog();
  desktopHooks.save = (within) => saveDrawing(desktop, within);
  desktopHooks.saveAs = () => saveDrawingAs(desktop);
  // False when no drawing is active as well as when the active one has no token.
  desktopHooks.onDisk = () => activeDrawing()?.token != null;
  desktopHooks.exportXfdf = (all) => exportXfdfToDisk(desktop, all);
  // Shared by the shell's files and the last step below. It isn't awaited yet, so that everything
  // up to `ready()` runs without a pause.
  const canOpen = Promise.all([engineStarted, tabsInstalled]);
  openShellDrawings(desktop, (file) => void canOpen.then(() => openFromShell(desktop, file)));
  desktop.onOpenFailed((token) => shellOpens.emit("ended", token));
  desktop.onCommand((command) => runShellCommand(desktop, command));
  desktop.onNotSaved((name) => showToast(`${name} was not saved.`));
  desktop.onSaveAll(() => saveAllDrawings(desktop));
  desktop.onDiscardAll(dropAllDrafts);
  desktop.onKeepAll(keepAllDrawings);
  desktop.onReport(() => {
    // Comes first, so that the report is made after whatever this changes.
    keepTyped();
    reportState(desktop);
  });
  for (const start of SHELL_SERVICES) start(desktop);
  // Must stay behind the registrations above, or the shell could be told so while a handler is
  // still missing.
  desktop.ready();
  // If the engine or the tabs fail, the caller gets the error and the next step is skipped.
  await canOpen;
  void bringBackNewDrawings();
}

/** Runs a command of the desktop's own menu. */
export function runShellCommand(desktop: QuorvelDesktop, command: MenuCommand): void {
  const run = COMMANDS[command];
  // The result is dropped: a command such as `open` may still be running when this returns.
  if (run) run(desktop);
  else menuHooks.runCommand?.(command);
}
