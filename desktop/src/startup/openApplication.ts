import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { version } from "../../../package.json";
import { createDesktopHost } from "../platform/createDesktopHost";
import { findDialogs } from "../platform/dialogs/findDialogs";
import type { Launch, OpenedBrowser } from "../platform/launch";
import { PRODUCT } from "../product";
import { openShell } from "./openShell";

/** Everything after the browser's start. */
export async function openApplication(launch: Launch, opening: Promise<OpenedBrowser>): Promise<void> {
  const built = import.meta.dirname;
  // An installed application has none of its sources beside it.
  const packaged = !existsSync(join(built, "..", "..", "desktop", "src"));
  const host = createDesktopHost({ productName: PRODUCT, version, packaged, launch, opening });
  await openShell(host, {
    webRoot: join(built, "..", "page"),
    bridgeScript: readFileSync(join(built, "bridge.js"), "utf8"),
    argv: process.argv.slice(1), // the script is the program
    workingFolder: process.cwd(),
  });
}

/** Whoever starts the application with a click sees no terminal. */
export async function tellFailedStart({ message: detail }: Error): Promise<void> {
  const message = `${PRODUCT} could not be started.`;
  await findDialogs()
    .showMessage({ kind: "error", title: PRODUCT, message, detail, buttons: ["OK"] })
    .catch(() => {});
}
