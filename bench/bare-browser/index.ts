/*
 * Builds the bare page with Vite into dist/bare-browser, then serves it on the loopback address
 * with the drawing beside it as /sheet.pdf. The build has to finish before the server starts, as
 * every other path is looked up in its output. The command carries the port, so it can be made
 * only once the server listens. The server runs until the caller uses close.
 */
import { existsSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join } from "node:path";
import { build } from "vite";
import { sharedSwitches } from "../../desktop/src/platform/browser/launchOptions";
import { chromiumPath } from "../../scripts/programs.mjs";

const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".mjs": "text/javascript",
  ".pdf": "application/pdf",
};

/** Serves the bare page beside a drawing. Gives the command that shows them, for a window of this size. */
export async function serveBareBrowser(root: string, drawing: string) {
  const built = join(root, "dist", "bare-browser");
  await build({
    root: join(root, "bench", "bare-browser"),
    configFile: false,
    logLevel: "error",
    build: { outDir: built, emptyOutDir: true, target: "chrome120" },
  });
  const server = createServer(({ url = "/" }, response) => {
    const path = url === "/" ? "/index.html" : url;
    // The drawing is read from its own place and isn't copied into the build, which empties its
    // folder first.
    const file = path === "/sheet.pdf" ? drawing : join(built, path);
    if (!existsSync(file)) {
      response.writeHead(404).end();
      return;
    }
    // Kept compiled, as the application's scripts are.
    const kept = path.startsWith("/assets/") && { "cache-control": "max-age=31536000, immutable" };
    response.writeHead(200, { "content-type": TYPES[extname(file)], ...kept }).end(readFileSync(file));
  });
  // Port 0 lets the system pick a free one, so address() knows it only after listening has begun.
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const { port } = server.address() as AddressInfo;
  const command = (profile: string, width: number, height: number) => [
    chromiumPath(),
    ...sharedSwitches(profile, { width, height }), // the application's window has them, too
    "--window-position=0,0",
    `--app=http://127.0.0.1:${port}/`,
  ];
  return { command, close: () => server.close() };
}
