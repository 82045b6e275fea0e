/*
 * Runs the search for words in the added files and holds its state for the panel. A search gives
 * each file a name of its own, brings the catalogue up to date with `buildCatalogue`, looks for
 * the query in it and puts the outcome into the store. One search runs at a time: `run` holds its
 * controller, and a new search or a stop aborts it. A change to the list of files clears the
 * results, which belong to the earlier list.
 */
import { readFileBytes } from "@app/state/app-store/fileReading";
import { Store } from "@app/state/store";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { type AddedFile, factsOf, withAdded } from "../added-files/addedFiles";
import { openFoundPage } from "../added-files/openFoundPage";
import type { SkippedFile } from "../added-files/SkippedFiles";
import { type FileFacts, isPathWithin } from "../added-files/savedFiles";
import { readPageTexts } from "../bates/pageTexts";
import { buildCatalogue, CATALOG_LIMITS, type CatalogueHit, filesWithoutWords, searchCatalogue } from "./catalogue";
import { catalogueStore } from "./catalogueStore";

/**
 * Keeps the query and files of its own search, so that a hit opens rightly even after something
 * else was typed.
 */
interface FoundWords {
  readonly hits: readonly CatalogueHit[];
  readonly skipped: readonly SkippedFile[];
  /** Searched, but for pages that have no text. */
  readonly wordless: readonly SkippedFile[];
  /** As it was asked for. */
  readonly query: string;
  /** By their names in the catalogue. */
  readonly files: ReadonlyMap<string, AddedFile>;
}

interface CatalogueSearchState {
  readonly query: string;
  readonly files: readonly AddedFile[];
  /** What is being done; null while nothing is. */
  readonly busy: string | null;
  readonly found: FoundWords | null;
  readonly message: string | null;
  /** A sentence. */
  readonly error: string | null;
  /**
   * The name is a key of `found.files`, which may differ from the name of the file.
   */
  readonly selected: { readonly name: string; readonly page: PageNumber } | null;
}

/**
 * Spread wherever old results no longer apply. `busy` isn't among them and has to be set apart.
 */
const NOTHING_FOUND = { found: null, message: null, error: null, selected: null } as const;

/** Lives as long as the page, so that closing the panel loses no list of files. */
export const catalogueSearchStore = new Store<CatalogueSearchState>({
  query: "",
  files: [],
  busy: null,
  ...NOTHING_FOUND,
});

/**
 * Null while no search is running.
 */
let run: AbortController | null = null;

export async function findInCatalogue(): Promise<void> {
  const { query, files } = catalogueSearchStore.get();
  stopCatalogue();
  if (files.length === 0) {
    catalogueSearchStore.set({ ...NOTHING_FOUND, message: "Add some PDFs or a folder first." });
    return;
  }
  const thisRun = new AbortController();
  run = thisRun;
  const { signal } = thisRun;
  // A search that was stopped writes nothing more, so it can't overwrite the state of the one that
  // followed it.
  const show = (change: Partial<CatalogueSearchState>) => {
    if (!signal.aborted) catalogueSearchStore.set(change);
  };
  show({ ...NOTHING_FOUND, busy: "Reading" });
  try {
    const named = namedFiles(files);
    // The unique name has to come after the facts, to replace theirs: the catalogue is keyed by
    // it, and `readPages` gets back to the file through it.
    const entries = [...named].map(([name, file]) => ({ ...factsOf(file), name }));
    const readPages = async ({ name }: FileFacts) => {
      const bytes = await readFileBytes(named.get(name)!.file);
      // A new budget for each file, because reading uses it up; a shared one would leave later
      // files with fewer pages.
      const { pages } = await readPageTexts(bytes, { pages: CATALOG_LIMITS.pagesPerFile }, signal);
      return pages.map(({ spaced }) => spaced);
    };
    const onProgress = (name: string) => show({ busy: `Reading ${name}` });
    const built = await buildCatalogue(entries, readPages, catalogueStore(files), onProgress, signal);
    const { catalog, read, reused, skipped } = built;
    const left = skipped.length > 0 ? `, ${skipped.length} skipped` : "";
    // The message adds up, as every file in the catalogue was either read or reused: "12 files, 3
    // read, 9 from the saved catalog, 1 skipped". Skipped files aren't among the 12.
    show({
      found: {
        hits: searchCatalogue(catalog, query),
        skipped,
        wordless: filesWithoutWords(catalog),
        query,
        files: named,
      },
      message: `${catalog.files.length} files, ${read} read, ${reused} from the saved catalog${left}`,
    });
  } catch (error) {
    // A stop also ends up here, but it is no failure: nothing is logged, and `show` does nothing.
    if (!signal.aborted) console.warn("Building the catalog failed:", error);
    show({ error: "The catalog could not be built." });
  } finally {
    show({ busy: null });
    // A newer search may have put its own controller here by now, and that one must stay.
    if (run === thisRun) run = null;
  }
}

/** Each file under a name of its own that the catalogue takes: files from different folders may be called the same. */
function namedFiles(files: readonly AddedFile[]): Map<string, AddedFile> {
  const named = new Map<string, AddedFile>();
  // A path that `isPathWithin` refuses gives way to the bare file name. Backslashes and control
  // characters become "_".
  for (const added of files) {
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for
    const plain = (isPathWithin(added.path) ? added.path : added.file.name).replace(/[\\\u0000-\u001f]/g, "_");
    let name = plain;
    // A second "Plan.pdf" becomes "Plan (2).pdf" and a third "Plan (3).pdf"; `$&` puts the ending
    // back as it was spelled. The first in the list keeps its name, so the order of the files
    // decides.
    for (let count = 2; named.has(name); count++) name = plain.replace(/\.pdf$/i, ` (${count})$&`);
    named.set(name, added);
  }
  return named;
}

/**
 * Clears `busy` itself, because the aborted search can no longer do so. Does no harm when nothing
 * is running.
 */
export function stopCatalogue(): void {
  run?.abort();
  run = null;
  catalogueSearchStore.set({ busy: null });
}

export function addCatalogueFiles(added: readonly AddedFile[]): void {
  // Asks for one file more than the limit, so that a list that is too long can be told from one
  // that is just full. The extra file is cut off below.
  const files = withAdded(catalogueSearchStore.get().files, added, CATALOG_LIMITS.files + 1);
  const isTooMany = files.length > CATALOG_LIMITS.files;
  const message = isTooMany ? `Only the first ${CATALOG_LIMITS.files} files were added.` : null;
  catalogueSearchStore.set({ ...NOTHING_FOUND, files: files.slice(0, CATALOG_LIMITS.files), message });
}

export function clearCatalogueFiles(): void {
  catalogueSearchStore.set({ ...NOTHING_FOUND, files: [] });
}

export function chooseCatalogueHit(name: string, page: PageNumber): void {
  const { found } = catalogueSearchStore.get();
  // Looked up among the files of that search, not in the present list.
  const added = found?.files.get(name);
  if (!found || !added) return;
  // The hit is marked at once, without waiting for the file to open.
  catalogueSearchStore.set({ selected: { name, page } });
  void openFoundPage(added, page, found.query);
}
