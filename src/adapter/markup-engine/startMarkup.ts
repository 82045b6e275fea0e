/*
 * Builds the markup engine of one open drawing and ties it to the viewer and the app's stores.
 * Selection, scales, snapper, tools and measuring controller are set up around the drawing's store
 * and history, then bundled as `open.mk`. The tools reach the rest through a context whose getters
 * and callbacks look up the current state when called. In the other direction, events of the
 * store, selection, history and tools are passed on to the app's stores, the adapter and the
 * viewer. The functions that end all this collect on `open.offs`. Handlers compare `state.doc`
 * with `open`, because a drawing can still send events while another is in front.
 */
import { whyFixed } from "@app/model/markupRow";
import { rowsById } from "@app/model/rowsById";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { answerDiscardConfirm, requestDiscardConfirm } from "@app/state/discardConfirm";
import { noteChange } from "@app/state/drawing/changes";
import { historyHooks, toolEventHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { mayChangeAll, sessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, newId, systemClock } from "@quorvel/annotations/model/markupRecord";
import { syncMarkupScales } from "@quorvel/annotations/model/store/markupScales";
import { ScaleRegistry } from "@quorvel/measure/scales/scaleRegistry";
import type { ToolContext } from "@quorvel/tools/drawing/base/tool";
import { PathTool } from "@quorvel/tools/drawing/point-by-point/pathTool";
import { selectionHandles } from "@quorvel/tools/drawing/selectionOverlay";
import { ToolManager } from "@quorvel/tools/drawing/toolManager";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { MarkupSelection } from "@quorvel/tools/selection/markupSelection";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { Adapter } from "../engine/adapter";
import type { MarkupEngine, OpenDrawing } from "../engine/openDrawing";
import { isMixedSelection } from "../markups/mixedSelection";
import { setStoreUser } from "../markups/subjects";
import { holdsMeasurements } from "../measuring/tool-controller/measureLabels";
import { ToolController } from "../measuring/tool-controller/toolController";
import { keepHalfDrawn, resumeHalfDrawn } from "./halfDrawn";
import { followTextEditing, markupSourceOf } from "./markupSource";
import { pageLinesOf, pageSnapperOf, snapperGate } from "./pageSnapping";
import { snapAtRest } from "./restingPage";
import {
  preloadTextOf,
  textMarkupDirection,
  textMarkupRange,
  textMarkupRangePending,
  watchTextDirection,
} from "./textUnderMarkups";

/** Half the side of an edit handle, in screen pixels. */
const HANDLE_REACH = 5;

/** Puts the tools to work on the drawing's store and history, which were there before and outlive them. */
export function startMarkup(adapter: Adapter, open: OpenDrawing, viewer: PdfViewer): void {
  const { store } = open.drawing;
  followRights(open);
  adapter.hideLockedLayers(open, store);
  const selection = new MarkupSelection(store);
  // A history that the drawing already has is used again, so that its undo steps stay; the
  // selection and scales start afresh.
  open.drawing.history ??= new MarkupHistory(store);
  const { history } = open.drawing;
  const scales = new ScaleRegistry();
  const snap = pageSnapperOf(open);
  const context = toolContext(adapter, open, viewer, { store, selection, history, scales, snap });
  // Shared by `confirmDiscard` below, which fills it, and `draftEnded` in `followTools`, which
  // uses and empties it.
  const awaited: AwaitedTool = { tool: null };
  const tools = new ToolManager(context, {
    beforeAdd: (markup, tool) => adapter.beforeAdd(markup, tool),
    displayDraft: (draft) => labelled(adapter, draft),
    confirmDiscard(points, discard) {
      awaited.tool = adapter.state.toolId;
      requestDiscardConfirm(points, discard);
    },
    stylusMode: viewerStore.get().settings.stylusMode,
  });
  const takeoff = new ToolController({
    store,
    tools,
    text: open.text,
    // Asked anew on each call, as another drawing may have come to the front since.
    isInFront: () => adapter.state.doc === open,
    flushHistory: () => history.flush(),
    invalidate: (page) => viewer.markup.invalidate(page),
    overlayChanged: (page) => viewer.markup.overlayChanged(page),
    setCursor: (cursor) => viewer.setCursor(cursor),
    geometry: (page) => context.page(page),
    shownRotation: (page) => viewer.pageView(page)?.rotation,
    drawable: (page) => adapter.withoutOwnLooks(adapter.onSheet(page)),
    hasMeasurements: (page) => holdsMeasurements(adapter.onSheet(page)),
    // Comes from the index that snapping uses, so the page isn't read a second time for its lines.
    pageLines: (page) => pageLinesOf(snap, page),
    isOnGround: (markup) => adapter.onGroundMap(markup),
    selectedIds: () => selection.ids,
    activeTool: () => tools.active?.name ?? null,
    handleAt: (pointer) => tools.handleAt(pointer) !== null,
    handleBoxes(page, unitsPerPixel) {
      // Turned into page units by the zoom, so a box covers ten screen pixels at any zoom: with
      // 0.5 units per pixel the side is 2 * 5 * 0.5 = 5 units.
      const side = 2 * HANDLE_REACH * unitsPerPixel;
      // Without an active tool there are no previews to take into account, and an empty list
      // stands in for them. Handles of captions and leaders are left out of the answer.
      return selectionHandles(context, { index: page, unitsPerPixel }, tools.active?.previews ?? [])
        .filter(({ kind }) => kind !== "caption" && kind !== "leader")
        .map(({ position }) => rectAbout(position, side, side));
    },
    // With `add` the markup joins the selection, otherwise it replaces it.
    select: (id, add) => (add ? selection.add([id]) : selection.set([id])),
  });
  const mk: MarkupEngine = { store, scales, selection, history, snap, tools, takeoff };
  // Has to be set before anything below runs: the context's label callbacks look here for
  // `takeoff` and answer null until it is there.
  open.mk = mk;
  // Pushed ahead of what `connect` adds: run in that order, the half-drawn shape is kept while the
  // tools' subscriptions, selection and takeoff still work.
  open.offs.push(() => keepHalfDrawn(open.drawing, tools));
  connect(adapter, open, viewer, mk, awaited);
  adapter.registerTools();
  // Comes after `connect`, so that events set off by the resumed shape already find their
  // listeners.
  resumeHalfDrawn(adapter, open, mk);
  viewer.markup.setSource(markupSourceOf(adapter, open, mk));
  open.offs.push(followTextEditing(viewer, mk), snapAtRest(adapter, viewer, snap));
  open.offs.push(() => answerDiscardConfirm(false)); // nobody is asked about a shape on another drawing
  // Pages may have been painted before the source was set, so they are drawn again.
  viewer.markup.invalidate();
}

/** A tool that the person chose while a shape was half-drawn: it takes over when that is finished after all. */
interface AwaitedTool {
  /**
   * Null when no tool is waiting.
   */
  tool: string | null;
}

/**
 * What exists before the context does. The tools and takeoff need the context to be built, so they
 * can't be among these and are reached through `open.mk` later.
 */
type Parts = Pick<MarkupEngine, "store" | "selection" | "history" | "scales" | "snap">;

function toolContext(adapter: Adapter, open: OpenDrawing, viewer: PdfViewer, parts: Parts): ToolContext {
  const { backend, text } = open;
  const { store, selection, history, scales, snap } = parts;
  return {
    store,
    selection,
    history,
    scales,
    snapper: snapperGate(adapter, snap, selection),
    // A getter, like the rotation and user below: a plain value would stay as it was when the
    // context was made.
    get pageCount() {
      return backend.pageCount;
    },
    // Pages count from 0. In a drawing of three pages, 0 to 2 have a geometry, while -1, 1.5 and 3
    // give null instead of reaching the backend.
    page: (index) =>
      Number.isInteger(index) && index >= 0 && index < backend.pageCount ? backend.geometry(index) : null,
    get viewerRotation() {
      return viewer.rotation;
    },
    // A name of nothing but spaces counts as no user.
    get currentUser() {
      return appStore.get().author.trim() || null;
    },
    idGenerator: newId,
    clock: systemClock,
    requestRedraw: (page) => viewer.markup.overlayChanged(page),
    setCursor: (cursor) => viewer.setCursor(cursor),
    scrollBy: (dx, dy) => viewer.scrollBy(dx, dy),
    copied: (originals, copies) => adapter.carryLayer(open, originals, copies),
    notMoved: tellNotMoved,
    markupRange: (markup, end, point) => textMarkupRange(text, markup, end, point),
    markupRangePending: (markup) => textMarkupRangePending(text, markup),
    textDirection: (markup) => textMarkupDirection(text, markup),
    labelledAt: (pointer) => open.mk?.takeoff.labelledAt(pointer) ?? null,
    drawnCaption: (markup, zoom) => open.mk?.takeoff.lineLabelRing(markup, zoom) ?? null,
    drawnAreaCaption: (markup) => open.mk?.takeoff.areaLabelRing(markup) ?? null,
    // Looked up at each call, as the selection changes while the context stays the same.
    allowRotation: () => !isMixedSelection(selection.annotations),
  };
}

/**
 * Looks up the rows of the selected markups and asks `whyFixed` for the reason. Ids without a row
 * are dropped, and the wording about the text is used when no reason comes back.
 */
function tellNotMoved(): void {
  const { markups, selection } = appStore.get();
  const rows = rowsById(markups);
  const why = whyFixed(selection.flatMap((id) => rows.get(id) ?? [])) ?? "it belongs to the text there";
  showToast(`Not moved: ${why}.`);
}

/** True when the person may change other markups than before. */
function followRights({ drawing }: OpenDrawing): boolean {
  // Runs at the start and again when the author or the session's permissions change. The later
  // callers publish only when the answer is true.
  return setStoreUser(drawing.store, appStore.get().author, mayChangeAll(drawing));
}

/** The shape that is being drawn, with the label that it will have. */
function labelled(adapter: Adapter, draft: Annotation): Annotation {
  // Only a draft that measures something gets a label; others pass through as they are.
  return draft.measure ? adapter.draftLabel(draft) : draft;
}

/** Everything that is followed here is let go of by the drawing's `offs`, first what may still add a markup. */
function connect(adapter: Adapter, open: OpenDrawing, viewer: PdfViewer, mk: MarkupEngine, awaited: AwaitedTool): void {
  const { state } = adapter;
  const { store, selection, history, tools, takeoff, snap, scales } = mk;
  // The author last seen. The app's store reports changes of any kind, among them those made by
  // the handlers below, and this tells whether the name is concerned.
  let { author } = appStore.get();
  open.offs.push(
    () => {
      // Unregisters the tools before the other connections below are let go, then empties the map
      // so that none is unregistered twice.
      for (const unregister of open.registered.values()) unregister();
      open.registered.clear();
    },
    () => history.endHolds(),
    viewerStore.subscribe(() => tools.setStylusMode(viewerStore.get().settings.stylusMode)),
    appStore.subscribe(() => {
      if (author === appStore.get().author) return;
      author = appStore.get().author;
      if (followRights(open)) adapter.publish();
    }),
    sessionPermissions.subscribe(() => {
      if (followRights(open)) adapter.publish();
    }),
    store.events.on("change", (change) => {
      // Only the drawing in front goes through the adapter's full handling. For one behind it the
      // change is merely noted, and an import isn't even that.
      if (state.doc === open) adapter.onChange(change);
      // A tool may finish its markup only as the drawing is being left.
      else if (change.origin !== "import") noteChange(open.drawing);
    }),
    selection.events.on("selection-changed", ({ selected, added, removed }) => {
      appStore.set({ selection: selected });
      state.stampPictures.draw(open, selection.annotations);
      // Lists and commands select, too: the handles have to follow without the pointer.
      const pages = new Set([...added, ...removed].map((id) => store.get(id)?.page));
      // A markup that was deleted is no longer in the store, so its page is undefined and is
      // skipped. The set has each page redrawn once, however many markups on it were selected or
      // let go.
      for (const page of pages) if (page !== undefined) viewer.markup.overlayChanged(page);
      const isMarker = ({ data }: Annotation) => data[MARKUP_DATA_KEYS.matchline] !== undefined;
      if (selection.annotations.some(isMarker)) adapter.matchlineMarkerPicked(selected);
      // Read ahead because `textMarkupRange` answers null until the page's text is there, which
      // would leave the first drag of a handle without quads.
      preloadTextOf(open.text, selection.annotations, (page) => viewer.markup.invalidate(page));
    }),
    history.events.on("history-changed", ({ canUndo, canRedo }) => {
      // The app's store has room for one history state, that of the drawing in front, whereas the
      // hook hears of this drawing in either case and is told which one it is.
      if (state.doc === open) appStore.set({ history: { canUndo, canRedo } });
      historyHooks.changed?.(open.drawing, { canUndo, canRedo });
    }),
    takeoff.viewports.events.on("viewports-changed", () => adapter.refreshActiveMeasureTool()),
    followTools(adapter, open, mk, awaited),
    syncMarkupScales(store, scales),
    ...(open.text ? [watchTextDirection(open.text)] : []),
    () => takeoff.dispose(),
    () => snap.dispose(),
    () => selection.dispose(),
  );
}

/**
 * Passes tool events on to the app and settles what happens once a shape is finished or dropped.
 */
function followTools(adapter: Adapter, open: OpenDrawing, { tools }: MarkupEngine, awaited: AwaitedTool): () => void {
  const { state } = adapter;
  const { events } = tools;
  const draftEnded = () => {
    // A path tool can be in progress without a draft; its shape isn't over then, and an open
    // question about it has to stay.
    if (state.doc !== open || (tools.active instanceof PathTool && tools.active.inProgress)) return;
    if (!tools.active?.draft) answerDiscardConfirm(false); // nothing is left that could be discarded
    const { tool } = awaited;
    // Emptied whichever branch follows, so that an old choice can't take over after some later
    // shape.
    awaited.tool = null;
    // A stale tool is refreshed first. Otherwise the awaited tool takes over only if it is still
    // the chosen one, isn't active yet and no new draft has begun.
    if (state.isToolStale) adapter.refreshActiveMeasureTool();
    else if (tool === state.toolId && tools.active?.name !== tool && !tools.active?.draft) tools.activate(tool);
  };
  const offs = [
    events.on("calibration-measured", ({ page, lengthPoints, start, end }) => {
      const { userUnit } = open.backend.geometry(page);
      // Pages count from 1 in the app's store. The length is scaled by the page's user unit: 100
      // points with a user unit of 2 become 200.
      appStore.set({ calibration: { page: page + 1, lengthPdf: lengthPoints * userUnit, start, end } });
    }),
    events.on("scale-required", ({ page }) => showToast(`Page ${page + 1} has no scale yet.`, "error")),
    events.on("snap-changed", ({ hit }) => {
      // Without a hit both are set to null, which takes the indicator away.
      state.lastSnap = hit;
      appStore.set({ snapIndicator: hit && { kind: hit.kind } });
    }),
    events.on("annotation-added", ({ annotation }) => {
      adapter.afterAdd(annotation);
      toolEventHooks.added?.(annotation);
    }),
    events.on("draft-changed", ({ draft }) => {
      toolEventHooks.draft?.(draft && labelled(adapter, draft));
      // Put off to a later task, so that the tool has finished its current step and `draftEnded`
      // sees whether a new draft or path has followed.
      if (!draft) setTimeout(draftEnded);
    }),
  ];
  return () => {
    for (const off of offs) off();
  };
}
