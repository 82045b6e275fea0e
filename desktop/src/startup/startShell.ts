import type { DesktopHost } from "../platform/desktopHost";
import { nextWindowPlace, readTheme } from "../window/preferences";
import { applyMemorySwitches } from "./memorySwitches";
import type { Shell } from "./shell";

/** A command line that may name drawings, the program first. */
export interface NamedDrawings {
  readonly argv: readonly string[];
  readonly workingFolder: string;
}

export interface StartOptions extends NamedDrawings {
  /** The folder of the page's built files. */
  readonly webRoot: string;
  readonly bridgeScript: string;
}

/** Opens the application's window; null when another instance runs, which has been given this start's drawings. */
export async function startShell(host: DesktopHost, options: StartOptions): Promise<Shell | null> {
  applyMemorySwitches(host.switches);
  // From here on another start may hand over its drawings: they wait for the page.
  const starts: NamedDrawings[] = [options];
  const stopWaiting = host.events.on("second-instance", (start) => starts.push(start));
  const workAreas = host.workAreas(); // takes as long as the lock
  workAreas.catch(() => {}); // told when they are needed
  if (!(await host.lockInstance())) return null;
  const place = nextWindowPlace(host.userData, await workAreas);
  const theme = readTheme(host.userData);
  host.colourScheme.set(theme.mode === "grey" ? "dark" : theme.mode);
  host.beginWindow(place.bounds);
  // The browser takes longer to start than the rest of the shell to be read.
  const { openShell } = await import("./openShell");
  stopWaiting();
  return openShell(host, options, place, theme, starts);
}
