import { rm } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import type { NamedBytes } from "@quorvel/core/bridge/files";
import { clearAbandoned, SaveError, writeFlushed } from "../access/atomicWrite";
import { placeNoOverwrite } from "../access/placeNoOverwrite";
import { unfinishedPath } from "../access/unfinishedFiles";
import { plainFileName } from "./plainFileName";

export const MAX_FOLDER_FILES = 520;
export const MAX_FOLDER_BYTES = 2 ** 31;

/**
 * Writes files into a folder, over none that is there. All are checked before the first. The names they got are added to
 * `written` one by one: when the disk fails, those stay.
 */
export async function writeFolderFiles(
  folder: string,
  files: readonly Partial<NamedBytes>[],
  written: string[],
): Promise<void> {
  if (!isAbsolute(folder)) throw new Error("The folder is not a full path.");
  if (files.length === 0 || files.length > MAX_FOLDER_FILES) throw new Error("There are too many files to write.");
  const checked = files.map(({ name, bytes }): NamedBytes => {
    const plain = plainFileName(name);
    if (plain === null) throw new Error("A file name is not allowed.");
    if (!(bytes instanceof Uint8Array)) throw new Error("A file has no content.");
    return { name: plain, bytes };
  });
  const total = checked.reduce((sum, { bytes }) => sum + bytes.length, 0);
  if (total > MAX_FOLDER_BYTES) throw new Error("The files are too large to write at once.");
  for (const file of checked) written.push(await writeBeside(folder, file));
}

async function writeBeside(folder: string, { name, bytes }: NamedBytes): Promise<string> {
  const target = join(folder, name);
  await clearAbandoned(target);
  const temporary = unfinishedPath(target); // in this folder, also when the name is that of a link to another disk
  try {
    await writeFlushed(temporary, bytes);
    return await placeNoOverwrite(temporary, folder, name);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw new SaveError(target, error);
  }
}
