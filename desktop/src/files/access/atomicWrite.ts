import { open, readdir, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { diskReason } from "./diskReason";
import { asOnlyWriter } from "./onlyWriter";
import { displayName } from "./paths";
import { putInPlace } from "./putInPlace";
import { behindLinks, isRunning, UNFINISHED, unfinishedPath, unfinishedStart } from "./unfinishedFiles";

export interface RetryOptions {
  readonly attempts?: number;
  readonly waitMs?: number;
}

/** Asked once the new bytes are on the disk, right before they take the old file's place. */
export type MayReplace = () => Promise<boolean>;

/** Where the new bytes of a file gather until they are whole. */
export interface SavingPlace {
  /** The file itself, behind all links. */
  readonly file: string;
  /** Beside it, and hidden. */
  readonly temporary: string;
  /** The rights of the file that is there already; none for a new one. */
  readonly mode?: number;
}

export async function savingPlace(target: string): Promise<SavingPlace> {
  const file = await behindLinks(target);
  await clearAbandoned(file);
  const temporary = unfinishedPath(file);
  const mode = await stat(file).then(
    (former) => former.mode & 0o777,
    () => undefined,
  );
  return { file, temporary, mode };
}

/**
 * Replaces a file in one step: until all the new bytes are on the disk, the old file stays as it is. Tells whether it
 * was replaced, and fails with a sentence for the person who saves.
 */
export async function atomicWrite(
  target: string,
  bytes: Uint8Array,
  mayReplace: MayReplace = async () => true,
): Promise<boolean> {
  const { file, temporary, mode } = await savingPlace(target);
  try {
    await writeFlushed(temporary, bytes, mode);
    return await asOnlyWriter(file, async () => {
      const isAllowed = await mayReplace();
      if (isAllowed) await putInPlace(temporary, file);
      else await rm(temporary, { force: true });
      return isAllowed;
    });
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw new SaveError(target, error);
  }
}

/** Has whoever reads the file let go of it first, and waits a little for other programs to do so too. */
export async function atomicWriteReleasing(
  target: string,
  bytes: Uint8Array,
  release: (target: string) => unknown,
  { mayReplace, ...options }: RetryOptions & { mayReplace?: MayReplace } = {},
): Promise<boolean> {
  await release(target);
  return retryWhileBusy(() => atomicWrite(target, bytes, mayReplace), options);
}

/** Tries again what failed because another program holds the file. */
export async function retryWhileBusy<Result>(
  write: () => Promise<Result>,
  { attempts = 3, waitMs = 150 }: RetryOptions = {},
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await write();
    } catch (error) {
      const isBusy = error instanceof SaveError && error.isBusy;
      if (!isBusy || attempt >= attempts) throw error;
      await wait(waitMs);
    }
  }
}

/** A save that was killed leaves its unfinished file behind. Those of other machines on a share may be under way. */
export async function clearAbandoned(target: string): Promise<void> {
  const file = await behindLinks(target).catch(() => target);
  const [folder, start] = [dirname(file), unfinishedStart(file)];
  const names = await readdir(folder).catch(() => []);
  const isAbandoned = (name: string) => {
    const owner = name.startsWith(start) && /^(\d+)-[0-9a-f]{8}\.saving$/.exec(name.slice(start.length));
    return owner && !isRunning(Number(owner[1]));
  };
  await Promise.all(names.filter(isAbandoned).map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
}

/** Writes a new file, and waits until the disk has it. */
export async function writeFlushed(path: string, bytes: Uint8Array, mode?: number): Promise<void> {
  const file = await open(path, "wx", mode);
  try {
    await file.writeFile(bytes);
    await file.sync();
  } finally {
    await file.close();
  }
}

/** Other programs hold the file: EBUSY, ETXTBSY for a program that runs or what somebody has locked on a share, EPERM. */
const BUSY: readonly (string | undefined)[] = ["EBUSY", "ETXTBSY", "EPERM"];

/** Tells the person in a sentence why a file was not saved. */
export class SaveError extends Error {
  /** Another program may let go of the file in a moment. */
  readonly isBusy: boolean;

  constructor(target: string, cause: unknown) {
    super(cause instanceof SaveError ? cause.message : sentenceFor(target, cause), { cause });
    this.isBusy = cause instanceof SaveError ? cause.isBusy : BUSY.includes((cause as NodeJS.ErrnoException)?.code);
  }
}

function sentenceFor(target: string, error: unknown): string {
  const failed = `${displayName(target)} could not be saved`;
  const { code, syscall, path } = (error ?? {}) as NodeJS.ErrnoException;
  if (BUSY.includes(code)) return `${failed}. It may be open in another program, or read-only.`;
  if (code === "EACCES" && syscall === "open" && path && !path.endsWith(UNFINISHED))
    return `${failed}: it is read-only.`;
  switch (code) {
    case "EACCES":
      return `${failed}: you do not have permission to write to that folder.`;
    case "EROFS":
      return `${failed}: its disk is read-only.`;
    case "ENOSPC":
      return `${failed}: the disk is full.`;
    case "ENAMETOOLONG":
      return `${failed}: its name is too long.`;
    case "ENOENT":
      return `${failed}: its folder no longer exists.`;
    default:
      return `${failed}: ${diskReason(error)}`;
  }
}
