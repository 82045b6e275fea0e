/** The text of searched files as it is kept on the disk, for the next time that their folder is searched. */
import { isPlainObject } from "@quorvel/core/plainObject";
import { type FileFacts, isPathWithin, readSavedFiles, SAVED_LIMITS } from "../added-files/savedFiles";
import { MAX_PAGE_CHARS } from "./batesNumbers";
import { charsOf } from "./fileTextCache";
import type { PlainPage } from "./pageTexts";

export interface BatesIndexEntry extends FileFacts {
  /** SHA-256 of the file's first 4096 bytes, in lower-case hex. */
  readonly head: string;
  readonly pages: readonly PlainPage[];
}

/** Quotes and line breaks of the pages take more room in the text than they are counted for. */
const MAX_COST = SAVED_LIMITS.chars * 0.8;
const ENTRY_COST = 200;

export function parseBatesIndex(text: string | null): Map<string, BatesIndexEntry> | null {
  return readSavedFiles(text, {
    read: ({ head }, facts, saved) => {
      if (typeof head !== "string" || !/^[0-9a-f]{64}$/.test(head)) return null;
      const pages = saved.map(pageOf);
      return pages.every((page) => page !== null) ? { ...facts, head, pages } : null;
    },
    length: ({ pages }) => charsOf(pages),
  });
}

function pageOf(page: unknown): PlainPage | null {
  if (!isPlainObject(page) || !isPageText(page.s) || !isPageText(page.j)) return null;
  return { spaced: page.s, joined: page.j };
}

function isPageText(text: unknown): text is string {
  return typeof text === "string" && text.length <= MAX_PAGE_CHARS;
}

/** The entries stand in the order of their age; the newest are kept first, as long as there is room. */
export function serialiseBatesIndex(entries: readonly BatesIndexEntry[]): string {
  const kept: BatesIndexEntry[] = [];
  let cost = 0;
  for (const entry of entries.toReversed()) {
    if (kept.length === SAVED_LIMITS.files) break;
    if (!isPathWithin(entry.name) || entry.pages.length > SAVED_LIMITS.pagesPerFile) continue;
    const entryCost = charsOf(entry.pages) + entry.name.length + ENTRY_COST;
    if (cost + entryCost > MAX_COST) continue;
    cost += entryCost;
    kept.push(entry);
  }
  const files = kept.toReversed().map(({ name, size, lastModified, head, pages }) => ({
    ...{ name, size, lastModified, head },
    pages: pages.map(({ spaced, joined }) => ({ s: spaced, j: joined })),
  }));
  return JSON.stringify({ version: 1, files });
}
