// Opens the application's window with the page and the drawing named on the command line.
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { extname, join, sep } from "node:path";
import type { StartReply } from "@quorvel/core/bridge/index";
import { BASE_TOKENS, parseThemePrefs } from "@quorvel/core/theme/index";
import { displayName, pdfPathsFromArgv } from "./files/access";
import { answerOpens } from "./firstOpens";
import { answerSaves, guardUnsaved, type Register } from "./firstSaves";
import { answerDriver } from "./platform/answerDriver";
import { createDesktopHost } from "./platform/createDesktopHost";
import type { PageResponse } from "./platform/desktopHost";

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".wasm": "application/wasm",
};

const ROOT = join(import.meta.dirname, "..", "..");
const WEB_ROOT = join(ROOT, "dist", "page");
const SAMPLE = join(ROOT, "samples", "sample-plan.pdf");

async function answerPage(url: string): Promise<PageResponse> {
  try {
    const file = join(WEB_ROOT, decodeURIComponent(new URL(url).pathname));
    if (!file.startsWith(WEB_ROOT + sep)) throw new Error("outside the page's folder");
    const type = TYPES[extname(file)] ?? "application/octet-stream";
    return { status: 200, headers: { "content-type": type }, body: await readFile(file) };
  } catch {
    return { status: 404, headers: {}, body: "Not found" };
  }
}

async function start(): Promise<void> {
  const host = createDesktopHost({ productName: "Quorvel PDF", version: "0.1.0", packaged: false });
  if (process.env.QUORVEL_PDF_USER_DATA) host.userData = process.env.QUORVEL_PDF_USER_DATA;
  const [drawing = SAMPLE] = pdfPathsFromArgv(process.argv.slice(1), process.cwd());
  if (!existsSync(drawing)) throw new Error(`${drawing} could not be found.`);
  const registerFile = answerSaves(host);
  // Without a token the sample is saved under another name.
  const register: Register = (path, state) => (path === SAMPLE ? "" : registerFile(path, state));
  answerOpens(host, register, drawing);
  if (!(await host.lockInstance())) process.exit(); // the window that is open already shows the drawing
  host.servePage(answerPage);
  host.events.on("all-windows-closed", () => host.quit());

  const theme = parseThemePrefs(null);
  host.messages.handleSync(
    "desktop:start",
    (): StartReply => ({
      info: { platform: host.platform, frame: "overlay", dev: !host.packaged, version: host.version },
      settings: { theme },
    }),
  );

  const window = await host.createWindow({
    bounds: { width: 1440, height: 900 },
    minimumSize: { width: 800, height: 560 },
    title: `${displayName(drawing)} - Quorvel PDF`,
    backgroundColour: BASE_TOKENS.light.ground,
    bridgeScript: await readFile(join(import.meta.dirname, "bridge.js"), "utf8"),
  });
  host.events.on("second-instance", () => window.focus());
  guardUnsaved(host, window);
  if (!host.packaged) answerDriver(window.contents);
  await window.contents.load("app://quorvel/index.html");
}

start().catch((error) => {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
});
