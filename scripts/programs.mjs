// Finds the programs that tests and the desktop window use, on PATH.
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

export const BROWSERS = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "chrome"];

/** The full path of the first of these programs that PATH holds, or null. */
export function findProgram(...names) {
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    for (const name of names) {
      const path = join(folder, name);
      try {
        accessSync(path, constants.X_OK);
        return path;
      } catch {
        // not in this folder
      }
    }
  }
  return null;
}

export function chromiumPath() {
  return process.env.QUORVEL_CHROMIUM || findProgram(...BROWSERS) || "";
}
