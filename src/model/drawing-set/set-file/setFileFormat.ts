/*
 * Turns a set into JSON text and such text back into a set. Reading goes through stages, each of
 * which may refuse: type and size of the text, the header, then the entries one by one. A wrong
 * header or path refuses the whole file, whereas a senseless page count, range, size or sheet is
 * dropped and the rest kept. Sheet texts read from a file are cleaned by the same function that
 * the page label guesses use.
 */
import type { PageNumber } from "@quorvel/core/pageCounting";
import { parseJson } from "@quorvel/core/parseJson";
import { type Refusal, refuse } from "../../refusal";
import type { SetEntry, SetFile, SheetInfo } from "./setFile";
import {
  intInRange,
  SET_FILE_EXTENSION,
  SET_FILE_FORMAT,
  SET_FILE_MAX_BYTES,
  SET_MAX_ENTRIES,
  SET_MAX_PAGES,
} from "./setFileLimits";
import { isSafeSetPath } from "./setPaths";
import { cleanSetText } from "./setText";

/**
 * Written into each file and compared for equality on reading, so raising it makes earlier files
 * unreadable unless the check accepts them too.
 */
const VERSION = 1;
const DEFAULT_NAME = "Set";

export type SetFileResult = { readonly ok: true; readonly set: SetFile } | Refusal;

/**
 * Anything but text, and text that cleans to nothing such as "<>", becomes "Set".
 */
export function setName(name: unknown): string {
  return cleanSetText(name) || DEFAULT_NAME;
}

/** The name that a saved set file gets. */
export function setFileName(set: SetFile): string {
  // Each character that Windows forbids in file names becomes a hyphen: "A/B" gives "A-B.qpset".
  // The name isn't cleaned here, so an empty one needs the default.
  return (set.name.replace(/[\\/:*?"<>|]/g, "-") || DEFAULT_NAME) + SET_FILE_EXTENSION;
}

/** The text may be longer than the reader accepts: ask `isSetFileTooLarge` before saving it. */
export function writeSetFile(set: SetFile): string {
  // Members are picked by name, so nothing else that an entry carries reaches the file. Undefined
  // ones are left out by `JSON.stringify`, and so is an empty sheet list.
  const entries = set.entries.map(({ path, pages, size, from, to, sheets }) => ({
    path,
    pages,
    size,
    from,
    to,
    sheets: sheets?.length ? sheets : undefined,
  }));
  return JSON.stringify({ format: SET_FILE_FORMAT, version: VERSION, name: setName(set.name), entries }, null, 2);
}

/** Whether the text, saved as UTF-8, is over the size that can be opened. */
export function isSetFileTooLarge(text: string): boolean {
  // UTF-8 takes at least one byte per UTF-16 unit, so a text with too many units is refused
  // without being encoded.
  return text.length > SET_FILE_MAX_BYTES || new TextEncoder().encode(text).length > SET_FILE_MAX_BYTES;
}

export function parseSetFile(text: unknown): SetFileResult {
  if (typeof text !== "string") return refuse("This is not a set file.");
  if (isSetFileTooLarge(text)) return refuse("This set file is too large (over 512 KB).");
  return readSetFile(parseJson(text));
}

/** Of the parsed text. */
export function readSetFile(file: unknown): SetFileResult {
  if (!isObject(file) || Array.isArray(file) || file.format !== SET_FILE_FORMAT)
    return refuse("This is not a set file.");
  if (file.version !== VERSION) return refuse("This set file was made by a newer version.");
  if (!Array.isArray(file.entries)) return refuse("This set file has no files.");
  if (file.entries.length > SET_MAX_ENTRIES) return refuse("A set can hold up to 200 files.");

  // The order of the file is kept, since it decides the sequence of sheets. Two entries with the
  // same path both stay.
  const entries: SetEntry[] = [];
  for (const item of file.entries as unknown[]) {
    if (!isObject(item)) return refuse("This set file has a broken entry.");
    if (!isSafeSetPath(item.path)) return refuse("This set file names a file outside its folder.");
    entries.push(readEntry(item.path, item));
  }
  return { ok: true, set: { name: setName(file.name), entries } };
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}

/** Only the path decides about an entry; every other member that makes no sense is left out. */
function readEntry(path: string, item: Record<string, unknown>): SetEntry {
  const { size } = item;
  // Either may lie past the page count, which may still be 0; `pagesOfSet` clamps them. From 5 to
  // 3 keeps only the 5, so the range then runs to the last page.
  const from = intInRange(item.from, SET_MAX_PAGES);
  const to = intInRange(item.to, SET_MAX_PAGES);
  const sheets = Array.isArray(item.sheets) ? readSheets(item.sheets) : [];
  return {
    path,
    pages: intInRange(item.pages, SET_MAX_PAGES) ?? 0,
    ...(typeof size === "number" && Number.isInteger(size) && size >= 0 && { size }),
    ...(from !== undefined && { from }),
    ...(to !== undefined && to >= (from ?? 1) && { to }),
    ...(sheets.length > 0 && { sheets }),
  };
}

/**
 * The first item with a text wins its page; one without any leaves the page to a later item.
 */
function readSheets(items: readonly unknown[]): SheetInfo[] {
  const sheets = new Map<PageNumber, SheetInfo>();
  for (const item of items.slice(0, SET_MAX_PAGES)) {
    const page = isObject(item) ? intInRange(item.page, SET_MAX_PAGES) : undefined;
    if (page === undefined || sheets.has(page)) continue;
    const { number, name } = item as Record<string, unknown>;
    const sheet = sheetInfo(page, number, name);
    if (sheet) sheets.set(page, sheet);
  }
  return [...sheets.values()].sort((a, b) => a.page - b.page);
}

/** Null for a sheet that has neither number nor name. */
export function sheetInfo(page: PageNumber, rawNumber: unknown, rawName: unknown): SheetInfo | null {
  // Cleaning comes before the test, so a sheet whose only text is "<>" gives null.
  const number = cleanSetText(rawNumber);
  const name = cleanSetText(rawName);
  return number || name ? { page, ...(number && { number }), ...(name && { name }) } : null;
}
