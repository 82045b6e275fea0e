import { join } from "node:path";
import type { FileToken, KeptSet } from "@quorvel/core/bridge/files";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { Shell } from "../startup/shell";
import { readJsonSync, writeJsonSync } from "../window/preferences/jsonFiles";
import { displayName, isPdfPath } from "./access/paths";
import type { DrawingFiles } from "./openAndSave";

const LIMITS = { characters: 20_000_000, files: 200 };

/** The drawing set that the page has open, with the places of its drawings where it has the page's names for them. */
interface SetNote {
  readonly text: string;
  readonly paths: readonly (string | null)[];
}

/** Notes the drawing set that is open until the person closes the window, as the open drawings are noted. */
export function keepOpenSet({ host, page, window, drawings, updates }: Shell): void {
  const file = join(host.userData, "open-set.json");
  let note = readNote(readJsonSync(file));
  const keep = (now: SetNote | null) => {
    if (now === note) return; // mostly there is none
    note = now;
    try {
      writeJsonSync(file, now);
    } catch (error) {
      console.error("The open set could not be noted:", error); // its drawings come back all the same
    }
  };
  page.on("desktop:keep-set", (text, files) => {
    if (window.isClosing) return;
    const paths = Array.isArray(files) ? files.map((token) => drawings.registry.resolve(token)) : [];
    keep(readNote({ text, paths }));
  });
  page.answer("desktop:kept-set", () => note && forPage(note, drawings));
  page.on("desktop:open-known", (token) => {
    const path = drawings.registry.resolve(token);
    if (path) void drawings.openForPage(path);
  });
  window.events.on("closing", () => {
    if (!updates.isRestarting) keep(null);
  });
}

async function forPage({ text, paths }: SetNote, drawings: DrawingFiles): Promise<KeptSet> {
  const known = async (path: string | null) => {
    const token: FileToken | null = path && drawings.registry.register(path);
    return path && token && (await drawings.hasFile(token)) ? { token, name: displayName(path) } : null;
  };
  return { text, files: await Promise.all(paths.map(known)) };
}

function readNote(stored: unknown): SetNote | null {
  if (!isPlainObject(stored)) return null;
  const { text, paths } = stored;
  if (typeof text !== "string" || text.length > LIMITS.characters || !Array.isArray(paths)) return null;
  return {
    text,
    paths: paths.slice(0, LIMITS.files).map((path) => (typeof path === "string" && isPdfPath(path) ? path : null)),
  };
}
