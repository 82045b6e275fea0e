import type { Dirent } from "node:fs";
import { opendir, realpath, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join } from "node:path";

const SIBLINGS_MAX = 2000;
const MAX_NAME = 255;

function isSiblingName(name: unknown): name is string {
  if (typeof name !== "string" || name.length > MAX_NAME) return false;
  return /\.pdf$/i.test(name) && !/[\\/\p{Cc}]/u.test(name) && name === name.trim();
}

/** The names of the other drawings in the folder of this one, in the order in which people read them. */
export async function listSiblings(drawing: string): Promise<string[]> {
  if (!isAbsolute(drawing)) return [];
  const folder = dirname(drawing);
  const own = basename(drawing).toLowerCase();
  const names: string[] = [];
  try {
    for await (const entry of await opendir(folder)) {
      if (!isSiblingName(entry.name) || entry.name.toLowerCase() === own) continue;
      if (await isPlainEntry(folder, entry)) names.push(entry.name);
      if (names.length === SIBLINGS_MAX) break;
    }
  } catch {
    return [];
  }
  const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  return names.sort(collator.compare);
}

/** The path of a drawing beside this one; null for any other file. */
export async function siblingPath(drawing: string, name: unknown): Promise<string | null> {
  if (!isAbsolute(drawing) || !isSiblingName(name)) return null;
  const folder = dirname(drawing);
  return (await isPlainInside(folder, name)) ? join(folder, name) : null;
}

async function isPlainEntry(folder: string, entry: Dirent): Promise<boolean> {
  return entry.isFile() || (entry.isSymbolicLink() && (await isPlainInside(folder, entry.name)));
}

/** Whether a name stands for a file of this very folder, even if it is a link. */
async function isPlainInside(folder: string, name: string): Promise<boolean> {
  try {
    const [realFolder, realFile] = await Promise.all([realpath(folder), realpath(join(folder, name))]);
    return dirname(realFile) === realFolder && (await stat(realFile)).isFile();
  } catch {
    return false;
  }
}
