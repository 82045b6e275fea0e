/*
 * Connects what can be chosen in a menu with the shell. `makeActions` builds one table of actions,
 * which serves both the page's "desktop:shell" messages and the native menu. With an overlay frame
 * the native menu is removed and the messages alone remain; otherwise the menu is built at once
 * and again whenever the recent drawings change.
 */
import { SHELL_ACTIONS, type ShellAction } from "@quorvel/core/bridge/menuCommands";
import type { Shell } from "../../startup/shell";
import { manualCheckMessage } from "../../system/updates/updateRules";
import { usesOverlayFrame } from "../preferences/windowLook";
import { menuTemplate } from "./menuTemplate";

type Actions = Readonly<Record<ShellAction, () => void>>;

/** What a person can ask of the shell itself, in the page's menus or in the native one. */
export function answerMenus(shell: Shell): void {
  const { host, page, drawings } = shell;
  const actions = makeActions(shell);
  page.on("desktop:shell", (action) => {
    // The page may send anything, so the name is checked against the list before the lookup; an
    // inherited name such as "constructor" would otherwise find a function.
    if (SHELL_ACTIONS.includes(action as ShellAction)) actions[action as ShellAction]();
  });

  // Uses `handlers`, which is declared below, so it must not be called before that declaration has
  // run.
  const buildMenu = () => host.setMenu(menuTemplate(handlers, drawings.recent.paths, host.platform));
  const handlers = {
    ...actions,
    command: (command: Parameters<typeof page.send<"desktop:command">>[1]) => page.send("desktop:command", command),
    openDialog: () => void drawings.chooseAndOpen(),
    openRecent: (path: string) => void drawings.open(path),
    toggleFullScreen: () => void toggleFullScreen(shell),
    reload: host.packaged ? undefined : actions.reload,
    toggleDevTools: host.packaged ? undefined : actions.devTools,
  };
  if (usesOverlayFrame(host.platform)) {
    host.setMenu(null); // the page's application bar holds the menus
    return;
  }
  buildMenu();
  drawings.recent.events.on("changed", buildMenu);
}

function makeActions({ host, page, window, drawings, updates }: Shell): Actions {
  // Shared by the menu and the page, so that a second request during a running check is dropped.
  let isChecking = false;
  async function checkForUpdates(): Promise<void> {
    if (isChecking) return;
    const reason = updates.reasonOff;
    if (reason) return window.showInfo("Updates", reason);
    isChecking = true;
    try {
      const { message, detail } = manualCheckMessage(await updates.check(), host.version);
      window.showInfo(message, detail);
    } finally {
      // Reset after a failure as well, or no further check could start in this run.
      isChecking = false;
    }
  }
  /** What a page can only be asked to do while the application is being developed. */
  const inDevelopment = (act: () => Promise<void> | undefined) => () => {
    if (!host.packaged) act()?.catch((error: Error) => console.error(error.message));
  };
  return {
    quit: () => host.quit(),
    about: () => window.showAbout(),
    checkForUpdates: () => void checkForUpdates(),
    clearRecent: () => drawings.recent.clear(),
    bringToFront: () => void window.bringToFront(),
    devTools: inDevelopment(() => page.contents?.toggleDeveloperTools()),
    reload: inDevelopment(() => page.contents?.reload()),
  };
}

async function toggleFullScreen({ window }: Shell): Promise<void> {
  const current = window.current;
  // Anything but full screen, a maximized window included, goes to full screen; the way back
  // always leads to "normal".
  if (current) await current.setState((await current.state()) === "fullscreen" ? "normal" : "fullscreen");
}
