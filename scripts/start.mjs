// npm start [-- drawing.pdf]: sets up, builds what changed, and opens the application's window. Without a display it
// serves the page for an ordinary browser.
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { buildIfChanged } from "./build.mjs";
import { servedFile } from "./servedFile.mjs";
import { describeMissing, ROOT, setUp } from "./setup.mjs";

for (const line of describeMissing(setUp().filter((program) => program.forStart))) console.error(line);
await buildIfChanged();
// npm runs this script in the project's folder: go back to the user's.
process.chdir(process.env.INIT_CWD ?? ".");
if (hasDisplay()) await import(join(ROOT, "dist", "desktop", "main.mjs"));
else await servePage(process.argv.slice(2).find((argument) => /\.pdf$/i.test(argument)));

function hasDisplay() {
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

async function servePage(drawing) {
  if (drawing && !existsSync(drawing)) {
    console.error(`${drawing} could not be found.`);
    process.exit(1);
  }
  const { preview } = await import("vite");
  // The key in its address keeps the drawing from the other programs of this computer, and from their pages.
  const folder = `/drawings/${randomUUID()}`;
  const server = await preview({
    root: ROOT,
    configFile: join(ROOT, "vite.config.ts"),
    logLevel: "warn",
    plugins: drawing ? [servedFile(folder, resolve(drawing))] : [],
  });
  const page = `${server.resolvedUrls.local[0]}${drawing ? `?drawing=${folder}/${encodeURIComponent(basename(drawing))}` : ""}`;
  console.log(`There is no display here. Open ${page} in a browser. Ctrl+C ends it.`);
}
