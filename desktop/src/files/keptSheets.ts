import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { KeptSheet } from "@quorvel/core/bridge/shell";
import { isPlainObject } from "@quorvel/core/plainObject";
import { writeJson } from "../window/preferences/jsonFiles";
import { pathKey } from "./access/fileRegistry";
import { displayName } from "./access/paths";
import { parseFileState, stateOf, stateOnDisk } from "./fileState";
import type { RecentDrawingList } from "./recentDrawings";

/** Larger files take too long to be compared before the window is there. */
const MAX_FILE_BYTES = 32 * 1024 ** 2;
/** The picture of a sheet on a large screen takes a fraction of it. */
const MAX_LOOK_CHARACTERS = 4_000_000;
const MOST_KEPT = 8;

/**
 * Keeps how the page showed the first sheets of recent drawings, so that the next start shows one before it can be drawn.
 * A look counts only while the drawing's file is the same to its last byte. It goes when the drawing is saved, as it may show
 * what was redacted, and when it leaves the list of recent ones.
 */
export class KeptSheets {
  readonly #folder: string;
  readonly #recent: RecentDrawingList;
  #found: { readonly path: string; readonly sheet: KeptSheet } | null = null;

  constructor(userData: string, recent: RecentDrawingList) {
    this.#folder = join(userData, "first-sheets");
    this.#recent = recent;
    recent.events.on("changed", () => void this.#forgetOthers().catch(() => {})); // tried again with the next change
  }

  /** Looks up a drawing that is about to be opened. False when nothing can be shown of it. */
  async find(path: string): Promise<boolean> {
    this.#found = null;
    try {
      const kept: unknown = JSON.parse(await readFile(this.#fileFor(path), "utf8"));
      if ((await stat(path)).size > MAX_FILE_BYTES) return false;
      const { digest } = stateOf(await readFile(path));
      if (!isPlainObject(kept) || typeof kept.look !== "string" || kept.digest !== digest) return false;
      this.#found = { path, sheet: { name: displayName(path), digest, look: kept.look } };
      return true;
    } catch {
      return false; // nothing is kept of it, or it can't be read, which opening it tells
    }
  }

  /** What was found of the drawing at this path. It is given once: by the next time the file may have changed. */
  take(path: string | undefined): KeptSheet | undefined {
    const found = this.#found;
    this.#found = null;
    return found?.path === path ? found?.sheet : undefined;
  }

  /** Never fails: the drawing was saved all the same, and a look that stays is not shown for it. */
  async forget(path: string): Promise<void> {
    await rm(this.#fileFor(path), { force: true }).catch(() => {});
  }

  /** `seen` is the file that the page shows: another one may lie there by now. */
  async keep(path: string, seen: unknown, look: unknown): Promise<void> {
    const state = parseFileState(seen);
    if (!state || state.size > MAX_FILE_BYTES || typeof look !== "string" || look.length > MAX_LOOK_CHARACTERS) return;
    if ((await stateOnDisk(path)).digest !== state.digest) return;
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    await writeJson(this.#fileFor(path), { digest: state.digest, look });
    await this.#forgetOthers();
  }

  #fileFor(path: string): string {
    return join(this.#folder, nameFor(path));
  }

  async #forgetOthers(): Promise<void> {
    const kept = new Set(this.#recent.paths.slice(0, MOST_KEPT).map(nameFor));
    const names = await readdir(this.#folder).catch(() => []); // nothing was kept yet
    const others = names.filter((name) => name.endsWith(".json") && !kept.has(name));
    await Promise.all(others.map((name) => rm(join(this.#folder, name), { force: true })));
  }
}

function nameFor(path: string): string {
  return `${createHash("sha256").update(pathKey(path)).digest("hex").slice(0, 32)}.json`;
}
