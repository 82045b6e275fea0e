// Serves the built page for an ordinary browser, where there is no display for a window.
import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { servedFile } from "./servedFile.mjs";
import { ROOT } from "./setup.mjs";

const LOOK_EVERY_MS = 1000;

/** Serves the page, and the drawing if there is one; gives the address to open. */
export async function servePage(drawing, root = ROOT) {
  const { preview } = await import("vite");
  // The key in its address keeps the drawing from the other programs of this computer, and from their pages.
  const folder = `/drawings/${randomUUID()}`;
  const server = await preview({
    root,
    configFile: join(ROOT, "vite.config.ts"),
    logLevel: "warn",
    // By its number: the name "localhost" has a second address, where another user of the computer may listen.
    preview: { host: "127.0.0.1" },
    plugins: drawing ? [servedFile(folder, drawing)] : [],
  });
  endWithNpm();
  const query = drawing ? `?drawing=${folder}/${encodeURIComponent(basename(drawing))}` : "";
  return `http://127.0.0.1:${server.httpServer.address().port}/${query}`;
}

/** An npm that was killed doesn't end what it started, and the drawing would stay on offer. */
function endWithNpm() {
  if (!process.env.npm_lifecycle_event) return;
  const atStart = shellAndNpm();
  setInterval(() => shellAndNpm() === atStart || process.exit(), LOOK_EVERY_MS).unref();
}

/** Npm starts a shell, which starts this process. A process whose parent is gone gets another. */
function shellAndNpm() {
  const shell = process.ppid;
  try {
    const [, npm] = readFileSync(`/proc/${shell}/stat`, "latin1").split(") ").at(-1).split(" ");
    return `${shell} ${npm}`;
  } catch {
    return ""; // the shell has just ended
  }
}
