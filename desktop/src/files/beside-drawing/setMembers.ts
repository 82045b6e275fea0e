import { readdir, readFile, realpath, stat } from "node:fs/promises";
import { dirname, isAbsolute, join, sep } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { bufferBytes } from "../access/readPdf";

const MAX_SET_PATH = 4096;
const MAX_RELATIVE_PATH = 260;
const MAX_SET_MEMBER_BYTES = 2 ** 31 - 1;
/** A set file may lie in the folder of all projects, and that on a share that is slow or hangs. */
const SEARCH_LIMITS = { entries: 20_000, folders: 1000 };
const SEARCH_PATIENCE_MS = 5000;

/** Where a set file's relative path leads; null for one that could lead out of the set's folder. */
export function setMemberPath(setFile: unknown, relativePath: unknown): string | null {
  if (typeof setFile !== "string" || setFile.length > MAX_SET_PATH || !isAbsolute(setFile)) return null;
  if (typeof relativePath !== "string" || relativePath.length > MAX_RELATIVE_PATH) return null;
  const startsElsewhere = /^(?:[\\/]|[a-z][a-z\d+.-]*:)/i.test(relativePath);
  if (!/\.qpset$/i.test(setFile) || startsElsewhere || /\p{Cc}/u.test(relativePath)) return null;
  const parts = relativePath.split(/[\\/]/);
  const isPlain = parts.every((part) => part !== "" && part !== "." && part !== ".." && part === part.trim());
  if (!isPlain || !/\.pdf$/i.test(relativePath)) return null;
  const path = join(dirname(setFile), ...parts);
  return isUnder(path, dirname(setFile)) ? path : null;
}

/** The file of a drawing that a set file names; null for one that isn't there, or that the page may not have. */
export async function findSetMember(setFile: unknown, relativePath: unknown): Promise<string | null> {
  const path = setMemberPath(setFile, relativePath);
  if (path === null) return null;
  try {
    const set = setFile as string;
    if (!(await stat(set)).isFile()) return null;
    const [folder, member] = await Promise.all([realpath(dirname(set)), realpath(path)]);
    const found = await stat(member);
    return isUnder(member, folder) && found.isFile() && found.size <= MAX_SET_MEMBER_BYTES ? path : null;
  } catch {
    return null;
  }
}

/** The drawing that a set file names; empty for a probe that passes, null for a drawing that may not be read. */
export async function readSetMember(
  setFile: unknown,
  relativePath: unknown,
  isProbe: boolean,
): Promise<Uint8Array | null> {
  const path = await findSetMember(setFile, relativePath);
  if (path === null) return null;
  return isProbe ? new Uint8Array() : readFile(path).then(bufferBytes, () => null);
}

/**
 * The files of these names in a set file's folder and below it, the nearest first, with their paths from there: those that are
 * found within the limits.
 */
export async function findSetMembers(
  setFile: unknown,
  names: unknown,
  patience = SEARCH_PATIENCE_MS,
): Promise<{ path: string; size: number }[]> {
  if (!Array.isArray(names) || setMemberPath(setFile, "any.pdf") === null) return [];
  const wanted = new Set(names.map((name) => String(name).toLowerCase()));
  const root = dirname(setFile as string);
  const found: { path: string; size: number }[] = [];
  const folders = [""];
  let entries = 0;
  let isOver = false;
  const search = async () => {
    for (const folder of folders) {
      if (isOver) return;
      const inFolder = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
      for (const entry of inFolder) {
        if (++entries > SEARCH_LIMITS.entries) return;
        const path = folder + entry.name;
        if (entry.isDirectory() && folders.length < SEARCH_LIMITS.folders) folders.push(`${path}/`);
        if (!entry.isFile() || !wanted.has(entry.name.toLowerCase()) || !setMemberPath(setFile, path)) continue;
        const file = await stat(join(root, path)).catch(() => null); // it has just gone
        if (file) found.push({ path, size: file.size });
      }
    }
  };
  await Promise.race([search(), wait(patience, undefined, { ref: false })]);
  isOver = true;
  return found;
}

function isUnder(path: string, folder: string): boolean {
  return path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}
