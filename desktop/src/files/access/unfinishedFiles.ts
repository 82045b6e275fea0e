import { createHash, randomUUID } from "node:crypto";
import { readlink, realpath } from "node:fs/promises";
import { hostname } from "node:os";
import { basename, dirname, join, resolve } from "node:path";

/** What of a long name the temporary file takes: a file's name has room for 255 bytes, and a letter may need 3. */
export const NAME_LENGTH = 70;

/** Tells the unfinished files of this machine from others in a shared folder. */
export const MACHINE = createHash("sha256").update(hostname()).digest("hex").slice(0, 8);

/** How the names of files end that are being written. */
export const UNFINISHED = ".saving";

export const unfinishedStart = (file: string) => `.${basename(file).slice(0, NAME_LENGTH)}.${MACHINE}-`;

/** A new name beside the file, hidden, that tells who writes there. */
export function unfinishedPath(file: string): string {
  const name = `${unfinishedStart(file)}${process.pid}-${randomUUID().slice(0, 8)}${UNFINISHED}`;
  return join(dirname(file), name);
}

export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

/** Where a link leads, even when no file is there yet: a file in the link's own place would part it from the others. */
export async function behindLinks(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT";
    const link = isMissing ? await readlink(path).catch(() => null) : null;
    return link === null ? path : behindLinks(resolve(await realpath(dirname(path)), link));
  }
}
