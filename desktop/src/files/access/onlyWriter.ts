import { randomUUID } from "node:crypto";
import { type FileHandle, lstat, open, readFile, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { behindLinks, isRunning, MACHINE, NAME_LENGTH } from "./unfinishedFiles";

/** Whoever works adds to the mark this often. */
const SIGN_MS = 2000;
/** A mark that doesn't change for longer was left by a computer that is gone. */
const ABANDONED_MS = 10_000;
const LONGEST_WAIT_MS = 60_000;
const LOOK_EVERY_MS = 20;

/**
 * Lets one program at a time look at a file and then change it, also when others on a share save the same drawing at the
 * same moment: a hidden file beside it, the mark, tells them to wait. Where none can be made, the work is done without.
 */
export async function asOnlyWriter<Result>(target: string, work: () => Promise<Result>): Promise<Result> {
  const file = await behindLinks(target).catch(() => target);
  const path = join(dirname(file), `.${basename(file).slice(0, NAME_LENGTH)}.writing`);
  const mark = await setMark(path);
  if (!mark) return work();
  const signs = setInterval(() => void mark.write(".").catch(() => {}), SIGN_MS).unref();
  try {
    return await work();
  } finally {
    clearInterval(signs);
    await mark.close().catch(() => {});
    await rm(path, { force: true }).catch(() => {}); // it counts as abandoned soon
  }
}

/** Waits while somebody else's mark is there. Null when none can be made. */
async function setMark(path: string): Promise<FileHandle | null> {
  const start = Date.now();
  for (let seen = "", since = start; Date.now() - start < LONGEST_WAIT_MS; await wait(LOOK_EVERY_MS)) {
    try {
      const mark = await open(path, "wx");
      await mark.write(`${MACHINE}-${process.pid}-${randomUUID()}`).catch(() => {}); // a full disk takes no text
      return mark;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") return null;
    }
    const found = await readMark(path);
    if (found !== seen) [seen, since] = [found, Date.now()];
    const [machine, pid] = found.split("-");
    const hasEnded = machine === MACHINE && !isRunning(Number(pid));
    if (hasEnded || Date.now() - since > ABANDONED_MS) await rm(path, { force: true }).catch(() => {});
  }
  return null;
}

/** Empty for a mark that was just taken away, and for anything that isn't one. */
async function readMark(path: string): Promise<string> {
  try {
    return (await lstat(path)).isFile() ? await readFile(path, "utf8") : "";
  } catch {
    return "";
  }
}
