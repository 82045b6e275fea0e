import { lstat, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { isPlainObject } from "@quorvel/core/plainObject";
import { NAME_LENGTH } from "../access/unfinishedFiles";

/** A file that is being written is younger than this, unless its write never finished. */
export const STALE_PART_MS = 120_000;
const MAX_MARKER_BYTES = 1024;
const MARKER = /^\.quorvel-batch-([0-9a-f]{8})\.pending$/;
const TAG = "batch-part";

/** The names of a file that is being written, and of the marker that proves it ours. A long name leaves no room behind it. */
export function partNames(name: string, digits: string): { part: string; marker: string } {
  return { part: `${name.slice(0, NAME_LENGTH)}.${digits}.part`, marker: `.quorvel-batch-${digits}.pending` };
}

export function markerText(part: string): string {
  return JSON.stringify({ quorvel: TAG, part });
}

/** Removes what crashed writes left in a folder, and nothing that no marker names. Gives the number of files. */
export async function sweepStaleParts(folder: string): Promise<number> {
  const names = await readdir(folder).catch(() => []);
  let swept = 0;
  for (const name of names) {
    const digits = MARKER.exec(name)?.[1];
    if (digits && (await sweepMarker(folder, name, digits, Date.now()).catch(() => false))) swept++;
  }
  return swept;
}

/** Whether a left file was removed with its marker. */
async function sweepMarker(folder: string, name: string, digits: string, now: number): Promise<boolean> {
  const marker = join(folder, name);
  const { size, ...found } = await look(marker, now);
  if (!found.isStaleFile || size > MAX_MARKER_BYTES) return false;
  const part = readMarker(await readFile(marker, "utf8"), digits);
  if (!part) return false;
  const left = await look(join(folder, part), now);
  if (left.isThere && !left.isStaleFile) return false;
  if (left.isThere) await rm(join(folder, part));
  await rm(marker);
  return left.isThere;
}

/** The name of the file that a marker stands for; null when a person wrote it, or it names another file. */
function readMarker(text: string, digits: string): string | null {
  const value: unknown = JSON.parse(text);
  if (!isPlainObject(value) || value.quorvel !== TAG || typeof value.part !== "string") return null;
  const { part } = value;
  const end = `.${digits}.part`;
  return part.endsWith(end) && part.length > end.length && !/[\\/\0]/.test(part) ? part : null;
}

async function look(path: string, now: number): Promise<{ isThere: boolean; isStaleFile: boolean; size: number }> {
  try {
    const found = await lstat(path);
    return { isThere: true, isStaleFile: found.isFile() && now - found.mtimeMs >= STALE_PART_MS, size: found.size };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return { isThere: false, isStaleFile: false, size: 0 };
    throw error;
  }
}
