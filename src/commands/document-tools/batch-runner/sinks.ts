/** Where the results of a batch go, each as soon as it is there. */

import { downloadBlob, PDF_TYPE } from "@app/drawings/exporting/downloads";
import { nameParts } from "@app/model/uniqueName";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { hexText } from "@quorvel/core/hexText";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { Cancelled } from "../steps/cancelled";
import { folderFileName } from "./outputNames";

export interface ResultSink {
  /** The end of "saved in ...". */
  readonly where: string;
  /** Gives the name that the file has there. A file that was there before is never touched. */
  put(name: string, bytes: Uint8Array, isCancelled: () => boolean): Promise<string>;
  end?(): unknown;
}

export const downloadSink: ResultSink = {
  where: "your downloads",
  async put(name, bytes) {
    const safe = folderFileName(name);
    if (!downloadBlob(bytes, safe, PDF_TYPE, null)) throw new Error("The file was not saved");
    return safe;
  },
};

const WATCH_MS = 50;

/** Null when the person picked no folder. */
export async function desktopFolderSink(
  folderOut: QuorvelDesktop["folderOut"],
  title: string,
): Promise<ResultSink | null> {
  const begun = await folderOut.begin(title);
  if (!begun) return null;
  const folder = begun.folder.split(/[/\\]/).findLast(Boolean) ?? begun.folder;
  return {
    where: `the folder ${folder}`,
    async put(name, bytes, isCancelled) {
      let isAborted = false;
      const watch = setInterval(() => {
        if (isAborted || !isCancelled()) return;
        isAborted = true;
        void folderOut.abort();
      }, WATCH_MS);
      try {
        const saved = await folderOut.put(folderFileName(name), bytes);
        if (saved && "name" in saved) return saved.name;
        throw isCancelled() ? new Cancelled() : new Error(saved?.error ?? "The file could not be saved in the folder");
      } finally {
        clearInterval(watch);
      }
    },
    end: () => folderOut.end(),
  };
}

const PIECE_BYTES = 4_194_304;
const MOST_COPIES = 9999;

export function pickedFolderSink(folder: FileSystemDirectoryHandle): ResultSink {
  return {
    where: `the folder ${folder.name}`,
    async put(wanted, bytes, isCancelled) {
      const name = await freeName(folder, folderFileName(wanted));
      const marker = await writeMarker(folder, name);
      try {
        await writeNewFile(folder, name, { bytes, isCancelled });
      } finally {
        if (marker) await folder.removeEntry(marker).catch(() => {}); // the next run sweeps it up
      }
      return name;
    },
  };
}

async function freeName(folder: FileSystemDirectoryHandle, name: string): Promise<string> {
  const { stem, ending } = nameParts(name);
  for (let copy = 1; copy <= MOST_COPIES; copy++) {
    const free = copy === 1 ? name : `${stem} (${copy})${ending}`;
    if (!(await exists(folder, free))) return free;
  }
  throw new Error("No free name in the folder");
}

async function exists(folder: FileSystemDirectoryHandle, name: string): Promise<boolean> {
  try {
    await folder.getFileHandle(name);
    return true;
  } catch (error) {
    const { name: kind } = error as Error;
    if (kind === "NotFoundError") return false;
    if (kind === "TypeMismatchError") return true; // a folder has the name
    throw error;
  }
}

interface NewFile {
  readonly bytes: Uint8Array;
  readonly isCancelled: () => boolean;
}

/** What was begun and isn't whole is removed again. */
async function writeNewFile(folder: FileSystemDirectoryHandle, name: string, { bytes, isCancelled }: NewFile) {
  const file = await folder.getFileHandle(name, { create: true });
  if ((await file.getFile()).size > 0) throw new Error(`Another program has just written ${name}`);
  let writer: FileSystemWritableFileStream | null = null;
  try {
    writer = await file.createWritable();
    for (let start = 0; start === 0 || start < bytes.length; start += PIECE_BYTES) {
      if (isCancelled()) throw new Cancelled();
      await writer.write(bytes.subarray(start, start + PIECE_BYTES) as Uint8Array<ArrayBuffer>);
    }
    if (isCancelled()) throw new Cancelled();
    await writer.close();
  } catch (error) {
    await writer?.abort().catch(() => {}); // it may have ended by itself
    await folder.removeEntry(name).catch(() => {}); // its marker tells the next run
    throw error;
  }
}

// Creating a file leaves an empty one when the page ends before it is written. A marker beside it says so until then.

const MARKER = /^\.quorvel-batch-[0-9a-f]{8}\.pending$/;
const MAX_MARKER_BYTES = 1024;
/** Before that, another window may still be writing. */
const STALE_MS = 600_000;

/** Null when the folder takes none: the file is written all the same. */
async function writeMarker(folder: FileSystemDirectoryHandle, name: string): Promise<string | null> {
  const marker = `.quorvel-batch-${hexText(crypto.getRandomValues(new Uint8Array(4)))}.pending`;
  try {
    const writer = await (await folder.getFileHandle(marker, { create: true })).createWritable();
    await writer.write(JSON.stringify({ quorvel: "batch-entry", name }));
    await writer.close();
    return marker;
  } catch {
    await folder.removeEntry(marker).catch(() => {}); // it was never there
    return null;
  }
}

/** Removes the empty files that runs have left which were broken off, and gives their number. */
export async function sweepStaleMarkers(folder: FileSystemDirectoryHandle): Promise<number> {
  const markers: FileSystemFileHandle[] = [];
  try {
    for await (const entry of folder.values()) {
      if (entry.kind === "file" && MARKER.test(entry.name)) markers.push(entry as FileSystemFileHandle);
    }
  } catch {
    return 0;
  }
  let removed = 0;
  for (const marker of markers) {
    // One that can't be read or removed is in nobody's way.
    if (await sweepMarker(folder, marker).catch(() => false)) removed++;
  }
  return removed;
}

async function sweepMarker(folder: FileSystemDirectoryHandle, marker: FileSystemFileHandle): Promise<boolean> {
  const file = await marker.getFile();
  if (file.size > MAX_MARKER_BYTES || Date.now() - file.lastModified < STALE_MS) return false;
  const entry = parseJson(await file.text());
  if (!isPlainObject(entry) || entry.quorvel !== "batch-entry" || typeof entry.name !== "string") return false;
  const { name } = entry;
  if (name !== folderFileName(name) || MARKER.test(name)) return false;
  const isEmpty = (await exists(folder, name)) && (await (await folder.getFileHandle(name)).getFile()).size === 0;
  if (isEmpty) await folder.removeEntry(name);
  await folder.removeEntry(marker.name);
  return isEmpty;
}
