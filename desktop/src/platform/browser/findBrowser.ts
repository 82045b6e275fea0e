/*
 * Picks the browser program to start: QUORVEL_CHROMIUM wins, then a name from ON_PATH, then an
 * installed place that exists, and it throws when none gives a path.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { findProgram } from "../system/helperPrograms";

const ON_PATH = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "chrome"];

/** Where browsers lie on systems that keep them off PATH. */
const INSTALLED: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: [
    "/Applications/Chromium.app/Contents/MacOS/Chromium",
    "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  ],
  win32: ["ProgramFiles", "ProgramFiles(x86)", "LocalAppData"].flatMap((name) =>
    ["Chromium", "Google/Chrome"].map((browser) => join(process.env[name] ?? "", browser, "Application/chrome.exe")),
  ),
};

export function findBrowser(): string {
  const installed = INSTALLED[process.platform]?.find((path) => existsSync(path));
  // With || an empty QUORVEL_CHROMIUM counts as unset. A path given there is returned without a
  // look at the disk.
  const program = process.env.QUORVEL_CHROMIUM || findProgram(...ON_PATH) || installed;
  if (!program) throw new Error("The application's window needs Chromium. Install the package chromium.");
  return program;
}
