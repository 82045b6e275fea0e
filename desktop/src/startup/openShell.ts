/*
 * Builds the parts of the one running shell, connects them to the host's events and opens the
 * window. Listeners, guards, the page's start answer and the features are all in place before the
 * window is created and the page loaded, so that nothing the page asks comes too early. Drawings
 * from this command line, from later starts and from the system all go through `drawings.open`,
 * and they may arrive before the page is ready.
 */
import { existsSync } from "node:fs";
import { PageLink } from "../bridge/pageLink";
import { pdfPathsFromArgv } from "../files/access/paths";
import { DrawingFiles } from "../files/openAndSave";
import { guardContents, lockDownSession, serveWebRoot } from "../origin/guards";
import { answerDriver } from "../platform/answerDriver";
import type { DesktopHost } from "../platform/desktopHost";
import { Updates } from "../system/updates/updates";
import { MainWindow } from "../window/mainWindow";
import { KeptChoices } from "../window/preferences/keptChoices";
import { readTheme, usesOverlayFrame } from "../window/preferences/windowLook";
import { nextWindowPlace } from "../window/preferences/windowPlace";
import { readDevelopmentSwitches } from "./developmentSwitches";
import { FEATURES } from "./features";
import type { Shell } from "./shell";

export interface StartOptions {
  /** The folder of the page's built files. */
  readonly webRoot: string;
  readonly bridgeScript: string;
  /** A command line that may name drawings, the program first. */
  readonly argv: readonly string[];
  readonly workingFolder: string;
}

/** The longest that another start waits for its drawings to show. One that can't be opened has been told of by then. */
const MOST_SHOWING_MS = 5000;

/** Opens the window of the one instance, with the drawings of its command line. */
export async function openShell(host: DesktopHost, options: StartOptions): Promise<Shell> {
  const shell = makeShell(host);
  const { page, window, drawings } = shell;
  // Relative names belong to the folder of the start that gave them, so that folder is used and
  // not this process's own. `taken` is called once the drawings have been in front or the time
  // limit has passed.
  host.events.on("second-instance", ({ argv, workingFolder, taken }) => {
    const paths = pdfPathsFromArgv(argv, workingFolder);
    void drawings.open(...paths);
    void window.bringToFront();
    void untilShown(shell, paths).then(taken);
  });
  host.events.on("open-file", ({ path }) => void drawings.open(path));
  host.events.on("all-windows-closed", () => host.quit());
  host.events.on("contents-created", (contents) => guardContents(host, contents));
  const holdProgram = serveWebRoot(host, options.webRoot);
  if (!host.packaged) page.events.once("ready", () => void holdProgram());
  lockDownSession(host, page, () => drawings.folderOfShown());
  const choices = new KeptChoices(host, page, window);
  // The answer is made when the page asks, not here, so it includes drawings that began to wait in
  // the meantime.
  page.answerStart(() => ({
    info: {
      platform: host.platform,
      frame: usesOverlayFrame(host.platform) ? "overlay" : "native",
      dev: !host.packaged,
      version: host.version,
    },
    settings: { theme: shell.theme },
    opensDrawing: drawings.waiting.length > 0,
    keptSheet: drawings.keptSheets.take(drawings.waiting[0]),
    choices: choices.take(),
  }));
  for (const begin of FEATURES) begin(shell);
  offerInspection(shell);

  // Not awaited, because the window has yet to be made. The next line relies on `open` having put
  // the first path into `waiting` before it returns its promise.
  void drawings.open(...pdfPathsFromArgv(options.argv, options.workingFolder));
  if (drawings.waiting[0]) void drawings.prepare(drawings.waiting[0]);
  const place = nextWindowPlace(host.userData, await host.workAreas());
  await window.create(shell.theme, options.bridgeScript, place);
  if (!host.packaged) answerDriver(page.contents!);
  await window.load();
  return shell;
}

function makeShell(host: DesktopHost): Shell {
  const theme = readTheme(host.userData);
  // The host is given no grey of its own: grey counts as dark, and the other modes pass as they
  // are.
  host.colourScheme.set(theme.mode === "grey" ? "dark" : theme.mode);
  const page = new PageLink(host.messages);
  const window = new MainWindow(host, page);
  const drawings = new DrawingFiles(host, page, window, readDevelopmentSwitches(host.packaged));
  // A status that comes while the page isn't ready is not sent. Unsaved drawings are looked up at
  // each call, so the answer is the window's current state.
  const updates = new Updates(host, {
    send: (status) => page.isReady && page.send("desktop:update", status),
    unsaved: () => window.state.unsaved,
  });
  return { host, page, window, drawings, updates, theme };
}

/** Resolves once each of these drawings has been in front. */
function untilShown({ window, drawings }: Shell, paths: readonly string[]): Promise<void> {
  // Paths are only ever taken out, so the drawings may be in front one after another. Two equal
  // paths count once, and with no paths the first look resolves at once.
  const left = new Set(paths);
  return new Promise((resolve) => {
    const look = () => {
      for (const path of drawings.shown) left.delete(path);
      if (left.size === 0) end();
    };
    const end = () => {
      stopLooking();
      resolve();
    };
    const stopLooking = window.events.on("reported", look);
    // The timer is not cleared when the drawings show sooner, so `end` may run twice; the second
    // `resolve` has no effect. `unref` keeps the timer from holding the process open.
    setTimeout(end, MOST_SHOWING_MS).unref();
    // Drawings that are already in front may bring no further report. This has to come after
    // `stopLooking` is assigned, since `end` uses it.
    look();
  });
}

/** For programs that drive a development run from outside. The page can't reach it. */
function offerInspection({ drawings, window, host, updates }: Shell): void {
  // The entries are mostly functions, so that a driver reads the state at the time of its call and
  // not that of the start.
  const inspection = {
    recent: () => drawings.recent.paths,
    state: () => window.state,
    exists: (path: string) => existsSync(path),
    updateStatus: () => updates.current,
    tellFakeUpdate: updates.tellFake,
    ...(!host.packaged && { reads: drawings.ranges.stats }),
  };
  Object.assign(globalThis, { quorvelShell: inspection });
}
