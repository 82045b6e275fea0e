/*
 * Runs the search for Bates numbers and keeps its state in a store that outlives the panel. A
 * search takes the typed query, the drawing in front and the added files, writes its progress to
 * the store and then the result, together with the files and the drawing it belongs to, from which
 * a chosen hit is opened. One run is current at a time: starting another or stopping aborts it,
 * and an aborted run writes nothing more.
 */
import { settledBytes } from "@app/commands/pages/command-frame/changeDrawing";
import { findTabOf } from "@app/drawings/tabs/pickedFile";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { Store } from "@app/state/store";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { type AddedFile, withAdded } from "../added-files/addedFiles";
import { openFoundPage } from "../added-files/openFoundPage";
import { BATES_LIMITS, parseBatesQuery } from "./batesNumbers";
import { type BatesSearchResult, searchBatesNumbers, type TextStore } from "./searchBatesNumbers";

/** What was found, with what it was found in: the list of files may change afterwards. */
interface FoundNumbers extends BatesSearchResult {
  readonly files: readonly AddedFile[];
  readonly drawing: Drawing | null;
}

interface BatesSearchState {
  readonly query: string;
  readonly files: readonly AddedFile[];
  /** What is being done; null while nothing is. */
  readonly busy: string | null;
  readonly found: FoundNumbers | null;
  /** A sentence. */
  readonly error: string | null;
  /** The place among the results; -1 for none. */
  readonly selected: number;
}

const NOTHING_FOUND = { found: null, error: null, selected: -1 } as const;

/** Lives as long as the page, so that closing the panel loses no list of files. */
export const batesSearchStore = new Store<BatesSearchState>({ query: "", files: [], busy: null, ...NOTHING_FOUND });

let run: AbortController | null = null;

export async function findBatesNumbers(ignoresNames = false): Promise<void> {
  const { query: typed, files } = batesSearchStore.get();
  // Comes before the query is checked, so even a refused query ends the search that was going on.
  stopBatesSearch();
  const refuse = (error: string) => batesSearchStore.set({ ...NOTHING_FOUND, error });
  const query = parseBatesQuery(typed);
  if (!query) return refuse("Type a Bates number such as ABC000012, or a range such as ABC000012-ABC000020.");
  const drawing = frontDrawing();
  if (!drawing && files.length === 0) return refuse("Add some PDFs or a folder first.");

  const thisRun = new AbortController();
  run = thisRun;
  const { signal } = thisRun;
  // This run writes to the store only through here. Once it is aborted, its late progress, result,
  // error and the reset of busy are all dropped, so they can't overwrite what a newer run shows.
  const show = (change: Partial<BatesSearchState>) => {
    if (!signal.aborted) batesSearchStore.set(change);
  };
  show({ ...NOTHING_FOUND, busy: "Searching" });
  try {
    const current = drawing && {
      bytes: await contentOf(drawing),
      name: drawing.name,
      isFrom: async (file: File) => (await findTabOf(file, (tab) => tab.drawing === drawing)) !== null,
    };
    // Getting the bytes takes time, and settledBytes isn't told which drawing is meant. If another
    // came to the front meanwhile, its bytes could be searched under the first one's name, so the
    // run ends with the general error instead.
    if (drawing !== frontDrawing()) throw new Error("Another drawing came to the front.");
    const onProgress = (name: string) => show({ busy: `Searching ${name}` });
    const options = { signal, ignoresNames };
    const result = await searchBatesNumbers(query, current, files, onProgress, savedIndex(files), options);
    show({ found: { ...result, files, drawing } });
  } catch (error) {
    if (!signal.aborted) console.warn("The search for Bates numbers failed:", error);
    show({ error: "The search could not finish." });
  } finally {
    show({ busy: null });
    // A newer run may have put its own controller here by now; clearing that would leave
    // stopBatesSearch nothing to abort.
    if (run === thisRun) run = null;
  }
}

/** One that is read by ranges may be bigger than the memory. */
async function contentOf({ bytes, file }: Drawing): Promise<Uint8Array | BlobLike> {
  return bytes === null && file ? file : settledBytes();
}

/** The desktop keeps one for each folder, which it knows by a file in it. */
function savedIndex([first]: readonly AddedFile[]): TextStore | null {
  // In a browser, or with no files added, there is no index, and the search gets null.
  const index = window.quorvelDesktop?.batesIndex;
  if (!index || !first) return null;
  return { load: () => index.load(first.file), save: (text) => index.save(first.file, text) };
}

export function stopBatesSearch(): void {
  run?.abort();
  run = null;
  // The aborted run can no longer reset this itself, as its writes are dropped.
  batesSearchStore.set({ busy: null });
}

export function addBatesFiles(added: readonly AddedFile[]): void {
  const before = batesSearchStore.get().files;
  // Asks for one file more than may stay, to notice that some are cut: 150 files and 60 new PDFs
  // give 201, so the first 200 are kept and the error is set. Repeated files are dropped before
  // the cut and don't count.
  const files = withAdded(before, added, BATES_LIMITS.files + 1);
  const isTooMany = files.length > BATES_LIMITS.files;
  const error = isTooMany ? `Only the first ${BATES_LIMITS.files} files were added.` : null;
  batesSearchStore.set({ ...NOTHING_FOUND, files: files.slice(0, BATES_LIMITS.files), error });
}

export function clearBatesFiles(): void {
  batesSearchStore.set({ ...NOTHING_FOUND, files: [] });
}

export function chooseBatesHit(index: number): void {
  const { found } = batesSearchStore.get();
  const hit = found?.results[index];
  if (!found || !hit) return;
  batesSearchStore.set({ selected: index });
  // A file number below 0 means the drawing that was searched; the others are places in the list
  // kept with the result, not in the store's present one.
  const source = hit.file < 0 ? found.drawing : found.files[hit.file];
  if (source) void openFoundPage(source, hit.page, hit.token);
}
