// npm start [-- drawing.pdf]: sets up, builds what changed, and opens the application's window. Without a display it
// serves the page for an ordinary browser.
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { buildIfChanged } from "./build.mjs";
import { setUp } from "./setup.mjs";

const ROOT = fileURLToPath(new URL("..", import.meta.url));

await setUp();
await buildIfChanged();
if (hasDisplay()) await openWindow();
else await servePage();

function hasDisplay() {
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** The host reads the command line itself. npm runs this script in the project's folder: go back to the user's. */
async function openWindow() {
  process.chdir(process.env.INIT_CWD ?? ".");
  await import(join(ROOT, "dist", "desktop", "main.mjs"));
}

async function servePage() {
  const { preview } = await import("vite");
  const server = await preview({ root: ROOT, configFile: join(ROOT, "vite.config.ts"), logLevel: "warn" });
  console.log(`There is no display here. Open ${server.resolvedUrls.local[0]} in a browser. Ctrl+C ends it.`);
}
