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

/** The command that shows an address, or a file, in a window of this size: with the switches of the application's own. */
export function bareBrowser(address: string, profile: string, width: number, height: number): string[] {
  const switches = sharedSwitches(profile, { width, height });
  return [chromiumPath(), ...switches, "--window-position=0,0", `--app=${address}`];
}

/** Serves a bare page that shows a drawing by the renderer library alone. */
export async function servePlainViewer(root: string, drawing: string) {
  const built = join(root, "dist", "bare-browser");
  await build({
    root: join(root, "bench", "bare-browser"),
    configFile: false,
    logLevel: "error",
    build: { outDir: built, emptyOutDir: true, target: "chrome120" },
  });
  const server = createServer(({ url = "/" }, response) => {
    const path = url === "/" ? "/index.html" : url;
    const file = path === "/sheet.pdf" ? drawing : join(built, path);
    if (!existsSync(file)) {
      response.writeHead(404).end();
      return;
    }
    // Kept compiled, as the application's scripts are.
    const kept = path.startsWith("/assets/") && { "cache-control": "max-age=31536000, immutable" };
    response.writeHead(200, { "content-type": TYPES[extname(file)], ...kept }).end(readFileSync(file));
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const { port } = server.address() as AddressInfo;
  return { address: `http://127.0.0.1:${port}/`, close: () => server.close() };
}
