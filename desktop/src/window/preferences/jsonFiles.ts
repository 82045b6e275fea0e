import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { rename, rm, writeFile } from "node:fs/promises";

/** The parsed JSON, or null when the file is missing or holds something else. */
export function readJsonSync(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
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
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
