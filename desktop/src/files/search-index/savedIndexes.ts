import { createHash, randomUUID } from "node:crypto";
import { lstat, mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join, posix, win32 } from "node:path";

export const MAX_INDEX_BYTES = 48_000_000;
export const MAX_INDEX_FILES = 40;
/** Paths must be shorter. */
const MAX_PICKED_PATH = 4096;
const INDEX_FILE = /^[0-9a-f]{64}\.json$/;

/**
 * The folder that the person chose, told by one of its files: in a folder that was picked whole, a file's relative path
 * begins with the folder's own name.
 */
export function pickedRoot(path: string, relativePath: string, platform = process.platform): string {
  const { sep, dirname } = platform === "win32" ? win32 : posix;
  const parts = relativePath.split("/").filter((part) => part !== "");
  const inside = sep + parts.slice(1).join(sep);
  const isWhole = parts.length > 1 && path.endsWith(sep + parts.join(sep));
  return (isWhole && path.slice(0, -inside.length)) || dirname(path);
}

/** The name of a folder's index; null without a picked file. */
export function indexKey(path: unknown, relativePath: unknown, platform = process.platform): string | null {
  if (typeof path !== "string" || path === "" || path.length >= MAX_PICKED_PATH) return null;
  if (typeof relativePath !== "string" || relativePath.length >= MAX_PICKED_PATH) return null;
  const root = pickedRoot(path, relativePath, platform);
  const folder = platform === "win32" ? root.toLowerCase() : root;
  return createHash("sha256").update(`quorvel-bates-index-v1\0${folder}`).digest("hex");
}

/** Search indexes of the page, one for each folder that was searched. The page checks what it gets back. */
export class SavedIndexes {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  async load(key: string | null): Promise<string | null> {
    if (!key) return null;
    const file = this.#fileOf(key);
    try {
      const found = await lstat(file);
      return found.isFile() && found.size <= MAX_INDEX_BYTES ? await readFile(file, "utf8") : null;
    } catch {
      return null;
    }
  }

  /** Whether the index was kept. */
  async save(key: string | null, text: unknown): Promise<boolean> {
    if (!key || typeof text !== "string" || text === "" || Buffer.byteLength(text) > MAX_INDEX_BYTES) return false;
    const temporary = join(this.#folder, `${randomUUID()}.tmp`);
    try {
      await mkdir(this.#folder, { recursive: true });
      await writeFile(temporary, text, { mode: 0o600 });
      await rename(temporary, this.#fileOf(key));
      await this.#prune();
      return true;
    } catch {
      await rm(temporary, { force: true }).catch(() => {});
      return false;
    }
  }

  #fileOf(key: string): string {
    return join(this.#folder, `${key}.json`);
  }

  /** Removes those that nobody has written for longest. */
  async #prune(): Promise<void> {
    const names = (await readdir(this.#folder)).filter((name) => INDEX_FILE.test(name));
    if (names.length <= MAX_INDEX_FILES) return;
    const files = await Promise.all(
      names.map(async (name) => {
        const path = join(this.#folder, name);
        return { path, time: (await lstat(path)).mtimeMs };
      }),
    );
    files.sort((a, b) => b.time - a.time);
    await Promise.all(files.slice(MAX_INDEX_FILES).map(({ path }) => rm(path, { force: true })));
  }
}
