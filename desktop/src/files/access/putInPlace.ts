import { chmod, chown, type FileHandle, open, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { placeNoOverwrite } from "./placeNoOverwrite";
import { behindLinks, unfinishedPath } from "./unfinishedFiles";

const PART_BYTES = 4 * 2 ** 20;

/**
 * Gives finished bytes the place of a file, which keeps its owner, group and rights: colleagues who share it are not
 * locked out. Where the system lets nobody else make such a file, the one that is there is written over.
 */
export async function putInPlace(
  temporary: string,
  file: string,
  move: (from: string, to: string) => Promise<void> = rename,
): Promise<void> {
  if (!(await takeOverRights(temporary, file))) return writeOver(temporary, file);
  await move(temporary, file);
  await flushFolder(dirname(file));
}

/** Whether a file can only be written over: then whoever holds it open loses what it had. */
export async function isWrittenOver(target: string): Promise<boolean> {
  const file = await behindLinks(target);
  const trial = unfinishedPath(file);
  await writeFile(trial, "", { flag: "wx" });
  try {
    return !(await takeOverRights(trial, file));
  } finally {
    await rm(trial, { force: true });
  }
}

/** Without this a loss of power may bring the former file back, when nothing else has the new one's content any more. */
async function flushFolder(folder: string): Promise<void> {
  const handle = await open(folder).catch(() => null); // Windows flushes by itself, and opens no folders
  await handle?.sync().catch(() => {}); // some shares can't; the file has its place all the same
  await handle?.close().catch(() => {});
}

async function takeOverRights(temporary: string, file: string): Promise<boolean> {
  const [made, former] = await Promise.all([temporary, file].map((path) => stat(path).catch(() => null)));
  if (!made || !former) return true;
  try {
    if (made.uid !== former.uid || made.gid !== former.gid) await chown(temporary, former.uid, former.gid);
    // After the owner, whose change takes some rights away.
    if ((await stat(temporary)).mode !== former.mode) await chmod(temporary, former.mode & 0o7777);
    return true;
  } catch {
    return false;
  }
}

/** Until the file is whole again, the new bytes stand beside it under a name that people find. */
async function writeOver(temporary: string, file: string): Promise<void> {
  const into = await open(file, "r+");
  try {
    const extension = extname(file);
    const name = `${basename(file, extension)} (unfinished save)${extension}`;
    const copy = join(dirname(file), await placeNoOverwrite(temporary, dirname(file), name));
    const from = await open(copy, "r");
    try {
      await fill(into, from, basename(copy));
    } finally {
      await from.close();
    }
    await rm(copy, { force: true }).catch(() => {}); // one copy too many harms nobody
  } finally {
    await into.close();
  }
}

async function fill(into: FileHandle, from: FileHandle, copy: string): Promise<void> {
  const [{ size: former }, { size }] = await Promise.all([into.stat(), from.stat()]);
  try {
    // What needs more room comes first: when the disk is full, the file is still as it was.
    await copyPart(from, into, former, size);
    await into.sync();
  } catch (error) {
    await into.truncate(former);
    throw error;
  }
  try {
    await copyPart(from, into, 0, Math.min(former, size));
    await into.truncate(size);
    await into.sync();
  } catch (error) {
    throw new Error(`${(error as Error).message}. It is whole in "${copy}" beside it.`);
  }
}

export async function copyPart(from: FileHandle, into: FileHandle, start: number, end: number): Promise<void> {
  const part = new Uint8Array(Math.max(0, Math.min(PART_BYTES, end - start)));
  for (let done = start; done < end; ) {
    const { bytesRead } = await from.read(part, 0, Math.min(part.length, end - done), done);
    if (bytesRead === 0) throw new Error("The new version could not be read");
    for (let written = 0; written < bytesRead; ) {
      const { bytesWritten } = await into.write(part, written, bytesRead - written, done + written);
      if (bytesWritten === 0) throw new Error("The disk takes no more");
      written += bytesWritten;
    }
    done += bytesRead;
  }
}
