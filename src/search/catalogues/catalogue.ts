/** The words of every page of many files, kept so that a later search reads only what has changed. */
import { hasPdfName } from "@app/model/pdfFiles";
import { countText } from "@app/model/wording";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { SkippedFile } from "../added-files/SkippedFiles";
import { type FileFacts, isPathWithin, isSameFile, readSavedFiles, SAVED_LIMITS } from "../added-files/savedFiles";

export const CATALOG_LIMITS = {
  ...SAVED_LIMITS,
  bytesPerFile: 100 * 1024 * 1024,
  wordsPerPage: 20_000,
  pageChars: 800_000,
  /** Characters of a query. */
  query: 200,
  /** Pages that are listed. */
  hits: 500,
  /** Characters on each side of what was found. */
  snippet: 48,
} as const;

export interface CatalogueFile extends FileFacts {
  /** The words of each page, as `normalWords` gives them. */
  readonly pages: readonly string[];
}

export interface Catalogue {
  readonly version: 1;
  readonly files: readonly CatalogueFile[];
}

export interface CatalogueStore {
  load(): Promise<string | null>;
  save(text: string): Promise<unknown>;
}

export interface BuiltCatalogue {
  readonly catalog: Catalogue;
  /** How many files were read, and how many were known. */
  readonly read: number;
  readonly reused: number;
  readonly skipped: readonly SkippedFile[];
}

export interface CataloguePage {
  readonly page: PageNumber;
  /** How often the words stand on the page. */
  readonly count: number;
  /** Where they stand first. */
  readonly at: number;
  readonly before: string;
  readonly match: string;
  readonly after: string;
}

export interface CatalogueHit {
  readonly name: string;
  readonly pages: readonly CataloguePage[];
}

/** The words of a text in small letters without accents, with one blank between them. */
export function normalWords(text: string): string {
  const plain = text.normalize("NFKD").replace(/[\u0300-\u036f]/g, "");
  const words = plain.toLowerCase().split(/[^\p{L}\p{N}]+/u);
  const kept = words.filter((word) => word !== "").slice(0, CATALOG_LIMITS.wordsPerPage);
  return kept.join(" ").slice(0, CATALOG_LIMITS.pageChars);
}

/**
 * Files that are as the store knows them aren't read. Fails only when the signal aborts; what was read until then is
 * saved, too.
 */
export async function buildCatalogue(
  entries: readonly FileFacts[],
  readPages: (entry: FileFacts) => Promise<readonly string[] | null>,
  store: CatalogueStore | null,
  onProgress: (name: string) => void,
  signal?: AbortSignal,
): Promise<BuiltCatalogue> {
  const saved = store && readCatalogue(await store.load().catch(() => null));
  const files: CatalogueFile[] = [];
  const skipped: SkippedFile[] = [];
  const pause = pauseEvery(12);
  let read = 0;
  const save = (kept: readonly CatalogueFile[]) => store?.save(catalogueText(kept)).catch(() => {}); // it only saves time
  for (const [index, entry] of entries.entries()) {
    if (signal?.aborted) break;
    const { name, size, lastModified } = entry;
    const skip = (why: string) => skipped.push({ name, why });
    const known = saved?.get(name);
    if (index >= CATALOG_LIMITS.files) {
      skip(`only the first ${CATALOG_LIMITS.files} files are catalogued`);
    } else if (!isPathWithin(name) || !hasPdfName(name)) {
      // It can't be one of the files that people search.
    } else if (size > CATALOG_LIMITS.bytesPerFile) {
      skip("too large");
    } else if (known && isSameFile(known, entry)) {
      files.push(known);
    } else {
      onProgress(name);
      try {
        const texts = await readPages(entry);
        if (!texts) throw new Error("There are no pages.");
        const pages: string[] = [];
        for (const text of texts.slice(0, CATALOG_LIMITS.pagesPerFile)) {
          await pause();
          pages.push(normalWords(text));
        }
        files.push({ name, size, lastModified, pages });
        read++;
      } catch (error) {
        if (signal?.aborted) break;
        console.warn(`${name} could not be catalogued:`, error);
        skip("could not be read");
      }
    }
  }
  if (signal?.aborted) {
    const names = new Set(files.map(({ name }) => name));
    const others = [...(saved?.values() ?? [])].filter(({ name }) => !names.has(name));
    if (read > 0) await save([...files, ...others].slice(0, CATALOG_LIMITS.files));
    signal.throwIfAborted();
  }
  const isAsSaved = read === 0 && saved?.size === files.length;
  if (!isAsSaved) await save(files);
  return { catalog: { version: 1, files }, read, reused: files.length - read, skipped };
}

/** The files that fit: a longer text would not be taken back. */
function catalogueText(files: readonly CatalogueFile[]): string {
  const texts: string[] = [];
  let room = CATALOG_LIMITS.chars - '{"version":1,"files":[]}'.length;
  for (const { name, size, lastModified, pages } of files) {
    const text = JSON.stringify({ name, size, lastModified, pages });
    if (text.length + 1 > room) continue;
    room -= text.length + 1;
    texts.push(text);
  }
  return `{"version":1,"files":[${texts.join()}]}`;
}

function readCatalogue(text: string | null): Map<string, CatalogueFile> | null {
  return readSavedFiles(text, {
    read: (_, facts, pages) => (pages.every(isPage) ? { ...facts, pages } : null),
    length: ({ pages }) => pages.reduce((sum, page) => sum + page.length, 0),
  });
}

function isPage(page: unknown): page is string {
  return typeof page === "string" && page.length <= CATALOG_LIMITS.pageChars;
}

/** Files with pages on which nothing can be found, such as scans that nobody has read. */
export function filesWithoutWords({ files }: Catalogue): SkippedFile[] {
  return files.flatMap(({ name, pages }) => {
    const count = pages.filter((page) => page === "").length;
    return count > 0 ? [{ name, why: `${count} of ${countText(pages.length, "page")}` }] : [];
  });
}

/** The pages on which the words stand one after another. */
export function searchCatalogue({ files }: Catalogue, query: string): CatalogueHit[] {
  const phrase = normalWords(query.slice(0, CATALOG_LIMITS.query));
  const hits: CatalogueHit[] = [];
  if (phrase === "") return hits;
  let room: number = CATALOG_LIMITS.hits;
  for (const { name, pages } of files) {
    const found: CataloguePage[] = [];
    for (const [index, text] of pages.entries()) {
      if (found.length === room) break;
      const places = placesOf(phrase, text);
      if (places.length > 0) {
        found.push({ page: index + 1, count: places.length, ...snippetOf(text, places[0]!, phrase) });
      }
    }
    if (found.length > 0) hits.push({ name, pages: found });
    room -= found.length;
    if (room === 0) break;
  }
  return hits;
}

function placesOf(phrase: string, text: string): number[] {
  const places: number[] = [];
  for (let at = text.indexOf(phrase); at >= 0; at = text.indexOf(phrase, at + 1)) {
    const end = at + phrase.length;
    if ((at === 0 || text[at - 1] === " ") && (end === text.length || text[end] === " ")) places.push(at);
  }
  return places;
}

/** Cut between words. */
function snippetOf(text: string, at: number, match: string) {
  const { snippet } = CATALOG_LIMITS;
  let before = text.slice(0, at);
  if (before.length > snippet) {
    before = before.slice(-snippet);
    before = before.slice(before.indexOf(" ") + 1);
  }
  let after = text.slice(at + match.length);
  if (after.length > snippet) {
    after = after.slice(0, snippet);
    if (after.includes(" ")) after = after.slice(0, after.lastIndexOf(" "));
  }
  return { at, before, match, after };
}
