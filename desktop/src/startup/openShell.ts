import { existsSync } from "node:fs";
import type { ThemePrefs } from "@quorvel/core/theme/index";
import { PageLink } from "../bridge/pageLink";
import { pdfPathsFromArgv } from "../files/access";
import { DrawingFiles } from "../files/openAndSave";
import { guardContents, lockDownSession, serveWebRoot } from "../origin";
import { answerDriver } from "../platform/answerDriver";
import type { DesktopHost } from "../platform/desktopHost";
import { Updates } from "../system/updates";
import { MainWindow } from "../window/mainWindow";
import { usesOverlayFrame, type WindowPlace } from "../window/preferences";
import { readDevelopmentSwitches } from "./developmentSwitches";
import { FEATURES } from "./features";
import type { Shell } from "./shell";
import type { NamedDrawings, StartOptions } from "./startShell";

/** All of the shell that the browser's start needn't wait for. `starts` are those that named drawings until now. */
export async function openShell(
  host: DesktopHost,
  options: StartOptions,
  place: WindowPlace,
  theme: ThemePrefs,
  starts: readonly NamedDrawings[],
): Promise<Shell> {
  const shell = makeShell(host, theme);
  const { page, window, drawings } = shell;
  const openNamed = (argv: readonly string[], workingFolder: string) => {
    void drawings.open(...pdfPathsFromArgv(argv, workingFolder));
  };
  host.events.on("second-instance", ({ argv, workingFolder }) => {
    openNamed(argv, workingFolder);
    void window.bringToFront();
  });
  host.events.on("open-file", ({ path }) => void drawings.open(path));
  host.events.on("all-windows-closed", () => host.quit());
  host.events.on("contents-created", (contents) => guardContents(host, contents));
  const holdProgram = serveWebRoot(host, options.webRoot);
  if (!host.packaged) page.events.once("ready", () => void holdProgram());
  lockDownSession(host, page);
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
  }));
  for (const begin of FEATURES) begin(shell);
  offerInspection(shell);

  for (const { argv, workingFolder } of starts) openNamed(argv, workingFolder);
  if (drawings.waiting[0]) void drawings.keptSheets.find(drawings.waiting[0]);
  await window.create(shell.theme, options.bridgeScript, place);
  if (!host.packaged) answerDriver(page.contents!);
  await window.load();
  return shell;
}

function makeShell(host: DesktopHost, theme: ThemePrefs): Shell {
  const page = new PageLink(host.messages);
  const window = new MainWindow(host, page);
  const drawings = new DrawingFiles(host, page, window, readDevelopmentSwitches(host.packaged));
  const updates = new Updates(host, {
    send: (status) => page.isReady && page.send("desktop:update", status),
    unsaved: () => window.state.unsaved,
  });
  return { host, page, window, drawings, updates, theme };
}

/** For programs that drive a development run from outside. The page can't reach it. */
function offerInspection({ drawings, window, host, updates }: Shell): void {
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
