import { randomUUID } from "node:crypto";
import { type FileHandle, link, lstat, open, readFile, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { behindLinks, isRunning, MACHINE, NAME_LENGTH, unfinishedPath } from "./unfinishedFiles";

/** Whoever works adds to the mark this often. */
const SIGN_MS = 2000;
/** A mark that doesn't change for longer was left by a computer that is gone. */
const ABANDONED_MS = 10_000;
const LONGEST_WAIT_MS = 60_000;
const LOOK_EVERY_MS = 20;
/** Whoever takes over a mark waits for others who do the same: at least so long, and so many times as long as it took. */
const SETTLING = { leastMs: 50, times: 10 } as const;

/**
 * Lets one program at a time look at a file and then change it, also when others on a share save the same drawing at the
 * same moment: a hidden file beside it, the mark, tells them to wait. Where none can be made, the work is done without.
 */
export async function asOnlyWriter<Result>(target: string, work: () => Promise<Result>): Promise<Result> {
  const file = await behindLinks(target).catch(() => target);
  const path = join(dirname(file), `.${basename(file).slice(0, NAME_LENGTH)}.writing`);
  const name = unfinishedPath(file);
  const owner = `${MACHINE}-${process.pid}-${randomUUID()}`;
  await writeFile(name, owner, { flag: "wx" }).catch(() => {}); // makeMark does without
  const mark = await setMark(path, name, owner);
  await rm(name, { force: true }).catch(() => {}); // the next save clears it
  if (!mark) return work();
  const signs = setInterval(() => void mark.write(".").catch(() => {}), SIGN_MS).unref();
  try {
    return await work();
  } finally {
    clearInterval(signs);
    await mark.close().catch(() => {});
    const found = await readMark(path);
    // Somebody took it over if this program stood still for too long. What can't be removed counts as abandoned soon.
    if (found === "" || found.startsWith(owner)) await rm(path, { force: true }).catch(() => {});
  }
}

/**
 * The file with the owner's name becomes the mark in one step: whoever is killed right then leaves none that is empty,
 * for which the next writer would have to wait.
 */
async function makeMark(path: string, name: string, owner: string): Promise<FileHandle> {
  try {
    await link(name, path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") throw error;
    const mark = await open(path, "wx"); // some disks have no links
    await mark.write(owner).catch(() => {}); // a full disk takes no text
    return mark;
  }
  try {
    return await open(path, "a");
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}

/** Waits while somebody else's mark is there. Null when none can be made. */
async function setMark(path: string, name: string, owner: string): Promise<FileHandle | null> {
  const start = performance.now();
  for (let seen = "", since = start; performance.now() - start < LONGEST_WAIT_MS; await wait(LOOK_EVERY_MS)) {
    try {
      return await makeMark(path, name, owner);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") return null;
    }
    const found = await readMark(path);
    if (found !== seen) [seen, since] = [found, performance.now()];
    const [machine, pid] = found.split("-");
    const hasEnded = machine === MACHINE && !isRunning(Number(pid));
    if (!hasEnded && performance.now() - since <= ABANDONED_MS) continue;
    const mark = await takeOver(path, name, owner).catch(() => null);
    if (mark) return mark;
  }
  return null;
}

/**
 * Puts a mark in the place of one whose owner is gone. Removed first, it could be somebody's new one by then. Where several
 * do this at the same moment the last one has it, and the others wait on.
 */
async function takeOver(path: string, name: string, owner: string): Promise<FileHandle | null> {
  const start = performance.now();
  await writeFile(name, owner);
  await rename(name, path);
  const mark = await open(path, "a");
  await wait(SETTLING.leastMs + SETTLING.times * (performance.now() - start));
  if ((await readMark(path)) === owner) return mark;
  await mark.close();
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
