import { randomBytes } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { SaveError, writeFlushed } from "../access/atomicWrite";
import { placeNoOverwrite } from "../access/placeNoOverwrite";
import { plainFileName } from "./plainFileName";
import { markerText, partNames, sweepStaleParts } from "./stalePartFiles";
import { MAX_FOLDER_BYTES } from "./writeFolderFiles";

export const MAX_SESSION_FILES = 1000;
const MAX_PUT_BYTES = MAX_FOLDER_BYTES / 2;

interface PendingPut {
  dropped: boolean;
}

/** A run that saves each of its files as soon as it is finished, into a folder that was chosen once. */
export class FolderSession {
  #folder: string | null = null;
  #placed = 0;
  readonly #pending = new Set<PendingPut>();
  /** Runs after a file was written and before it gets its name. */
  readonly #written: () => unknown;

  constructor(written: () => unknown = () => {}) {
    this.#written = written;
  }

  async begin(choose: () => Promise<string | null>): Promise<{ folder: string; swept?: number } | null> {
    this.end();
    const folder = await choose();
    if (!folder) return null;
    this.#folder = folder;
    const swept = await sweepStaleParts(folder);
    return swept > 0 ? { folder, swept } : { folder };
  }

  /** Gives the name that the file got, or why it couldn't be written; null when it was refused or dropped. */
  async put(name: unknown, bytes: unknown): Promise<{ name: string } | { error: string } | null> {
    const folder = this.#folder;
    const plain = plainFileName(name);
    if (!folder || this.#placed >= MAX_SESSION_FILES || plain === null) return null;
    if (!(bytes instanceof Uint8Array) || bytes.length > MAX_PUT_BYTES) return null;
    const put: PendingPut = { dropped: false };
    this.#pending.add(put);
    const names = partNames(plain, randomBytes(4).toString("hex"));
    const [part, marker] = [join(folder, names.part), join(folder, names.marker)];
    try {
      // The marker comes first: whatever a crash leaves can then be told from a person's own files.
      await writeFile(marker, markerText(names.part), { flag: "wx" });
      await writeFlushed(part, bytes);
      await this.#written();
      if (put.dropped) throw new Error("dropped");
      const placed = await placeNoOverwrite(part, folder, plain);
      this.#placed++;
      return { name: placed };
    } catch (error) {
      await rm(part, { force: true }).catch(() => {});
      return put.dropped ? null : { error: new SaveError(join(folder, plain), error).message };
    } finally {
      await rm(marker, { force: true }).catch(() => {});
      this.#pending.delete(put);
    }
  }

  /** Drops what is being written. Finished files and the folder stay. */
  abort(): void {
    for (const put of this.#pending) put.dropped = true;
  }

  end(): void {
    this.abort();
    this.#folder = null;
    this.#placed = 0;
  }
}
