import { randomUUID } from "node:crypto";
import { open, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

/**
 * Replaces a file in one step: until all the new bytes are on the disk, the old file stays as it is. Fails with a
 * sentence for the person who saves.
 */
export async function atomicWrite(target: string, bytes: Uint8Array): Promise<void> {
  const temporary = join(dirname(target), `.${basename(target)}.${randomUUID().slice(0, 8)}.saving`);
  const mode = await stat(target).then(
    (former) => former.mode & 0o777,
    () => undefined,
  );
  try {
    await writeFlushed(temporary, bytes, mode);
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw new Error(saveErrorMessage(target, error));
  }
}

async function writeFlushed(path: string, bytes: Uint8Array, mode: number | undefined): Promise<void> {
  const file = await open(path, "w", mode);
  try {
    await file.writeFile(bytes);
    await file.sync();
  } finally {
    await file.close();
  }
}

export function saveErrorMessage(target: string, error: unknown): string {
  const failed = `${basename(target)} could not be saved`;
  switch ((error as NodeJS.ErrnoException | null)?.code) {
    case "EBUSY":
    case "EPERM":
      return `${failed}. It may be open in another program, or read-only.`;
    case "EACCES":
      return `${failed}: you do not have permission to write to that folder.`;
    case "ENOSPC":
      return `${failed}: the disk is full.`;
    case "ENOENT":
      return `${failed}: its folder no longer exists.`;
    default:
      return `${failed}: ${error instanceof Error ? error.message : String(error)}`;
  }
}
