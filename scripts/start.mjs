// npm start [-- drawing.pdf]: sets up, builds what changed, and opens the application's window. Without a display it
// serves the page for an ordinary browser.
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { buildIfChanged } from "./build.mjs";
import { describeMissing, ROOT, setUp } from "./setup.mjs";

for (const line of describeMissing(setUp().filter((program) => program.forStart))) console.error(line);
await buildIfChanged();
// npm runs this script in the project's folder: go back to the user's.
process.chdir(process.env.INIT_CWD ?? ".");
if (hasDisplay()) await import(join(ROOT, "dist", "desktop", "main.cjs"));
else await serveForBrowser(process.argv.slice(2).find((argument) => /\.pdf$/i.test(argument)));

function hasDisplay() {
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

async function serveForBrowser(drawing) {
  if (drawing && !existsSync(drawing)) {
    console.error(`${drawing} could not be found.`);
    process.exit(1);
  }
  const { servePage } = await import("./servePage.mjs");
  const address = await servePage(drawing && resolve(drawing));
  console.log(`There is no display here. Open ${address} in a browser. Ctrl+C ends it.`);
}
