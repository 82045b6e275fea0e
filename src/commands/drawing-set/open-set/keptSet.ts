import { hasEnded, thisPage } from "@app/drawings/drafts/openPages";
import { notePickedFile } from "@app/drawings/tabs/pickedFile";
import { matchSetEntries } from "@app/model/drawing-set/set-file/setEditing";
import type { SetFile } from "@app/model/drawing-set/set-file/setFile";
import { readSetFile, writeSetFile } from "@app/model/drawing-set/set-file/setFileFormat";
import { namesText } from "@app/model/wording";
import { askUntilAnswered } from "@app/state/app-store/toasts";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { showLeftPanel } from "@app/state/sidePanels";
import { unfinishedWorkStore } from "@app/state/unfinishedWork";
import type { DrawingTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { FileToken } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { drawingSetState, drawingSetStore, isSetEdited, noteSetEdited, SetMember, showDrawingSet } from "./openSet";
import { pickMissingSetFiles } from "./picking";
import { DrawingFromBefore, DrawingInLibrary, type SetDrawing, tokenOfSetDrawing } from "./setDrawings";
import { afterOthers, takeInTabs } from "./visiting";

/** In the window's own storage, where a browser's page has no shell: it outlives the page, and no other window sees it. */
const KEPT = "quorvel-markup.set";
const KEEP_MS = 300;
const MOST_NAMED = 5;

/** What is noted of the open set. */
interface SetNote {
  readonly set: SetFile;
  readonly isEdited: boolean;
  /** The page that noted it. */
  readonly page: string | null;
  /** One for each entry; null for a drawing that the library doesn't have. */
  readonly library: readonly (DrawingInLibrary | null)[];
}

interface FoundSet extends SetNote {
  /** One for each entry; null for a drawing that can't be opened again. */
  readonly files: readonly (SetDrawing | null)[];
}

/**
 * For start-up, once drawings can be opened: brings back the set that was open when the application or its page ended, and
 * from now on notes the one that is open.
 */
export async function bringBackSet(): Promise<void> {
  const desktop = window.quorvelDesktop;
  try {
    const found = await (desktop ? setFromShell(desktop) : setOfWindow());
    if (found && !drawingSetState().set) await showAgain(found);
  } finally {
    followSet(desktop);
  }
}

async function setFromShell(desktop: QuorvelDesktop): Promise<FoundSet | null> {
  const kept = await desktop.keptSet();
  const note = kept && readNote(kept.text);
  if (!note) return null;
  const files = kept.files.map((file) => file && new DrawingFromBefore(desktop, file.name, file.token));
  return { ...note, files };
}

/** A browser can open only what its library has, and unsaved drawings, which are there by now. */
async function setOfWindow(): Promise<FoundSet | null> {
  const note = readNote(sessionStorage.getItem(KEPT));
  // A duplicated window has the other's storage, too. The set is still the other's.
  if (!note || (note.page !== null && !(await hasEnded(note.page)))) return null;
  const drawings = viewerStore.get().tabs.tabs.flatMap(({ name, drawing }) => {
    const { disk } = drawing;
    return disk ? [{ name, size: disk.bytes.length, drawing }] : [];
  });
  const files = matchSetEntries(note.set, drawings).map((index, entry) => {
    if (note.library[entry]) return note.library[entry];
    return drawings[index] ? fileOf(drawings[index]) : null;
  });
  return { ...note, files };
}

/** The drawing's tab is found by it. */
function fileOf({ name, drawing }: Pick<DrawingTab, "name" | "drawing">): File {
  const file = new File([drawing.disk!.bytes as BlobPart], name, { type: "application/pdf" });
  notePickedFile(drawing, file);
  return file;
}

function readNote(text: string | null): SetNote | null {
  const note = parseJson(text);
  if (!isPlainObject(note)) return null;
  const { setFile, isEdited, page, library } = note;
  const read = readSetFile(parseJson(typeof setFile === "string" ? setFile : null));
  if (!read.ok) return null;
  return {
    set: read.set,
    isEdited: isEdited === true,
    page: typeof page === "string" ? page : null,
    library: Array.isArray(library) ? library.map(readLibraryFile) : [],
  };
}

function readLibraryFile(file: unknown): DrawingInLibrary | null {
  if (!isPlainObject(file)) return null;
  const { id, name } = file;
  return typeof id === "string" && typeof name === "string" ? new DrawingInLibrary(id, name) : null;
}

async function showAgain({ set, files, isEdited }: FoundSet): Promise<void> {
  const members = set.entries.map((_, index) => new SetMember(files[index] ?? null));
  showDrawingSet(set, members);
  if (isEdited) noteSetEdited();
  showLeftPanel("thumbnails");
  const missing = set.entries.filter((_, index) => !members[index]!.file);
  if (missing.length > 0) askForMissing(missing.map(({ path }) => path));
  await engineInFront().settleBackgroundWork("reading"); // the library knows its drawings by then
  await afterOthers(takeInTabs);
}

function askForMissing(paths: readonly string[]): void {
  const more = paths.length - MOST_NAMED;
  const names = namesText([...paths.slice(0, MOST_NAMED), ...(more > 0 ? [`${more} more`] : [])]);
  const end = askUntilAnswered(`Your set is back, but these could not be opened again: ${names}.`, "Find them?", [
    { label: "Find files", run: pickMissingSetFiles },
    { label: "Not now", run: () => {} },
  ]);
  const stop = drawingSetStore.subscribe(() => {
    if (drawingSetState().members.some(({ file }) => !file)) return;
    stop();
    end();
  });
}

function followSet(desktop: QuorvelDesktop | undefined): void {
  const { run } = new WorkQueue();
  let kept: string | null = null;
  let isDue = false;
  const tokens = new WeakMap<SetDrawing, Promise<FileToken | null>>();
  const tokenOf = (file: SetDrawing) => {
    const token = tokens.get(file) ?? tokenOfSetDrawing(file);
    tokens.set(file, token);
    return token;
  };
  const keep = async () => {
    isDue = false;
    const { set, members } = drawingSetState();
    const library = members.map(({ file }) =>
      file instanceof DrawingInLibrary ? { id: file.id, name: file.name } : null,
    );
    const note = { setFile: set && writeSetFile(set), isEdited: isSetEdited(), page: await thisPage(), library };
    const text = set && JSON.stringify(note);
    const files = await Promise.all(members.map(({ file }) => (desktop && file ? tokenOf(file) : null)));
    const now = [text, ...files].join("\n");
    if (now === kept) return;
    kept = now;
    if (desktop) desktop.keepSet(text, files);
    else if (text) sessionStorage.setItem(KEPT, text);
    else sessionStorage.removeItem(KEPT);
  };
  const keepSoon = () => {
    if (isDue) return;
    isDue = true;
    setTimeout(() => {
      run(keep).catch((error) => console.warn("The open set could not be noted:", error));
    }, KEEP_MS);
  };
  drawingSetStore.subscribe(keepSoon);
  unfinishedWorkStore.subscribe(keepSoon); // where it is told whether the set is in a file
  keepSoon();
}
