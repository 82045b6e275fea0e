// Opens the application's window with the drawings named on the command line.
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { createDesktopHost } from "./platform/createDesktopHost";
import { startShell } from "./startup/startShell";
import { PRODUCT } from "./window/mainWindow";

async function start(): Promise<void> {
  const host = createDesktopHost({ productName: PRODUCT, version: "0.1.0", packaged: false });
  if (process.env.QUORVEL_PDF_USER_DATA) host.userData = process.env.QUORVEL_PDF_USER_DATA;
  const shell = await startShell(host, {
    webRoot: join(import.meta.dirname, "..", "page"),
    bridgeScript: await readFile(join(import.meta.dirname, "bridge.js"), "utf8"),
    argv: process.argv.slice(1), // this script is the program
    workingFolder: process.cwd(),
  });
  if (!shell) process.exit(); // the window that is open already shows the drawings
}

start().catch((error) => {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
});
