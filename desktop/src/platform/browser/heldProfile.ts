import { existsSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

/** The browser locks it for as long as it runs. */
const LOCK = join("Default", "Local Storage", "leveldb", "LOCK");
const LONGEST_HOLD_MS = 20_000;
const LOOK_EVERY_MS = 50;

/**
 * A browser that was killed holds its files until the system has taken it apart, which takes seconds on a busy computer. The
 * next one would find nothing of what the page had kept, and forget all that it keeps. Only Linux tells of it.
 */
export async function profileLetGo(profile: string): Promise<void> {
  const file = join(profile, LOCK);
  const end = performance.now() + LONGEST_HOLD_MS;
  while (isLocked(file) && performance.now() < end) await wait(LOOK_EVERY_MS);
}

function isLocked(file: string): boolean {
  if (!existsSync("/proc/locks") || !existsSync(file)) return false;
  return readFileSync("/proc/locks", "latin1").includes(`:${statSync(file).ino} `);
}
