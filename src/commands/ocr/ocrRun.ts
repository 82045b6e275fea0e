/** Reads the text of scanned pages and writes it into the drawing. */

import { runContentCommand } from "@app/commands/content/contentCommands";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { untilFinished } from "@app/state/unfinishedWork";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { OcrWord } from "@quorvel/text/ocr/textLayer";
import { recordStep } from "../document-tools/action-lists/recorder";
import { settledBytes } from "../pages/command-frame/changeDrawing";
import { pageCount } from "../pages/command-frame/op";
import { findPagesWithoutText, ocrPageList } from "./ocrPages";
import { NOTHING_LISTED, type OcrPageProgress, ocrStore } from "./ocrStore";
import { reviewListOf, type WordsByPage } from "./reviewList";

export const OCR_LANGUAGES = [{ code: "eng", label: "English" }] as const;

export const DRAWING_CHANGED = "The drawing changed while OCR was reading it. Run OCR again.";

/** One run, or one check of the saved text: what it has read is only true of these bytes. */
interface Reading {
  readonly drawing: Drawing;
  readonly stop: AbortController;
  bytes: Uint8Array | null;
}

/** The last one. */
let reading: Reading | null = null;

/** Whether the drawing in front is still what was read. */
export function isReadDrawingInFront(): boolean {
  return (
    reading?.bytes != null &&
    frontDrawing() === reading.drawing &&
    engineFor(reading.drawing).isDocumentBytes(reading.bytes)
  );
}

interface ReadingInput {
  readonly signal: AbortSignal;
  readonly bytes: Uint8Array;
  /** From 1. */
  readonly pages: readonly PageNumber[];
}

/**
 * Does work on the pages that the dialog has chosen, one at a time. The work stops by itself once its signal is aborted;
 * whatever else fails becomes the dialog's error.
 */
export async function readChosenPages(failed: string, work: (input: ReadingInput) => Promise<void>): Promise<void> {
  const { running, choice, area, spec } = ocrStore.get();
  if (running) return;
  const drawing = frontDrawing();
  if (!drawing) return ocrStore.set({ error: "No drawing is open." });
  if (choice === "area" && !area) return ocrStore.set({ error: "Draw the area first." });
  const page = choice === "area" && area ? area.page + 1 : appStore.get().page;
  const chosen = ocrPageList(choice, { page, pageCount: pageCount(), typed: spec });
  if ("message" in chosen) return ocrStore.set({ error: chosen.message });

  const current: Reading = { drawing, stop: new AbortController(), bytes: null };
  const { signal } = current.stop;
  reading = current;
  ocrStore.set({ running: true, error: null, progress: [], ...NOTHING_LISTED });
  try {
    const bytes = await settledBytes();
    if (signal.aborted) return;
    current.bytes = bytes;
    if (!isReadDrawingInFront()) throw new ReadingError(DRAWING_CHANGED);
    await work({ signal, bytes, pages: chosen.pages });
  } catch (error) {
    if (signal.aborted) return;
    const reason = messageOf(error);
    ocrStore.set(({ progress }) => ({
      error: error instanceof ReadingError ? reason : `${failed}: ${reason}`,
      progress: progress.map((row) => (row.state === "reading" ? { page: row.page, state: "failed" } : row)),
    }));
  } finally {
    if (!signal.aborted) ocrStore.set({ running: false });
  }
}

/** Its message is a whole sentence. */
class ReadingError extends Error {}

export function cancelOcr(): void {
  if (!ocrStore.get().running || !reading) return;
  reading.stop.abort();
  ocrStore.set(({ progress }) => ({
    running: false,
    progress: progress.map((row) =>
      row.state === "waiting" || row.state === "reading" ? { page: row.page, state: "cancelled" } : row,
    ),
  }));
}

/** Reads the chosen pages. The words are written at once, or listed for checking when the person wants that. */
export async function runOcr(): Promise<void> {
  const toWrite: WordsByPage[] = [];
  await readChosenPages("OCR failed", async (input) => {
    const found = await untilFinished("OCR", () => recognisePages(input));
    if (input.signal.aborted) return;
    if (![...found.values()].some((words) => words.length > 0)) showToast("No words were found.");
    else if (ocrStore.get().review) ocrStore.set({ listed: reviewListOf(found), edits: new Map() });
    else toWrite.push(found);
  });
  for (const words of toWrite) await writeOcrWords(words);
}

async function recognisePages({ signal, bytes, pages }: ReadingInput): Promise<WordsByPage> {
  const { lang, layout, choice, area } = ocrStore.get();
  const language = OCR_LANGUAGES.find(({ code }) => code === lang)?.code ?? "eng";
  const found = new Map<PageIndex, readonly OcrWord[]>();
  let current: PageNumber | null = null;
  const show = (page: PageNumber, row: Omit<OcrPageProgress, "page">) => {
    if (signal.aborted) return;
    ocrStore.set(({ progress }) => ({
      progress: progress.map((shown) => (shown.page === page ? { page, ...row } : shown)),
    }));
  };
  ocrStore.set({ progress: pages.map((page) => ({ page, state: "waiting" })) });

  const [{ openPlainDocument }, { startOcrEngine, ocrReadPage }] = await Promise.all([
    import("@quorvel/viewer/document/opening/plainDocument"),
    import("@quorvel/text/ocr/engine"),
  ]);
  const { document, close } = await openPlainDocument(bytes);
  try {
    const onProgress = (share: number) => {
      if (current !== null) show(current, { state: "reading", pct: Math.round(100 * share) });
    };
    const engine = await startOcrEngine(language, { signal, onProgress });
    try {
      for (const number of pages) {
        if (signal.aborted) break;
        const start = performance.now();
        show(number, { state: "reading", pct: 0 });
        current = number;
        const page = await document.getPage(number);
        try {
          const words = await ocrReadPage(page, engine, { area: choice === "area" ? area : null, layout });
          found.set(number - 1, words);
          current = null;
          show(number, { state: "done", pct: 100, words: words.length, ms: Math.round(performance.now() - start) });
        } finally {
          page.cleanup();
        }
      }
    } finally {
      await engine.end();
    }
  } finally {
    await close();
  }
  return found;
}

/**
 * Writes words over the pages that they were read on, as one step that can be undone. When that fails they are listed, so
 * that they can be saved without being read again.
 */
export async function writeOcrWords(words: WordsByPage): Promise<void> {
  if (!isReadDrawingInFront()) return ocrStore.set({ ...NOTHING_LISTED, error: DRAWING_CHANGED });
  if (![...words.values()].some((onPage) => onPage.length > 0)) {
    ocrStore.set(NOTHING_LISTED);
    showToast("No words to write.");
    return;
  }
  const counts: number[] = [];
  const missing = new Map<PageIndex, readonly OcrWord[]>();
  const isAnyMissing = () => [...missing.values()].some((onPage) => onPage.length > 0);
  const edit = async (document: PDFDocument) => {
    const { ocrLayerFont, writeOcrTextLayer } = await import("@quorvel/text/ocr/textLayer");
    const font = ocrLayerFont(document);
    for (const [page, onPage] of missing) counts.push(writeOcrTextLayer(document, page, onPage, font));
    if (!counts.some((count) => count > 0)) throw new Error("none of the words has letters that can be written");
  };
  const isWritten = await changeOcrText("OCR", edit, async (document) => {
    const { wordsToAdd } = await import("@quorvel/text/ocr/textLayer");
    for (const [page, onPage] of words) missing.set(page, wordsToAdd(document, page, onPage));
    return isAnyMissing() ? null : "The pages already have all of their words as text.";
  });
  if (!isWritten && missing.size > 0 && !isAnyMissing()) return ocrStore.set(NOTHING_LISTED);
  if (!isWritten) {
    const listed = ocrStore.get().listed ?? reviewListOf(words);
    ocrStore.set({ listed, error: "The text was not written. The words are kept here: save them again." });
    return;
  }
  recordStep("ocr", {}, ocrStore.get().choice === "all" ? [] : ["the chosen pages"]);
  const total = counts.reduce((sum, count) => sum + count, 0);
  showToast(
    `Text added: ${countText(total, "word")} on ${countText(counts.filter((count) => count > 0).length, "page")}.`,
  );
}

/** Changes the text of the drawing that was read. Afterwards nothing is listed, and pages without text are looked for again. */
export async function changeOcrText(
  label: string,
  edit: (document: PDFDocument) => unknown,
  refusal: (document: PDFDocument) => Promise<string | null> | string | null = () => null,
): Promise<boolean> {
  ocrStore.set({ running: true, error: null });
  try {
    const refuse = (document: PDFDocument) => (isReadDrawingInFront() ? refusal(document) : DRAWING_CHANGED);
    if (!(await runContentCommand(label, edit, { refuse }))) return false;
    ocrStore.set({ noText: null, scannedFor: null, ...NOTHING_LISTED });
    void findPagesWithoutText();
    return true;
  } finally {
    ocrStore.set({ running: false });
  }
}

let lastInFront = frontDrawing();

// What was chosen, read or typed for one drawing is of no use for another. None is in front for a moment while pages change.
onFrontChange(({ drawing }) => {
  if (!drawing || drawing === lastInFront) return;
  lastInFront = drawing;
  if (ocrStore.get().running) showToast("OCR stopped, since its drawing is no longer in front");
  cancelOcr();
  reading = null;
  ocrStore.set({ open: false, picking: false, error: null, progress: [], area: null, ...NOTHING_LISTED });
});
