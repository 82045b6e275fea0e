import { link, lstat, rename, rm } from "node:fs/promises";
import { join } from "node:path";

const MAX_NUMBER = 9999;

/**
 * Gives a finished file its name, or the first numbered one that is free, and tells which. A hard link never takes the
 * place of another file. Where a disk has none, a look before the rename must do.
 */
export async function placeNoOverwrite(
  temporary: string,
  folder: string,
  name: string,
  makeLink: (from: string, to: string) => Promise<void> = link,
): Promise<string> {
  let hasLinks = true;
  for (let number = 1; number <= MAX_NUMBER; number++) {
    const candidate = numberedName(name, number);
    const path = join(folder, candidate);
    if (hasLinks) {
      const failure = await makeLink(temporary, path).then(
        () => null,
        (error: NodeJS.ErrnoException) => error,
      );
      if (!failure) {
        await rm(temporary, { force: true }).catch(() => {}); // the file has its name
        return candidate;
      }
      if (failure.code === "EEXIST") continue;
      hasLinks = false;
    }
    if (await isTaken(path)) continue;
    await rename(temporary, path);
    return candidate;
  }
  throw new Error("No free name in the folder");
}

/** Also by a link that leads nowhere. */
async function isTaken(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return false;
    throw error;
  }
}

/** The name's first numbered form is its second: "a.pdf", "a (2).pdf", "a (3).pdf". */
function numberedName(name: string, number: number): string {
  if (number === 1) return name;
  const dot = name.lastIndexOf(".");
  const end = dot > 0 ? dot : name.length;
  return `${name.slice(0, end)} (${number})${name.slice(end)}`;
}
