/** Reads the scanned pages of the drawing in front, so that the search finds their words. The drawing stays as it is. */

import { findPagesWithoutText, knownPagesWithoutText } from "@app/commands/ocr/ocrPages";
import { settledBytes } from "@app/commands/pages/command-frame/changeDrawing";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { scannedPageHooks } from "@app/state/engine-access/hooks/commandHooks";
import { Store } from "@app/state/store";
import { messageOf } from "@quorvel/core/messageOf";
import { OcrPageQueue, type OcrQueueProgress } from "./pageQueue";
import { ScannedTextStore } from "./scannedText";

interface ScannedPagesState {
  /** Null before the first run. */
  readonly progress: OcrQueueProgress | null;
  /** Grows with every page that was read. */
  readonly version: number;
  /** A sentence. */
  readonly error: string | null;
}

/**
 * Leaves out the version, which must go on growing when the rest is reset. Were it to start again
 * at 0, a list that remembers the same number would keep its old hits.
 */
const NOTHING_READ = { progress: null, error: null } as const;

export const scannedPagesStore = new Store<ScannedPagesState>({ ...NOTHING_READ, version: 0 });
export const scannedTexts = new ScannedTextStore();

/** One run at a time. */
let run: { readonly queue: OcrPageQueue | null; readonly stop: AbortController } | null = null;

/** Whose pages were read last. */
let owner: Drawing | null = null;

/**
 * Finds the pages to read, makes sure of the drawing and its bytes, then lets the queue read. The
 * signal is checked after the waits, because another drawing may have come to the front meanwhile.
 */
export async function ocrScannedPages(): Promise<void> {
  if (run) return;
  const stop = new AbortController();
  // Set before the first await, so that a second call returns at once. The queue follows when the
  // pages are known.
  run = { queue: null, stop };
  const { signal } = stop;
  try {
    const drawing = frontDrawing();
    await findPagesWithoutText();
    if (signal.aborted) return;
    const { pages: sheets, phase } = { ...appStore.get().doc };
    // If the pages without text aren't known, all pages are read.
    const pages = knownPagesWithoutText() ?? sheets.map(({ number }) => number);
    if (!drawing || phase !== "ready" || pages.length === 0) {
      showToast("Every page already has text.");
      return;
    }
    const bytes = await settledBytes();
    // Both must still hold: the same drawing in front, and the same bytes in its engine. Page
    // numbers and ids would no longer fit the copy being read otherwise.
    const isUnchanged = () => frontDrawing() === drawing && engineFor(drawing).isDocumentBytes(bytes);
    if (signal.aborted) return;
    if (!isUnchanged()) {
      scannedPagesStore.set({ error: "The drawing changed while OCR was starting. Try again." });
      return;
    }
    // The texts of an earlier run are dropped here and not sooner, so a start that fails the
    // checks above leaves them in place.
    owner = drawing;
    scannedTexts.clear();
    const queue = new OcrPageQueue(pages, appStore.get().page, (progress) => {
      // After an abort the store has already been reset for another drawing, and late progress
      // would bring the old run back.
      if (!signal.aborted) scannedPagesStore.set({ progress });
    });
    run = { queue, stop };
    // The queue itself says it is running once it starts, but the document and the OCR engine are
    // loaded before that.
    scannedPagesStore.set({ error: null, progress: { ...queue.progress, running: true } });
    await readPages({ queue, bytes, pageIds: drawing.pageIds, isUnchanged, signal });
    const { done, failed, total } = queue.progress;
    // A stopped run leaves pages over, so done and failed stay below the total and no toast
    // appears.
    if (!signal.aborted && done + failed === total) showToast(`OCR finished: ${countText(done, "page")} read.`);
  } catch (error) {
    if (signal.aborted) return;
    const reason = messageOf(error);
    scannedPagesStore.set(({ progress }) => ({
      error: `OCR failed: ${reason}`,
      progress: progress && { ...progress, running: false },
    }));
  } finally {
    // A change of drawing clears run early, and a new run may have begun since; that one must
    // stay.
    if (run?.stop === stop) run = null;
  }
}

interface PagesToRead {
  readonly queue: OcrPageQueue;
  readonly bytes: Uint8Array;
  readonly pageIds: readonly string[];
  readonly isUnchanged: () => boolean;
  readonly signal: AbortSignal;
}

async function readPages({ queue, bytes, pageIds, isUnchanged, signal }: PagesToRead): Promise<void> {
  // Loaded when a run needs them, not with the panel.
  const [{ openPlainDocument }, { startOcrEngine, ocrReadPage }] = await Promise.all([
    import("@quorvel/viewer/document/opening/plainDocument"),
    import("@quorvel/text/ocr/engine"),
  ]);
  const { document, close } = await openPlainDocument(bytes);
  // The queue picks the page nearest to the current one next, so it follows the person through the
  // drawing.
  const stopFollowing = appStore.subscribe(() => queue.setCurrent(appStore.get().page));
  try {
    const engine = await startOcrEngine("eng", { signal });
    try {
      await queue.start(async (number) => {
        if (signal.aborted || !isUnchanged()) {
          // Cancelled before the throw: the queue then stops without counting this page as failed.
          queue.cancel();
          if (!signal.aborted) scannedPagesStore.set({ error: "The drawing changed, so OCR was stopped. Try again." });
          throw new Error("the drawing has changed");
        }
        const page = await document.getPage(number);
        try {
          const words = await ocrReadPage(page, engine);
          if (signal.aborted) return;
          if (!isUnchanged()) throw new Error("the drawing has changed"); // its words may have been redacted meanwhile
          // Page numbers count from 1 and the ids from 0. Words that a space follows stay on the
          // line, others end it: "FIRE" with a space and "DOOR" without give "FIRE DOOR" and a
          // line break.
          scannedTexts.set(pageIds[number - 1]!, words.map(({ text, space }) => text + (space ? " " : "\n")).join(""));
          // Has the open list search again, now with this page.
          scannedPagesStore.set(({ version }) => ({ version: version + 1 }));
        } finally {
          page.cleanup();
        }
      });
    } finally {
      await engine.end();
    }
  } finally {
    stopFollowing();
    await close();
  }
}

/** The page in hand is still read. */
export function stopScannedPages(): void {
  // The signal isn't aborted, so the words of that page are still stored.
  run?.queue?.cancel();
}

// Lets commands drop the texts of given pages; the new version takes their hits off the list.
scannedPageHooks.forgetPages = (pageIds) => {
  scannedTexts.forget(pageIds);
  scannedPagesStore.set(({ version }) => ({ version: version + 1 }));
};

// What was read belongs to its drawing. For a moment none is in front while its own pages change.
onFrontChange(({ drawing }) => {
  if (!drawing || !owner || drawing === owner) return;
  if (scannedPagesStore.get().progress?.running) showToast("OCR stopped, since its drawing is no longer in front");
  // The abort keeps the old run from writing to the store, and the cancel ends its queue.
  run?.stop.abort();
  run?.queue?.cancel();
  // Cleared at once, so that the new drawing can be read before the old run has wound down.
  run = null;
  owner = null;
  scannedTexts.clear();
  scannedPagesStore.set(({ version }) => ({ ...NOTHING_READ, version: version + 1 }));
});
