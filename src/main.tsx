import { askForDrawings } from "@app/desktop/firstDrawings";
import { nameForKey } from "@app/drawings/drafts/keyNames";
import { draftNames } from "@app/drawings/drafts/localDrafts";
import { hasLostDrawings } from "@app/drawings/lostNames";
import { browserStorage } from "@app/model/keptSetting";
import { fetchFile } from "@app/state/fetchedFile";
import { checkKeptSheet, keepSheet, showKeptSheet } from "@app/state/keptSheet";
import { servedDrawing } from "@app/ui/shell/start/servedDrawing";
import type { OpenedFile } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { wait } from "@quorvel/core/events/wait";
import { startFirstWorker } from "@quorvel/viewer/document/opening/spareWorker";
import { loadRenderer } from "@quorvel/viewer/document/renderer/loadRenderer";
import { fileNameOfUrl } from "./state/app-store/drawingNames";

/** The application's code keeps this thread busy, so it waits for the first drawing's file, and then for its sheet. */
const MOST_READING_MS = 120;
const MOST_DRAWING_MS = 400;
/** A busy computer needs longer for both: the sheet may take so many times what the page took to get there. */
const DRAWING_SHARE = 2;

interface FirstFile {
  readonly bytes: Uint8Array;
  readonly name: string;
  /** Set when the shell sent it. */
  readonly opened?: OpenedFile;
}

// The drawing is on its way, and what opens and draws it starts, before the application's own code is read. Whatever
// fails here is tried again by the first drawing, which tells what is wrong.
const useFirstWorker = startFirstWorker();
const desktop = window.quorvelDesktop;
// A wheel turned beside the sheet would enlarge the whole window, also in later runs, and no key leads back.
if (desktop) addEventListener("wheel", (event) => event.ctrlKey && event.preventDefault(), { passive: false });
const file = desktop ? shellFile(desktop) : servedFile();
const ready = desktop?.keptSheet && !hasDrafts(desktop.keptSheet.name) ? showKeptSheet(desktop) : Promise.resolve();
const renderer = ready.then(loadRenderer);
const hasWorker = renderer.then(useFirstWorker);
const opener = ready.then(() => import("@app/adapter/documents/lifecycle/bytesAhead"));
const shown = Promise.all([file, opener, renderer]).then(([first, { openFirstBytes }]) =>
  first && !hasDrafts(first.name) ? openFirstBytes(first.bytes, first.name, first.opened?.firstAnswers) : undefined,
);
shown.catch(() => {});
void Promise.all([opener, hasWorker])
  .then(([{ dropFirstBytes }, isRunning]) => isRunning || dropFirstBytes()) // the application opens them anew
  .catch(() => {});
opener.then(({ startLook }) => startLook()).catch(() => {}); // while the renderer's worker still starts
void Promise.all([file, shown])
  .then(([first, sheet]) => desktop && first?.opened && sheet && keepSheet(desktop, first.opened, sheet))
  .catch(() => {}); // the next start draws it
void Promise.allSettled([renderer, opener])
  .then(() => within(MOST_READING_MS, file))
  .then((first) => first && within(Math.max(MOST_DRAWING_MS, DRAWING_SHARE * performance.now()), shown))
  .then(startApplication);

async function startApplication(): Promise<void> {
  if (desktop) import("@app/desktop/host/wireDesktop").catch(() => {});
  const { startPage } = await import("./ui/shell/start/startPage");
  startPage();
}

function shellFile(desktop: QuorvelDesktop): Promise<FirstFile | null> {
  return new Promise((resolve) => {
    askForDrawings(desktop, (opened) => {
      checkKeptSheet(opened);
      resolve({ bytes: opened.bytes, name: opened.name, opened });
    });
    if (!desktop.opensDrawing) resolve(null);
  });
}

async function servedFile(): Promise<FirstFile | null> {
  const address = hasLostDrawings() ? null : servedDrawing();
  const bytes = address && (await fetchFile(address));
  return bytes ? { bytes, name: fileNameOfUrl(new URL(address)) } : null;
}

/** Then the drawing's pages may be others than those of its file. */
function hasDrafts(name: string): boolean {
  return draftNames(browserStorage()).has(nameForKey(name));
}

/** Undefined when it takes longer, or fails. */
function within<Result>(ms: number, work: Promise<Result>): Promise<Result | undefined> {
  return Promise.race([work.catch(() => undefined), wait(ms)]);
}
