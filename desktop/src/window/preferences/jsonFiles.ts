import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { rename, rm, writeFile } from "node:fs/promises";

/** Another program, such as a virus scanner, may hold a file for a moment. */
const MOST_TRIES = 10;
const BETWEEN_TRIES_MS = 50;

/** Files that are there but couldn't be read. Who took one for empty and writes it must not lose what stands in it. */
const unread = new Set<string>();

/** The parsed JSON, or null when the file is missing, holds something else or can't be read. */
export function readJsonSync(file: string): unknown {
  try {
    const value: unknown = JSON.parse(readOnceFree(file));
    unread.delete(file);
    return value;
  } catch (error) {
    if (!isMissing(error)) unread.add(file);
    return null;
  }
}

function readOnceFree(file: string): string {
  for (let tries = 1; ; tries++) {
    try {
      return readFileSync(file, "utf8");
    } catch (error) {
      if (isMissing(error) || tries === MOST_TRIES) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, BETWEEN_TRIES_MS);
    }
  }
}

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === "ENOENT";

/** To be called right before another file takes its place. */
function setAsideUnread(file: string): void {
  if (!unread.has(file)) return;
  try {
    renameSync(file, `${file}.bad`);
  } catch (error) {
    if (!isMissing(error)) throw error; // somebody has deleted it since
  }
  unread.delete(file);
}

let lastWrite = 0;

/** Each write has a file of its own, so that two at once don't mix their texts. */
const temporaryFor = (file: string) => `${file}.${process.pid}-${++lastWrite}.tmp`;

const textOf = (value: unknown) => JSON.stringify(value, null, 2);

/** The newest value of each file that is being written. */
const wanted = new Map<string, { value: unknown; writing: Promise<void> }>();

/** Writes of one file come one after the other; of those that wait only the newest is written. */
export function writeJson(file: string, value: unknown): Promise<void> {
  const running = wanted.get(file);
  if (running) {
    running.value = value;
    return running.writing;
  }
  const write = { value, writing: Promise.resolve() };
  wanted.set(file, write);
  write.writing = writeUntilNewest(file, write).finally(() => wanted.delete(file));
  return write.writing;
}

async function writeUntilNewest(file: string, write: { value: unknown }): Promise<void> {
  for (let written: unknown = wanted; written !== write.value; ) {
    written = write.value;
    const temporary = temporaryFor(file);
    try {
      await writeFile(temporary, textOf(written));
      setAsideUnread(file);
      await rename(temporary, file);
    } catch (error) {
      await rm(temporary, { force: true });
      throw error;
    }
  }
}

/** For what must be there even when the process ends right after, or the power fails. */
export function writeJsonSync(file: string, value: unknown): void {
  const temporary = temporaryFor(file);
  try {
    writeFileSync(temporary, textOf(value), { flush: true });
    setAsideUnread(file);
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
