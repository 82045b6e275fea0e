// A shell just large enough to try the desktop host with: see ../desktopHost.test.ts.
import { randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { answerDriver } from "../answerDriver";
import { createDesktopHost } from "../createDesktopHost";
import { Launch } from "../launch";

const PAGE = `<!doctype html><title>Trial</title><body style="margin:0">
  <input type="file" id="file"><a id="out" href="https://example.com/">out</a>
  <a id="new" target="_blank" href="mailto:a@example.com">new</a>`;

const userData = process.env.QUORVEL_PDF_USER_DATA!;
const bounds = { x: 0, y: 0, width: 900, height: 600 };
const launch = new Launch({ userData, program: import.meta.filename });
// A start that another instance has taken ends here, before it writes `process` or opens a
// browser.
if (!(await launch.lock())) {
  console.error("already running");
  process.exit(0);
}
writeFileSync(join(userData, "process"), String(process.pid));
const opening = launch.openBrowser({ bounds, isDark: false });
const host = createDesktopHost({ productName: "Trial", version: "1.0.0", packaged: false, launch, opening });

const log: unknown[] = [];
/**
 * The answer to every close request: false until `trial:may-close` arrives, so that an earlier try
 * leaves `close?` in the log and gets no consent.
 */
let mayClose = false;
host.servePage(async (url) => {
  // `x-url` tells which address was asked for. `x-answer` is new with each answer, so a page that
  // shows the same value twice was served once and kept. Only addresses that end in `/kept` allow
  // that.
  const headers = { "content-type": "text/html", "x-url": url, "x-answer": randomUUID() };
  const isKept = url.endsWith("/kept");
  return { status: 200, headers: { ...headers, "cache-control": isKept ? "max-age=1000" : "no-store" }, body: PAGE };
});
host.allowPermissions(({ permission, origin }) => permission === "clipboard-read" && origin === "app://quorvel");
host.placeDownloads(async (name) => join(userData, `saved ${name}`));
// The other process waits until `taken()` is called, and ends then.
host.events.on("second-instance", ({ argv, taken }) => {
  log.push({ secondStart: argv.at(-1) });
  taken();
});
host.events.on("all-windows-closed", () => host.quit());
host.events.on("will-quit", () => writeFileSync(join(userData, "quit"), ""));
host.events.on("contents-created", (contents) => {
  contents.guardNavigation((request) => {
    log.push(request);
    return false;
  });
  contents.events.on("new-document", () => log.push("new document"));
  contents.events.on("crashed", () => {
    log.push("crashed");
    contents.reload();
  });
});
// Answers what the bridge asks with `askAndWait` and puts on the page's `window`.
host.messages.handleSync("trial:start", ({ url }) => ({ url }));
host.messages.handle("trial:echo", (_, ...args) => args);
// Lets the page see how a handler's failure reaches it.
host.messages.handle("trial:fail", () => {
  throw new Error("not like this");
});
host.messages.on("trial:note", (_, note) => log.push(note));
host.messages.on("trial:push", ({ contents }, bytes) => contents.send("trial:pushed", bytes));
// Empties the log as it is read, so each call gives only what came since the one before.
host.messages.handle("trial:log", () => log.splice(0));
host.messages.handle("trial:picked-path", (_, file) => host.pickedPath(file));
host.messages.on("trial:may-close", () => {
  mayClose = true;
});

/**
 * The handlers that need the window are set up before the page is loaded, since its scripts could
 * otherwise ask before anything answers.
 */
async function start(): Promise<void> {
  const window = await host.createWindow({
    bounds,
    minimumSize: { width: 400, height: 300 },
    title: "A title",
    backgroundColour: "#102030",
    bridgeScript: readFileSync(join(import.meta.dirname, "bridge.js"), "utf8"),
  });
  window.onCloseRequest(() => {
    log.push("close?");
    return mayClose;
  });
  // A given state is set first, so the answer describes the window after the change. Without one
  // the window is only described.
  host.messages.handle("trial:window", async (_, state) => {
    if (state) await window.setState(state as "normal");
    return { state: await window.state(), bounds: await window.normalBounds(), focused: window.isFocused };
  });
  host.messages.on("trial:tools", () => window.contents.toggleDeveloperTools());
  host.messages.on("trial:close", () => window.close());
  host.messages.on("trial:quit", () => host.quit());
  answerDriver(window.contents);
  await window.contents.load("app://quorvel/index.html");
}
start();
