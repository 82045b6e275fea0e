// Opens the application's window with the drawings named on the command line.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { version } from "../../package.json";
import { createDesktopHost } from "./platform/createDesktopHost";
import { PRODUCT } from "./product";
import { startShell } from "./startup/startShell";

// An installed application has none of its sources beside it.
const packaged = !existsSync(join(import.meta.dirname, "..", "..", "desktop", "src"));
const host = createDesktopHost({ productName: PRODUCT, version, packaged });
if (process.env.QUORVEL_PDF_USER_DATA) host.userData = process.env.QUORVEL_PDF_USER_DATA;

async function start(): Promise<void> {
  const shell = await startShell(host, {
    webRoot: join(import.meta.dirname, "..", "page"),
    bridgeScript: readFileSync(join(import.meta.dirname, "bridge.js"), "utf8"),
    argv: process.argv.slice(1), // this script is the program
    workingFolder: process.cwd(),
  });
  if (shell) return;
  console.error(`${PRODUCT} is running already: its window has been given the drawings.`);
  process.exit();
}

start().catch(async (error: Error) => {
  console.error(error.message);
  const message = `${PRODUCT} could not be started.`;
  const detail = error.message;
  // Whoever starts it with a click sees no terminal.
  await host.dialogs.showMessage({ kind: "error", title: PRODUCT, message, detail, buttons: ["OK"] }).catch(() => {});
  process.exit(1);
});
