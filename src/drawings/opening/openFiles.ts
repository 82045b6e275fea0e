import { isPdfFile } from "@app/model/pdfFiles";
import { appStore } from "@app/state/app-store/appStore";
import { rememberFile } from "@app/state/app-store/drawingNames";
import { canBeHeld, readFileBytes } from "@app/state/app-store/fileReading";
import { askUntilAnswered, showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Turn } from "@app/state/drawing/turns";
import { currentAdapter, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { desktopHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { OpenOptions, Preview } from "@app/state/engine-access/operations/lifecycle";
import { needsPasswordText } from "@app/state/engine-access/passwordPrompt";
import { MAX_TABS } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { wait } from "@quorvel/core/events/wait";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { LAZY_OPEN_MIN_BYTES } from "@quorvel/viewer/rendering/memoryBudget";
import { endsOfFile } from "../drafts/draftKeys";
import { letGoOfDraftKey } from "../drafts/openPages";
import { unwantDrafts } from "../drafts/wantedDrafts";
import { openWithChangedPages } from "../save-state/changedPages";
import { draftKeyForCopy, draftKeyForOpening } from "../save-state/draftPlaces";
import { isDrawingOf, notePickedFile } from "../tabs/pickedFile";
import { type FileOrigin, type OpenRequest, openInTurn, openTogether, refuseToOpen } from "./openInTurn";
import { addPendingOpen, CLOSED, endPendingOpen } from "./pendingOpens";

/** From this size on a file's pages are shown before it has been read. */
const PREVIEW_MIN_BYTES = 16 * 1024 * 1024;

/**
 * Opens what the person picked or dropped, one drawing after another. Once they go on to something else, the others open
 * behind it.
 */
export async function openPdfFiles(files: readonly File[]): Promise<void> {
  if (files.length === 1) {
    await openPdfFile(files[0]);
    return;
  }
  const pdfs = files.filter(isPdfFile);
  const others = files.length - pdfs.length;
  if (others > 0) showToast(`${others} of the files are not PDFs and were left out.`, "error");
  // Beside open drawings fewer find room: then each that doesn't is refused by itself, and counted.
  const most = viewerStore.get().tabs.tabs.length > 0 ? pdfs.length : MAX_TABS;
  if (pdfs.length > most) {
    showToast(`Up to ${MAX_TABS} drawings can be open. The first ${MAX_TABS} were opened.`, "error");
  }
  const all = new AbortController();
  const { signal } = all;
  const staysBehind = () => signal.aborted;
  const endGroup = openTogether(signal);
  for (const [index, file] of pdfs.slice(0, most).entries()) {
    const isBehind = signal.aborted;
    const opening = openPdfFile(file, { isQueued: index > 0, staysBehind });
    if (index === 0) addPendingOpen(all); // by now the first has taken the place of what was being opened
    const isOpen = await opening;
    // One that fails leaves the drawing in front there, and the others still come.
    if (signal.reason === CLOSED || appStore.get().doc.phase === "error") break;
    const hasGivenWay = !isOpen && !isBehind && signal.aborted;
    if (hasGivenWay && canOpenBehind(file)) await openPdfFile(file, { isQueued: true, staysBehind });
    else if (hasGivenWay) tellGivenWay(file.name, isDrawingOf(file), () => void openPdfFile(file));
  }
  endGroup();
  endPendingOpen(all);
}

/** For a file that can't open behind what the person went on to. It may have unsaved markups: the offer stays till it is open. */
export function tellGivenWay(name: string, isIt: (drawing: Drawing) => boolean, open: () => void): void {
  const text = `${name} was not opened, as you went on to something else.`;
  const stop = viewerStore.subscribe(() => {
    if (!viewerStore.get().tabs.tabs.some(({ drawing }) => isIt(drawing))) return;
    stop();
    end();
  });
  const openIt = () => {
    stop();
    open();
  };
  const end = askUntilAnswered(text, "Open it?", [
    { label: "Open", run: openIt },
    { label: "Not now", run: stop },
  ]);
}

/** True when it was opened, or the desktop's shell has taken it. */
export async function openPdfFile(file: File, request: OpenRequest = {}): Promise<boolean> {
  if (!isPdfFile(file)) {
    refuseToOpen(file.name, "This is not a PDF. Pick a .pdf drawing.");
    return false;
  }
  rememberFile(file);
  if (!request.token && desktopHooks.openFile?.(file)) return true;
  return (await openFile(file, file.name, request)) !== null;
}

/** Another try of a bigger one would begin anew. */
const canOpenBehind = ({ size }: BlobLike) => size < LAZY_OPEN_MIN_BYTES;

/** Opens whatever can be read part by part in a new tab. The biggest files are never read whole. */
export async function openFile(file: BlobLike, name: string, request: OpenRequest = {}): Promise<Drawing | null> {
  const drawing = await openInTurn(name, request, (turn, signal, isBehind) =>
    openFrom(file, name, turn, signal, { ...request, isBehind }),
  );
  if (drawing && file instanceof File) notePickedFile(drawing, file);
  return drawing;
}

export async function openFrom(
  file: BlobLike,
  name: string,
  turn: Turn,
  signal: AbortSignal,
  { token, seen, isBehind = false }: Pick<OpenOptions, "token" | "seen" | "isBehind"> = {},
): Promise<Drawing> {
  const adapter = currentAdapter();
  const known = { token, seen, signal, isBehind };
  const show = () => showPreview(name, signal, () => adapter.openFilePreview(file, name, turn, { signal }));
  let preview = !isBehind && file.size >= PREVIEW_MIN_BYTES ? await show() : null;
  if ((preview || isBehind) && file.size >= LAZY_OPEN_MIN_BYTES) {
    const showAgain = async () => {
      preview = await show();
    };
    const ends = await endsOfFile(file).catch(() => null); // opening it tells what is wrong
    const draftKey = ends && (await draftKeyForOpening(name, ends, { home: token ?? "" }));
    let drawing: Drawing | null = null;
    try {
      drawing = await openByRanges(file, name, turn, { ...known, draftKey }, showAgain);
    } finally {
      if (!drawing && draftKey) letGoOfDraftKey(draftKey); // another window may have them now
    }
    if (drawing) return drawing;
  }
  if (!canBeHeld(file)) throw new Error(`${name} is larger than 1 GB, and can't be read part by part.`);
  const bytes =
    (preview && (await restOf(preview, signal))) ?? (await unlessGivenUp(readFileBytes(file), signal, UNREAD));
  return openWhole(bytes, name, turn, { ...known, adoptPreview: preview !== null });
}

/** With the pages as they were last changed, if those were kept. Null when the file has to be read whole. */
async function openByRanges(
  file: BlobLike,
  name: string,
  turn: Turn,
  options: OpenOptions & { readonly signal: AbortSignal },
  showAgain: () => Promise<void>,
): Promise<Drawing | null> {
  const adapter = currentAdapter();
  const { draftKey, signal, token } = options;
  let isShown = true;
  const openChanged = async (content: BlobLike | Uint8Array, key: string) => {
    isShown = false;
    if (content instanceof Uint8Array) return adapter.open(content, name, turn, { ...options, draftKey: key });
    await adapter.openFilePreview(content, name, turn, { signal });
    const drawing = await adapter.openLazyFile(content, name, turn, { ...options, draftKey: key });
    if (!drawing) throw new Error("it can't be read part by part");
    return drawing;
  };
  const changed = draftKey && (await openWithChangedPages(file, draftKey, Boolean(token), openChanged));
  if (changed) return changed;
  if (!isShown) await showAgain();
  return adapter.openLazyFile(file, name, turn, options);
}

/** If drafts are looked for longer, the pages are shown meanwhile: a browser whose storage is damaged takes 15 seconds. */
const MOST_HIDDEN_MS = 1000;

/**
 * One search after the other. One whose open was given up still goes on, and holds the place of its drafts then: whoever opens
 * the same file again gets them once it has ended.
 */
const { run: searchInOrder } = new WorkQueue();

/** With the pages as they were last changed, if those were kept. */
export async function openWhole(
  bytes: Uint8Array,
  name: string,
  turn: Turn,
  options: OpenOptions & { readonly signal: AbortSignal },
  origin: FileOrigin = {},
): Promise<Drawing> {
  const finding = searchInOrder(() => draftKeyFor(bytes, name, options.token, origin));
  try {
    return await openWithDrafts(bytes, name, turn, options, finding);
  } catch (error) {
    const letGo = (draftKey: string) => {
      unwantDrafts(draftKey);
      letGoOfDraftKey(draftKey); // another window may have them now
    };
    finding.then(letGo).catch(() => {});
    throw error;
  }
}

async function openWithDrafts(
  bytes: Uint8Array,
  name: string,
  turn: Turn,
  options: OpenOptions & { readonly signal: AbortSignal },
  finding: Promise<string>,
): Promise<Drawing> {
  const adapter = currentAdapter();
  const isLate = await Promise.race([finding.then(() => false), wait(MOST_HIDDEN_MS).then(() => true)]);
  const show = () =>
    adapter.openFilePreview(new Blob([bytes as Uint8Array<ArrayBuffer>]), name, turn, { signal: options.signal });
  const isHidden = !options.adoptPreview && !options.isBehind;
  const preview = isLate && isHidden ? await showPreview(name, options.signal, show) : null;
  const draftKey = await unlessGivenUp(finding, options.signal);
  if (preview) await restOf(preview, options.signal); // so that nobody is asked for its password twice
  // Pages that come back are shown at once: the person is told of them.
  const shown = { ...options, adoptPreview: false, isBehind: false };
  const changed = await openWithChangedPages(bytes, draftKey, Boolean(options.token), (copy, key) =>
    adapter.open(copy, name, turn, { ...shown, draftKey: key }),
  );
  const adoptPreview = options.adoptPreview || preview !== null;
  return changed ?? adapter.open(bytes, name, turn, { ...options, adoptPreview, draftKey });
}

async function draftKeyFor(
  bytes: Uint8Array,
  name: string,
  token: OpenOptions["token"],
  { home, keptCopy }: FileOrigin,
): Promise<string> {
  if (keptCopy) return draftKeyForCopy(keptCopy, name, bytes);
  return draftKeyForOpening(name, bytes, { home: home ?? token ?? "" });
}

const UNREAD = "The file could not be read.";

/** Shows the pages of a file that isn't read yet; null when that has to wait for the whole file. */
export async function showPreview(
  name: string,
  signal: AbortSignal,
  open: () => Promise<Preview>,
  isLocal = true,
): Promise<Preview | null> {
  try {
    const preview = await open();
    const { pages } = preview;
    appStore.set({
      doc: { phase: "preview", name, error: null, pages, ...(isLocal && { localPreview: true }) },
      page: 1,
    });
    return preview;
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof Error && error.message === needsPasswordText) throw error;
    console.warn(`${name} could not be shown part by part, so it is read whole:`, error);
    return null;
  }
}

/** Null when the file has to be read in another way. */
export async function restOf(preview: Preview, signal: AbortSignal): Promise<Uint8Array | null> {
  try {
    return await unlessGivenUp(preview.bytes(), signal);
  } catch (error) {
    signal.throwIfAborted();
    console.warn("The rest of the drawing could not be read part by part, so it is read whole:", error);
    return null;
  }
}

/** Ends at once when the open is given up; the work itself ends unseen. A failure is told by the sentence, if there is one. */
export function unlessGivenUp<Result>(work: Promise<Result>, signal: AbortSignal, sentence?: string): Promise<Result> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason);
    if (signal.aborted) giveUp();
    signal.addEventListener("abort", giveUp, { once: true });
    work
      .then(resolve, (cause) => reject(sentence ? new Error(sentence, { cause }) : cause))
      .finally(() => signal.removeEventListener("abort", giveUp));
  });
}

/** Lets the person pick drawings. */
export function openPdfDialog(): void {
  if (desktopHooks.openDialog) {
    desktopHooks.openDialog().catch((error) => reportEngineFailure("Opening a drawing", error));
    return;
  }
  const field = document.createElement("input");
  Object.assign(field, { type: "file", accept: ".pdf,application/pdf", multiple: true });
  field.addEventListener("change", () => void openPdfFiles([...(field.files ?? [])]));
  field.click();
}
