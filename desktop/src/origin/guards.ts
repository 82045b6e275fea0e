import { readFileSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import type { PageLink } from "../bridge/pageLink";
import type { DesktopHost, PageContents } from "../platform/desktopHost";
import {
  allowPermission,
  CONTENT_SECURITY_POLICY,
  isAppUrl,
  isExternalLink,
  mimeType,
  resolveAppFile,
} from "./appOrigin";

const NOT_FOUND = { status: 404, headers: {}, body: "Not found" };

/**
 * Parts of the program have their content's hash in their names. Only what the browser may keep does it keep compiled,
 * too, which spares every start but the first the reading of two megabytes of script.
 */
const KEPT_PARTS = "/assets/";
const KEPT = { "cache-control": "max-age=31536000, immutable" };

/**
 * Serves the page's own files, and nothing beside them. The answer holds the program's from then on: the page loads parts
 * of it late, and the next build takes them away under an open window.
 */
export function serveWebRoot(host: DesktopHost, root: string): () => Promise<void> {
  const held = new Map<string, Buffer>();
  host.servePage(async (url) => {
    const file = resolveAppFile(root, url);
    const body = file && (held.get(file) ?? readAtOnce(file));
    if (!body) return NOT_FOUND;
    const headers = {
      "content-type": mimeType(file),
      "content-security-policy": CONTENT_SECURITY_POLICY,
      "x-content-type-options": "nosniff",
      ...(new URL(url).pathname.startsWith(KEPT_PARTS) && KEPT),
    };
    return { status: 200, headers, body };
  });
  return async () => {
    const parts = await readdir(join(root, "assets")).catch(() => []);
    for (const name of ["index.html", ...parts.map((part) => join("assets", part))]) {
      const file = resolve(root, name);
      const body = await readFile(file).catch(() => null);
      if (body) held.set(file, body);
    }
  };
}

/** The first page waits for each of its files, and one that is read on another thread comes a millisecond later. */
function readAtOnce(file: string): Buffer | null {
  try {
    return readFileSync(file);
  } catch {
    return null;
  }
}

/**
 * Gives the page the few permissions that it needs, and has the person place its downloads. The host itself keeps the
 * page from every address but its own. `page` is the one in the application's window. Its first download goes
 * `besideDrawing`, each other where the one before it went.
 */
export function lockDownSession(
  host: DesktopHost,
  page: Pick<PageLink, "contents" | "send">,
  besideDrawing: () => Promise<string>,
): void {
  host.allowPermissions(({ contents, ...question }) =>
    allowPermission({ ...question, ownWindow: contents !== null && contents === page.contents }),
  );
  let folder: string | null = null;
  host.placeDownloads(async (name) => {
    const path = await host.dialogs.saveFile({
      title: "Save",
      path: join(folder ?? (await besideDrawing()), name),
      filters: [],
    });
    if (path) folder = dirname(path);
    // The page has told already that it saved the file.
    else page.send("desktop:not-saved", name);
    return path;
  });
}

/** Keeps a page at home. Links that lead out open in the system's own program for them. */
export function guardContents(host: DesktopHost, contents: PageContents): void {
  contents.guardNavigation(({ kind, url }) => {
    if (kind === "navigation" && isAppUrl(url)) return true;
    if (isExternalLink(url)) {
      host.openExternal(url).catch((error: Error) => console.error(`${url} could not be opened: ${error.message}`));
    }
    return false;
  });
}
