import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { type FileHandle, open, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { retryWhileBusy, SaveError, type SavingPlace, savingPlace } from "../access/atomicWrite";
import { placeNoOverwrite } from "../access/placeNoOverwrite";
import { putInPlace } from "../access/putInPlace";

/** The most that one part may hold. The page sends far smaller ones. */
export const MAX_STREAM_PART_BYTES = 32 * 2 ** 20;
export const MAX_STREAM_TOTAL_BYTES = 8 * 2 ** 30;
const MAX_OPEN_STREAM_SAVES = 4;

/** The part of a file that a streamed save needs. */
export interface StreamFile {
  /** Writes from the start of these bytes and tells how many it took. */
  write(bytes: Uint8Array, start: number): Promise<number>;
  sync(): Promise<void>;
  close(): Promise<void>;
}

export interface StreamFileSystem {
  /** Makes a new file. */
  open(path: string, mode?: number): Promise<StreamFile>;
  rename(from: string, to: string): Promise<void>;
}

interface StreamSave {
  readonly target: string;
  readonly place: SavingPlace;
  readonly file: StreamFile;
  /** Accepted so far, with what is still being written. */
  accepted: number;
  /** The last write. Each one waits for the one before it, and fails when that one did. */
  writing: Promise<void>;
}

/** Runs in the target's turn, once whoever reads the target has let go of it. */
export type InTurn = (target: string, move: () => Promise<string>) => Promise<string>;

/** Files that are written part by part, so that nobody ever holds a big one whole. Their targets change at the end. */
export class StreamSaves {
  readonly #saves = new Map<unknown, StreamSave>();
  readonly #inTurn: InTurn;
  readonly #files: StreamFileSystem;
  /** Saves that are being opened count too. */
  #count = 0;

  constructor(inTurn: InTurn, files: StreamFileSystem = { open: openNew, rename }) {
    this.#inTurn = inTurn;
    this.#files = files;
  }

  get count(): number {
    return this.#count;
  }

  async begin(target: string): Promise<string> {
    if (this.#count >= MAX_OPEN_STREAM_SAVES) throw new Error("Too many files are being saved at once.");
    this.#count++;
    try {
      const place = await savingPlace(target);
      const file = await this.#files.open(place.temporary, place.mode);
      const id = randomUUID();
      this.#saves.set(id, { target, place, file, accepted: 0, writing: Promise.resolve() });
      return id;
    } catch (error) {
      this.#count--;
      throw new SaveError(target, error);
    }
  }

  /** Adds a part and gives the bytes accepted so far. A save that can't take one is dropped. */
  async append(id: unknown, part: unknown): Promise<number> {
    const save = this.#find(id);
    const isFit = part instanceof Uint8Array && part.length <= MAX_STREAM_PART_BYTES;
    if (!isFit || save.accepted + part.length > MAX_STREAM_TOTAL_BYTES) {
      await this.abort(id);
      throw new Error("A part of the file was refused.");
    }
    save.accepted += part.length;
    const { accepted } = save;
    save.writing = save.writing.then(() => writeWhole(save, part));
    try {
      await save.writing;
      return accepted;
    } catch (error) {
      await this.abort(id);
      throw error;
    }
  }

  /** Where an open save goes; null for anything else. */
  targetOf(id: unknown): string | null {
    return this.#saves.get(id)?.target ?? null;
  }

  /** Puts the finished file into its place, and tells it. When that fails, the target is as it was. */
  async end(id: unknown): Promise<string> {
    const save = this.#take(id);
    const { target, place, file, writing } = save;
    try {
      await writing;
      await file.sync().finally(() => file.close());
      return await this.#inTurn(target, () => retryWhileBusy(() => this.#move(target, place)));
    } catch (error) {
      await discard(save);
      throw new SaveError(target, error);
    }
  }

  /** Drops a save, if there is one of this name. Nothing of it stays. */
  async abort(id: unknown): Promise<void> {
    if (this.#saves.has(id)) await discard(this.#take(id));
  }

  async abortAll(): Promise<void> {
    await Promise.all([...this.#saves.keys()].map((id) => this.abort(id)));
  }

  /** For the moment before the process ends. */
  removeAllNow(): void {
    for (const { place } of this.#saves.values()) {
      try {
        rmSync(place.temporary, { force: true });
      } catch {
        // Where an open file can't be removed, it stays behind, hidden.
      }
    }
  }

  async #move(target: string, { temporary, file, mode }: SavingPlace): Promise<string> {
    try {
      if (mode === undefined) {
        // Nothing was there when the person was asked. What has come since keeps its name.
        return join(dirname(target), await placeNoOverwrite(temporary, dirname(file), basename(file)));
      }
      await putInPlace(temporary, file, this.#files.rename);
      return target;
    } catch (error) {
      throw new SaveError(target, error);
    }
  }

  #find(id: unknown): StreamSave {
    const save = this.#saves.get(id);
    if (!save) throw new Error("That save is not open.");
    return save;
  }

  #take(id: unknown): StreamSave {
    const save = this.#find(id);
    this.#saves.delete(id);
    this.#count--;
    return save;
  }
}

async function writeWhole({ file, target }: StreamSave, part: Uint8Array): Promise<void> {
  try {
    for (let done = 0; done < part.length; ) {
      const taken = await file.write(part, done);
      if (taken === 0) throw new Error("the disk takes no more.");
      done += taken;
    }
  } catch (error) {
    throw new SaveError(target, error);
  }
}

/** What fails here leaves at most a hidden file behind. */
async function discard({ writing, file, place }: StreamSave): Promise<void> {
  await writing.catch(() => {});
  await file.close().catch(() => {});
  await rm(place.temporary, { force: true }).catch(() => {});
}

async function openNew(path: string, mode?: number): Promise<StreamFile> {
  const file: FileHandle = await open(path, "wx", mode);
  return {
    write: async (bytes, start) => (await file.write(bytes, start)).bytesWritten,
    sync: () => file.sync(),
    close: () => file.close(),
  };
}
