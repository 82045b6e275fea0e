import { createHash } from "node:crypto";
import { readlink, realpath } from "node:fs/promises";
import { hostname } from "node:os";
import { dirname, resolve } from "node:path";

/** What of a long name the temporary file takes: a file's name has room for 255 bytes, and a letter may need 3. */
export const NAME_LENGTH = 70;

/** Tells the unfinished files of this machine from others in a shared folder. */
export const MACHINE = createHash("sha256").update(hostname()).digest("hex").slice(0, 8);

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
