import { clamp } from "@quorvel/core/geometry/numbers";
import { hasPdfName } from "../../pdfFiles";
import type { PickedSetFile, SetEntry, SetFile } from "./setFile";
import { setName } from "./setFileFormat";
import { SET_MAX_ENTRIES, SET_MAX_PAGES } from "./setFileLimits";
import { fileNameOf, setPathOfFile } from "./setPaths";

export interface CountedFile extends PickedSetFile {
  readonly pages: number;
}

/** A changed set, and for each of its entries the index it had before. */
export interface ReorderedSet {
  readonly set: SetFile;
  readonly order: readonly number[];
}

function entryOfFile({ name, size, pages }: CountedFile): SetEntry {
  return { path: setPathOfFile(name), pages: clamp(Math.trunc(pages) || 0, 0, SET_MAX_PAGES), size };
}

export function newSetFromFiles(name: string, files: readonly CountedFile[]): SetFile {
  return { name: setName(name), entries: files.slice(0, SET_MAX_ENTRIES).map(entryOfFile) };
}

/** Takes only PDF files, and only as many as the set has room for. */
export function addFilesToSet(set: SetFile, files: readonly CountedFile[]): { set: SetFile; added: number } {
  const room = Math.max(0, SET_MAX_ENTRIES - set.entries.length);
  const taken = files.filter((file) => hasPdfName(file.name)).slice(0, room);
  if (taken.length === 0) return { set, added: 0 };
  return { set: { ...set, entries: [...set.entries, ...taken.map(entryOfFile)] }, added: taken.length };
}

/**
 * For each entry the index of its file among the picked ones, or -1. No file serves two entries. The size tells files of one
 * name apart; one that was saved since the set was is no longer as long, and is known by its name where only one is missing, and only one file has it.
 */
export function matchSetEntries(set: SetFile, files: readonly PickedSetFile[]): number[] {
  // An entry made from a file holds its name in a tidied form.
  const nameOf = (fileName: string) => setPathOfFile(fileName).toLowerCase();
  const names = files.map((file) => nameOf(file.name));
  const used = new Set<number>();
  const find = ({ path }: SetEntry, isSize: (size: number) => boolean) => {
    const wanted = nameOf(fileNameOf(path));
    const found = files.findIndex(({ size }, index) => !used.has(index) && names[index] === wanted && isSize(size));
    if (found >= 0) used.add(found);
    return found;
  };
  const asSaved = set.entries.map((entry) => find(entry, (size) => size === (entry.size ?? size)));
  const missing = set.entries.flatMap(({ path }, index) => (asSaved[index]! < 0 ? nameOf(fileNameOf(path)) : []));
  const isOnlyOne = ({ path }: SetEntry) => {
    const wanted = nameOf(fileNameOf(path));
    const isLeft = (name: string, index: number) => name === wanted && !used.has(index);
    return missing.filter((name) => name === wanted).length === 1 && names.filter(isLeft).length === 1;
  };
  return set.entries.map((entry, index) =>
    asSaved[index]! < 0 && isOnlyOne(entry) ? find(entry, () => true) : asSaved[index]!,
  );
}

/** Moves an entry to another place; one beyond the ends means the end. */
export function moveSetEntry(set: SetFile, from: number, to: number): ReorderedSet {
  const order = [...set.entries.keys()];
  if (!(from in set.entries)) return { set, order };
  const target = clamp(to, 0, order.length - 1);
  if (target === from) return { set, order };
  order.splice(target, 0, ...order.splice(from, 1));
  return reorder(set, order);
}

export function removeSetEntry(set: SetFile, index: number): ReorderedSet {
  const order = [...set.entries.keys()];
  return index in set.entries ? reorder(set, order.toSpliced(index, 1)) : { set, order };
}

function reorder(set: SetFile, order: readonly number[]): ReorderedSet {
  return { set: { ...set, entries: order.map((index) => set.entries[index]) }, order };
}
