import type { PdfObjects } from "../../objects/reader/pdfObjects";
import { isDictValue, isRefValue, type PdfDict, type PdfValue } from "../../objects/syntax/pdfValue";
import type { TrailerEntry } from "./crossReferenceSection";
import type { CopyItem } from "./fileWriter";

/** Why a file can't be copied whole. */
export class CopyError extends Error {}

/** A trailer's Size counts up to here; damaged files state any number. */
const MAX_SIZE = 8_388_608;

export interface CollectedItems {
  /** In ascending order, without object streams and cross-reference streams: their members come as objects of their own. */
  readonly items: CopyItem[];
  /** The highest object number in use, those left out included. */
  readonly highest: number;
}

/**
 * Every object of a file; streams with their stored bytes, decrypted where the reader decrypts. Fails when one can't be read,
 * unless only what can be is asked for.
 */
export function collectItems(
  reader: PdfObjects,
  skipped: number | null,
  missingStream: string,
  onlyReadable = false,
): CollectedItems {
  const items: CopyItem[] = [];
  let highest = 0;
  for (const { num, gen } of reader.objectNumbers()) {
    highest = Math.max(highest, num);
    if (num === skipped) continue;
    const value = reader.get(num);
    if (value === undefined && (onlyReadable || reader.isListedInVain(num))) continue;
    if (value === undefined) throw new CopyError(`object ${num} could not be read`);
    if (!isDictValue(value) || !value.stream) {
      items.push({ num, gen, value });
      continue;
    }
    const type = reader.name(value.entries.get("Type"));
    if (type === "ObjStm" || type === "XRef") continue;
    const data = reader.rawStreamData(value);
    if (!data && onlyReadable) continue;
    if (!data) throw new CopyError(`stream ${num} could not be ${missingStream}`);
    items.push({ num, gen, value, data, type });
  }
  return { items, highest };
}

/** The trailer of a file that was read whole, with its catalogue in place. */
export function copyableTrailer(...readers: readonly [PdfObjects, ...PdfObjects[]]): PdfDict {
  if (!readers.every((reader) => reader.complete)) {
    throw new CopyError("the file is too large or too deeply nested to copy whole");
  }
  const { trailer } = readers[0];
  if (!trailer || !isRefValue(trailer.entries.get("Root"))) throw new CopyError("the file has no catalogue");
  return trailer;
}

/** The highest object number that a trailer's Size allows for, or 0. */
export function lastNumberOfSize(trailer: PdfDict | null): number {
  const size = trailer?.entries.get("Size");
  return typeof size === "number" && Number.isInteger(size) && size >= 1 && size <= MAX_SIZE ? size - 1 : 0;
}

export function trailerEntries(
  root: PdfValue | undefined,
  info: PdfValue | undefined,
  id: PdfValue[] | null,
): TrailerEntry[] {
  const entries: TrailerEntry[] = [];
  if (root !== undefined) entries.push(["Root", root]);
  if (isRefValue(info)) entries.push(["Info", info]);
  if (id) entries.push(["ID", id]);
  return entries;
}
