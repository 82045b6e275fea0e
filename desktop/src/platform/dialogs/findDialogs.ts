/*
 * Chooses the set of dialogs by operating system, and elsewhere by whether zenity is found.
 */
import { findBrowser } from "../browser/findBrowser";
import type { Dialogs } from "../desktopHost";
import { findProgram, runTool } from "../system/helperPrograms";
import { macDialogs } from "./macDialogs";
import { askInWindow } from "./questionWindow";
import { typedDialogs } from "./typedDialogs";
import { windowsDialogs } from "./windowsDialogs";
import { zenityDialogs } from "./zenity";

/** The system's own dialogs; windows of this host where no program shows them. */
export function findDialogs(): Dialogs {
  if (process.platform === "darwin") return macDialogs(runTool);
  if (process.platform === "win32") return windowsDialogs(runTool);
  const zenity = findProgram("zenity");
  // The browser is looked up anew for each question, so none is needed until a question is asked.
  return zenity ? zenityDialogs(zenity, runTool) : typedDialogs((question) => askInWindow(findBrowser(), question));
}
