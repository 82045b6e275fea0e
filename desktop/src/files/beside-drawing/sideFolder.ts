import { constants, type FSWatcher, watch } from "node:fs";
import { lstat, open, readdir, realpath, stat } from "node:fs/promises";
import { dirname, isAbsolute, join } from "node:path";
import { StatedRefusal } from "../../bridge/refusals";
import { atomicWrite } from "../access/atomicWrite";
import { diskReason } from "../access/diskReason";

/** The page reads fewer, and finds out which of them are of use. */
const MOST_LISTED = 200;
export const SIDE_FILE_MAX_BYTES = 2 * 2 ** 20;
const MAX_NAME = 255;
const CHANGE_PAUSE_MS = 400;
/** Few systems tell what other computers change on a network share: so the folder is looked at, too. */
const LOOK_MS = 3000;

const SIDE_NAME = /^[a-z0-9-]+\.markups\.xfdf$/;
/** Programs that synchronise folders put their words behind the name when two computers wrote the same file. */
const COPY_NAME = /^[a-z0-9-]+\.markups[^\\/]+\.xfdf$/;

/** Whether a name is that of a reviewer's markups beside this drawing, such as "Level 2.ann-lee.markups.xfdf". */
export function isSideName(drawing: unknown, name: unknown): name is string {
  return SIDE_NAME.test(restOf(drawing, name));
}

/** Whether it is that of such a file, or of a copy that a synchronising program set aside: those are only read. */
function isReadableSideName(drawing: unknown, name: unknown): name is string {
  return isSideName(drawing, name) || COPY_NAME.test(restOf(drawing, name));
}

/** What follows the drawing's own part of the name; empty for a name of another kind. */
function restOf(drawing: unknown, name: unknown): string {
  if (!isShortName(drawing) || !isShortName(name) || /[\\/]|\.\./.test(name)) return "";
  const start = `${drawing.replace(/\.pdf$/i, "").replace(/[\\/:*?"<>|]/g, "-")}.`;
  return name.startsWith(start) ? name.slice(start.length) : "";
}

function isShortName(name: unknown): name is string {
  return typeof name === "string" && name.length <= MAX_NAME;
}

/** 0 for one that has just gone. */
async function sizeOf(path: string): Promise<number> {
  const found = await lstat(path).catch(() => null);
  return found?.size ?? 0;
}

/** Differs when a side file has changed. */
async function stampOf(folder: string, drawing: string): Promise<string> {
  const names = (await readdir(folder)).filter((name) => isReadableSideName(drawing, name)).sort();
  const files = await Promise.all(
    names.slice(0, MOST_LISTED).map((name) => lstat(join(folder, name)).catch(() => null)),
  );
  return files.map((file, place) => `${names[place]}:${file?.size}:${file?.mtimeMs}`).join("|");
}

interface OpenSideFolder {
  readonly folder: string;
  readonly drawing: string;
  readonly watcher: FSWatcher | null;
  readonly looks: NodeJS.Timeout;
}

/** The shared folder of a drawing that several people work on. Only their markup files can be reached there. */
export class SideFolder {
  readonly #notify: () => void;
  readonly #pause: number;
  #open: OpenSideFolder | null = null;
  #notice: NodeJS.Timeout | undefined;
  /** Of the side files as the page last heard of them. */
  #stamp = "";
  /** A share that is gone answers late: looks at it must not pile up. */
  #isLooking = false;

  constructor(
    notify: () => void,
    pause = CHANGE_PAUSE_MS,
    private readonly lookEvery = LOOK_MS,
  ) {
    this.#notify = notify;
    this.#pause = pause;
  }

  /** Whether the chosen folder holds the drawing; null when none was chosen. If not, the one before it stays. */
  async pick(drawing: unknown, choose: () => Promise<string | null>): Promise<boolean | null> {
    if (!isShortName(drawing) || drawing === "" || /[\\/\0]/.test(drawing)) return false;
    const folder = await choose();
    if (!folder) return null;
    if (!isAbsolute(folder)) return false;
    const holdsDrawing = await stat(join(folder, drawing)).then(
      (found) => found.isFile(),
      () => false,
    );
    if (!holdsDrawing) return false;
    this.stop();
    const looks = setInterval(() => {
      if (!this.#notice) void this.#look(); // what the folder tells of is looked at soon
    }, this.lookEvery).unref();
    this.#open = { folder, drawing, watcher: this.#watch(folder, drawing), looks };
    this.#stamp = await stampOf(folder, drawing).catch(() => "");
    return true;
  }

  /** The drawing's own name and those of its side files. */
  async list(): Promise<string[]> {
    if (!this.#open) return [];
    const { folder, drawing } = this.#open;
    const found = await readdir(folder).catch((error) => {
      throw new StatedRefusal(`the folder can't be read: ${diskReason(error)}`);
    });
    const names = found.sort();
    const own = names.filter((name) => isSideName(drawing, name));
    const copies = names.filter((name) => isReadableSideName(drawing, name) && !isSideName(drawing, name));
    // However many copies and empty files there are, they push no reviewer's own file off the list.
    const sizes = await Promise.all([...own, ...copies].map((name) => sizeOf(join(folder, name))));
    const filled = [...own, ...copies].filter((_, index) => sizes[index] > 0);
    const empty = [...own, ...copies].filter((_, index) => sizes[index] === 0);
    return [...names.filter((name) => name === drawing), ...[...filled, ...empty].slice(0, MOST_LISTED)];
  }

  async size(name: unknown): Promise<number> {
    const found = await lstat(await this.#pathOf(name)).catch(() => null);
    if (!found?.isFile()) throw new StatedRefusal("not a side file");
    return found.size;
  }

  async read(name: unknown): Promise<string> {
    // Opening a pipe would wait for somebody to write into it.
    const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
    const file = await open(await this.#pathOf(name), O_RDONLY | O_NOFOLLOW | O_NONBLOCK).catch(() => {
      throw new StatedRefusal("not a side file"); // it is gone, or a link
    });
    try {
      const found = await file.stat();
      if (!found.isFile()) throw new StatedRefusal("not a side file");
      if (found.size > SIDE_FILE_MAX_BYTES) throw new StatedRefusal("over the size cap");
      const bytes = Buffer.alloc(SIDE_FILE_MAX_BYTES);
      let length = 0;
      for (let got = -1; got !== 0 && length < bytes.length; length += got) {
        got = (await file.read(bytes, length, bytes.length - length, length)).bytesRead;
      }
      return bytes.toString("utf8", 0, length);
    } finally {
      await file.close();
    }
  }

  async write(name: unknown, text: unknown): Promise<void> {
    if (typeof text !== "string" || Buffer.byteLength(text) > SIDE_FILE_MAX_BYTES)
      throw new StatedRefusal("not allowed");
    const path = await this.#pathOf(name);
    if (!isSideName(this.#open?.drawing, name)) throw new StatedRefusal("not allowed");
    const found = await lstat(path).catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return null;
      throw new StatedRefusal(diskReason(error));
    });
    if (found && !found.isFile()) throw new StatedRefusal("not allowed");
    await atomicWrite(path, Buffer.from(text)).catch((error: Error) => {
      throw new StatedRefusal(error.message);
    });
  }

  stop(): void {
    clearTimeout(this.#notice);
    this.#notice = undefined;
    clearInterval(this.#open?.looks);
    this.#open?.watcher?.close();
    this.#open = null;
  }

  async #pathOf(name: unknown): Promise<string> {
    if (!this.#open || !isReadableSideName(this.#open.drawing, name)) throw new StatedRefusal("not a side file");
    const folder = await realpath(this.#open.folder);
    const path = join(folder, name);
    if (dirname(path) !== folder) throw new StatedRefusal("not a side file");
    return path;
  }

  /** Tells the page when somebody's markups have changed. The system may have told so already: clocks can be coarse. */
  async #look(isTold = false): Promise<void> {
    const open = this.#open;
    if (!open || (this.#isLooking && !isTold)) return;
    this.#isLooking = true;
    const stamp = await stampOf(open.folder, open.drawing).catch(() => this.#stamp);
    this.#isLooking = false;
    if (open !== this.#open || (stamp === this.#stamp && !isTold)) return;
    this.#stamp = stamp;
    this.#notify();
  }

  /** Null where the folder can't be watched: people then see changes later. */
  #watch(folder: string, drawing: string): FSWatcher | null {
    try {
      const watcher = watch(folder, { persistent: false }, (_, name) => {
        if (name !== null && !isReadableSideName(drawing, name)) return;
        clearTimeout(this.#notice);
        this.#notice = setTimeout(() => {
          this.#notice = undefined;
          void this.#look(true);
        }, this.#pause).unref();
      });
      return watcher.on("error", () => watcher.close());
    } catch {
      return null;
    }
  }
}
