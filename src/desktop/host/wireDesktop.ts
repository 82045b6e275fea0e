import { bringBackNewDrawings } from "@app/drawings/lostDrawings";
import { dropAllDrafts } from "@app/drawings/save-state";
import { activeDrawing, tabsInstalled } from "@app/drawings/tabs";
import { showToast } from "@app/state/app-store";
import { desktopHooks } from "@app/state/engine-access";
import type { QuorvelDesktop } from "@quorvel/core/bridge";
import { openShellDrawings } from "../firstDrawings";
import { relieveMemoryWhenIdle, showNotices } from "./notices";
import { followState, openFromShell } from "./opening";
import {
  exportXfdfToDisk,
  keepAllDrawings,
  runShellCommand,
  saveAllDrawings,
  saveDrawing,
  saveDrawingAs,
} from "./saving";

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
  desktopHooks.onDisk = () => activeDrawing()?.token != null;
  desktopHooks.exportXfdf = (all) => exportXfdfToDisk(desktop, all);
  const canOpen = Promise.all([engineStarted, tabsInstalled]);
  openShellDrawings(desktop, (file) => void canOpen.then(() => openFromShell(desktop, file)));
  desktop.onCommand((command) => runShellCommand(desktop, command));
  desktop.onNotSaved((name) => showToast(`${name} was not saved.`));
  desktop.onSaveAll(() => saveAllDrawings(desktop));
  desktop.onDiscardAll(dropAllDrafts);
  desktop.onKeepAll(keepAllDrawings);
  for (const start of SHELL_SERVICES) start(desktop);
  desktop.ready();
  await canOpen;
  void bringBackNewDrawings();
}
