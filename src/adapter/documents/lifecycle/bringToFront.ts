import { appStore } from "@app/state/app-store/appStore";
import { hasPageLabels, withPageLabels } from "@app/state/app-store/pageLabels";
import type { Drawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import type { Turn } from "@app/state/drawing/turns";
import { handOverTool } from "@app/state/engine-access/engineCommands";
import { draftHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { PageSearch } from "@quorvel/text/search/text-search/pageSearch";
import { afterPaint } from "@quorvel/viewer/layers/page-overlays/moments";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { Adapter } from "../../engine/adapter";
import { isPartReady, MARKUP_PARTS } from "../../engine/engineParts";
import type { OpenDrawing } from "../../engine/openDrawing";
import { createOpenDrawing } from "../../engine/openDrawingRecord";
import { startSpareWorker } from "../../engine/spareWorker";
import { slicePause } from "../../markups/exchange/incomingMarkups";
import { publishInPieces } from "../../markups/rows/publishing";
import { awaitFirstPaint } from "./awaitFirstPaint";
import { restoreBeside } from "./besideMarkups";
import { endFirstSheet, replaceFirstSheet } from "./firstSheet";
import { followGeoMeasures } from "./geoMeasures";
import { readForm } from "./publishForm";
import { sheetRecord, sheetRecords } from "./sheets";
import type { ShownFile } from "./shownFile";
import { keepStill } from "./stills";
import { budgetFor, tellOfDamage, viewerOf } from "./viewerOf";

const MANY_ROWS = 500;

/** A drawing that the renderer has open and that isn't in front yet. */
export interface ReadyDrawing extends ShownFile {
  readonly drawing: Drawing;
}

/** What the person gave up ends here, before it touches the screen: by now something else may be shown there. */
export function assertWanted(turn: Turn, signal?: AbortSignal): void {
  signal?.throwIfAborted();
  if (turn.isOver) throw new Error("Something else was opened meanwhile.");
}

/** Shows a drawing as it was left, with all that works on it. When that fails, nothing is in front. */
export async function bringToFront(
  adapter: Adapter,
  ready: ReadyDrawing,
  turn: Turn,
  signal?: AbortSignal,
): Promise<void> {
  const { drawing, backend, source, releaseRanges } = ready;
  const open = createOpenDrawing(drawing, backend);
  if (source) open.offs.push(() => source.close());
  let viewer: PdfViewer;
  let wasPreviewed = false;
  try {
    assertWanted(turn, signal);
    viewer = viewerOf(adapter);
    const textPages = budgetFor(viewer, drawing.bytes?.length ?? drawing.file?.size ?? 0);
    wasPreviewed = viewer.document === backend;
    if (!wasPreviewed) await viewer.open(backend);
    assertWanted(turn, signal);
    start(adapter, open, textPages);
    if (!wasPreviewed) restoreView(viewer, drawing);
    publish(open, viewer, wasPreviewed);
    publishRows(adapter, open);
    handOverTool(adapter);
    setFrontDrawing(drawing, turn);
  } catch (error) {
    endFirstSheet();
    if (adapter.state.doc === open) setFrontDrawing(null, turn);
    await takeDown(adapter, open);
    throw error;
  }
  void afterPaint().then(releaseRanges);
  void viewer.whenFirstPlaced.then(() => replaceFirstSheet(viewer.element));
  // The sheet comes first.
  const painted = awaitFirstPaint(viewer);
  if (wasPreviewed) void tellOfDamage(adapter, viewer.currentPage); // it was shown before there was a drawing to tell of
  open.formsRead = painted.then(() => readForm(adapter, open));
  painted.then(startSpareWorker).catch((error) => console.warn("The next drawing has to wait for its worker:", error));
  if (drawing.ownMarkups === "unread") {
    const reading = painted.then(() => readOwnMarkups(adapter, open));
    adapter.trackBackgroundWork(reading, "reading");
  }
}

/** The sheet needn't wait for thousands of rows. */
function publishRows(adapter: Adapter, { drawing }: OpenDrawing): void {
  if (drawing.store.size <= MANY_ROWS) adapter.publish();
  else adapter.trackBackgroundWork(publishInPieces(adapter, slicePause()), "reading");
}

function start(adapter: Adapter, open: OpenDrawing, textPages: number): void {
  const { state } = adapter;
  const { drawing, backend } = open;
  const { snap, layers } = appStore.get();
  state.doc = open;
  state.versions.adopt(drawing.bytes ?? drawing.file ?? open);
  if (isPartReady("text")) {
    open.text = new PageTextCache(backend, { capacity: textPages });
    open.seenText = open.text;
    open.search = new PageSearch(open.text, backend.pageCount);
  }
  followGeoMeasures(open);
  open.oc = adapter.readPdfLayers(backend);
  if (MARKUP_PARTS.every(isPartReady)) adapter.startMarkup(open, viewerOf(adapter));
  adapter.setSnap(snap);
  adapter.setLayers(layers);
  restoreBeside(adapter, open);
  open.oc.then(
    (config) => state.doc === open && adapter.applyLayerHidden(open, config),
    (error) => console.error("The layers of the PDF could not be read:", error),
  );
}

function restoreView(viewer: PdfViewer, { page, view }: Drawing): void {
  if (view) {
    viewer.showView(view, page - 1);
    return;
  }
  viewer.setRotation(0); // the drawing before may have been turned
  viewer.fit("page");
  if (page > 1) viewer.goToPage(page - 1);
}

function publish(open: OpenDrawing, viewer: PdfViewer, wasPreviewed: boolean): void {
  const { drawing, backend, mk } = open;
  const { doc: before } = appStore.get();
  const ready = { phase: "ready", name: drawing.name, error: null, pages: sheetRecords(backend) } as const;
  appStore.set({
    doc:
      wasPreviewed && hasPageLabels(before)
        ? withPageLabels(
            ready,
            before.pages.map(({ label }) => label),
          )
        : ready,
    page: viewer.currentPage + 1,
    zoom: viewer.zoom,
    history: { canUndo: mk?.history.state.canUndo ?? false, canRedo: mk?.history.state.canRedo ?? false },
    selection: [],
  });
  // Pages of a big file are taken to be like the first ones until they are read.
  const stop = backend.onGeometryChange((changed) => {
    const { doc } = appStore.get();
    const pages = [...doc.pages];
    for (const index of changed) {
      if (pages[index]) pages[index] = sheetRecord(backend.geometry(index), pages[index].label);
    }
    appStore.set({ doc: hasPageLabels(doc) ? withPageLabels({ ...doc, pages }, []) : { ...doc, pages } });
  });
  open.offs.push(stop);
}

async function readOwnMarkups(adapter: Adapter, open: OpenDrawing): Promise<void> {
  const { drawing } = open;
  if (adapter.state.doc !== open) return; // they are read when it is shown again
  try {
    await adapter.importPdfMarkups();
    if (drawing.ownMarkups === "unread" || (await libraryHooks.layMarkups?.(drawing)) === false) return;
    await draftHooks.layOver?.(drawing);
  } catch (error) {
    console.error(`The markups of ${drawing.name} could not be read:`, error);
  } finally {
    if (adapter.state.doc === open) appStore.set({ areMarkupsAwaited: false, comingScales: null });
  }
}

/**
 * Notes on the drawing in front what it was like, and takes it off the screen. Never fails. It stays for whoever goes on with it
 * before that, which the signal tells.
 */
export async function leaveFront(adapter: Adapter, turn: Turn, signal?: AbortSignal): Promise<void> {
  const open = adapter.state.doc;
  if (!open) return;
  const { drawing } = open;
  const finishEditing = () => {
    attempt(() => adapter.endTextEdit());
    attempt(() => open.mk?.history.flush());
  };
  if (!signal) finishEditing();
  await adapter.settleBackgroundWork("writing");
  await Promise.resolve(attempt(() => draftHooks.flush?.(drawing))).catch(report);
  if (adapter.state.doc !== open || turn.isOver) return; // whoever has the turn now leaves it
  if (signal?.aborted) return;
  finishEditing(); // the person may have gone on meanwhile
  const { viewer } = adapter.state;
  if (viewer) {
    drawing.page = viewer.currentPage + 1;
    drawing.view = viewer.view;
    attempt(() => keepStill(viewer, drawing));
  }
  drawing.beside = attempt(() => adapter.otherElements(open)) ?? drawing.beside;
  setFrontDrawing(null, turn);
  await takeDown(adapter, open);
}

/** Ends all that was made to show a drawing, and empties the screen if it got that far. */
async function takeDown(adapter: Adapter, open: OpenDrawing): Promise<void> {
  const { state } = adapter;
  const wasInFront = state.doc === open;
  if (wasInFront) state.doc = null; // what the engine still tells while it ends concerns nobody
  for (const off of open.offs.splice(0)) attempt(off);
  if (wasInFront) clearView(adapter);
  if (state.viewer?.document === open.backend) await state.viewer.close();
  void open.backend.destroy().catch(report); // its workers may be busy for long
}

function clearView(adapter: Adapter): void {
  const { state } = adapter;
  state.versions.clear();
  attempt(() => adapter.cancelThumbMarks());
  state.viewer?.markup.setSource({ annotationsOn: () => [] });
  state.viewer?.markup.setPictures(null);
  const { search } = appStore.get();
  appStore.set({
    markups: [],
    areMarkupsAwaited: true,
    selection: [],
    history: { canUndo: false, canRedo: false },
    pdfLayers: [],
    scales: {},
    comingScales: null,
    scaleRatios: [],
    calibration: null,
    formFields: [],
    snapIndicator: null,
    search: { ...search, hits: [], current: -1, busy: false, isAnswered: false, error: null },
  });
}

function attempt<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch (error) {
    report(error);
    return undefined;
  }
}

function report(error: unknown): void {
  console.error("While a drawing was left:", error);
}
