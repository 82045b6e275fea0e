/*
 * Joins one tool manager, with its selection and undo history, to a viewer and a markup store.
 * Pointer, double-click, context-menu and key events of the viewer go to the manager, while
 * changes to the store, the selection, the page texts or the active tool come back as a repaint of
 * the built pages, which take their markups from `shown`. Questions and messages go through
 * `talk`, and the answers about scale end up in `scales`. Several callbacks refer to constants
 * that are declared further down, so they may run only once the setup has got that far.
 */
import { newId, systemClock } from "@quorvel/annotations/model/markupRecord";
import { addRotations } from "@quorvel/core/geometry";
import { ScaleRegistry } from "@quorvel/measure/scales";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { DrawingTool } from "@quorvel/tools/drawing/base";
import { setDraftLabelHook } from "@quorvel/tools/drawing/measured-path";
import { MeasuringTool } from "@quorvel/tools/drawing/measuringTool";
import { TextRangeTool } from "@quorvel/tools/drawing/placement/textRangeTool";
import { ToolManager } from "@quorvel/tools/drawing/toolManager";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { MarkupSelection } from "@quorvel/tools/selection/markupSelection";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/types";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import { attachPinchZoom } from "../adapter/viewer-support/pinchZoom";
import { toolRegistry } from "../model/tool-registry";
import type { DrawingScales } from "./drawingScales";
import { drawingSnapper } from "./drawingSnapper";
import { drawingTools, type ToolHooks } from "./drawingTools";
import { isWritten } from "./edits";
import type { LayeredStore } from "./layeredStore";
import { askPageScale, askPartScale } from "./scaleQuestions";
import { ShownMarkups } from "./shownMarkups";
import type { Talk } from "./talk";
import { SELECTED_TEXT, TextSelectTool } from "./textSelectTool";
import { toolText } from "./toolText";

interface Parts {
  readonly viewer: PdfViewer;
  readonly document: PdfDocument;
  readonly store: LayeredStore;
  readonly scales: DrawingScales;
  readonly texts: PageTextCache;
  readonly talk: Talk;
}

/** Lets people draw on the viewer's pages, and shows there what they drew. */
export function markupTools({ viewer, document, store, scales, texts, talk }: Parts) {
  const selection = new MarkupSelection(store);
  const history = new MarkupHistory(store);
  // The hooks go to the manager, and whatever else `toolText` gives goes to the tools further
  // down.
  const { hooks, ...text } = toolText(texts);
  const redraw = () => {
    for (const page of viewer.builtPages) viewer.markup.invalidate(page);
  };

  const snapper = drawingSnapper(document);
  const manager = new ToolManager(
    {
      ...hooks,
      store,
      selection,
      history,
      scales: new ScaleRegistry(),
      snapper,
      pageCount: document.pageCount,
      // Pages count from 0, and an index outside the document gives null instead of reaching
      // `geometry`: with 3 pages, 0 to 2 have a geometry, while -1 and 3 have none.
      page: (index) => (index >= 0 && index < document.pageCount ? document.geometry(index) : null),
      currentUser: store.currentUser,
      idGenerator: newId,
      clock: systemClock,
      requestRedraw: (page) => viewer.markup.invalidate(page),
      setCursor: (cursor) => viewer.setCursor(cursor),
      scrollBy: (dx, dy) => viewer.scrollBy(dx, dy),
      // `shown` needs the manager and so is made after it. Reading it inside the arrow puts that
      // off until a caption is asked for; read directly here, it would throw.
      drawnCaption: (markup, zoom) => shown.labelCorners(markup, zoom),
      drawnAreaCaption: (markup, zoom) => shown.labelCorners(markup, zoom),
    },
    {
      async confirmDiscard(points, discard) {
        const question = { text: `Discard ${points} ${points === 1 ? "point" : "points"}?`, agree: "Discard" };
        // Null is the answer of someone who backs out, and the points drawn so far then stay.
        if ((await talk.ask(question)) !== null) discard();
      },
    },
  );
  // Looks up the tool of each registry entry in the "measure" group and compares it with the
  // active one. `tools` is assigned further down, so a call before that would throw.
  const isMeasuring = () =>
    toolRegistry.some(({ id, group }) => group === "measure" && tools.get(id) === manager.active);
  const boundsOf = (page: number) => document.geometry(page).cropBox;
  // The page's own rotation and the turn given to the viewer both count, so this is read anew at
  // each call.
  const rotationOf = (page: number) => addRotations(document.geometry(page).rotation, viewer.rotation);
  const shown = new ShownMarkups(store, manager, {
    boundsOf,
    rotationOf,
    // Their frames would only be in the way of other work.
    viewportsOn: (page) => (isMeasuring() ? scales.viewports.onPage(page) : []),
  });

  // The repaint waits until the question is settled, and comes after a cancelled one too.
  const viewportDrawn: ToolHooks["viewportDrawn"] = (page, box) =>
    void askPartScale(scales, talk, page, box).then(redraw);
  const select = new TextSelectTool(texts, (page, quads) => {
    // The earlier selection may have been on another page, so it is cleared by its name before the
    // quads of this page are set.
    viewer.highlights.clear("selected text");
    viewer.highlights.set(page, "selected text", quads, { colour: SELECTED_TEXT, mode: "fill", blend: "multiply" });
  });
  const tools = drawingTools({ ...text, select, tell: talk.tell, viewportDrawn });
  for (const tool of tools.values()) {
    manager.register(tool);
    // A function rather than a fixed value: the other markups and the rotation can change between
    // one draft and the next.
    setDraftLabelHook(tool, (page) => ({
      others: store.onPage(page),
      bounds: boundsOf(page),
      viewRotation: rotationOf(page),
    }));
  }
  // Comes after the loop, since the tool is activated by name and has to be registered by then.
  manager.activate(select.name);

  /** What is measured next takes the scale of the place where it begins. */
  function takeScale({ phase, page, pdf }: ViewerPointer): void {
    // Moves, releases and presses beside the pages leave the settings as they were, so a
    // measurement keeps the scale of its first press.
    if (phase !== "down" || page === null || !pdf) return;
    const settings = scales.settingsAt(page, pdf);
    for (const tool of tools.values()) if (tool instanceof MeasuringTool) tool.setSettings(settings);
  }

  // Carries the manager's answer from the viewer's "key" event to the keydown listener below.
  let isKeyUsed = false;
  viewer.events.on("pointer", (pointer) => {
    // Before the manager gets the same press, or a measurement begun by it would start with the
    // settings of the previous place.
    takeScale(pointer);
    manager.handlePointer(pointer);
  });
  viewer.events.on("double-click", (pointer) => manager.handleDoubleClick(pointer));
  viewer.events.on("context-menu", (pointer) => manager.handleContextMenu(pointer));
  viewer.events.on("key", (key) => {
    isKeyUsed = manager.handleKey(key);
  });
  // After the viewer's own listener: a key that moved a markup must not scroll the page too.
  viewer.element.addEventListener("keydown", (event) => isKeyUsed && event.preventDefault());
  // The browser's own touch panning and zooming is turned off so that drags reach the tools;
  // pinching is therefore attached separately.
  viewer.setTouchAction("none");
  attachPinchZoom(viewer);
  viewer.setDragAutoScroll(() => manager.autoScrollAllowed);
  viewer.markup.setSource(shown);

  texts.events.on("text-loaded", redraw);
  store.events.on("change", redraw);
  selection.events.on("selection-changed", () => {
    // Markups with quads lie on text, so their page's text is fetched. A failed read is swallowed,
    // and the selection stands without it.
    for (const markup of selection.annotations) if ("quads" in markup) void texts.get(markup.page).catch(() => {});
    redraw();
    talk.changed();
  });
  history.events.on("history-changed", talk.changed);
  manager.events.on("tool-changed", ({ tool }) => {
    // What the tool will ask of the page is read before the first press.
    if (tool instanceof TextRangeTool) void texts.get(viewer.currentPage).catch(() => {});
    else if (tool instanceof DrawingTool && tool.snapEnabled) void snapper.preload(viewer.currentPage);
    // The viewport frames show only while a measuring tool is active, so a change of tool changes
    // what is painted.
    redraw();
    talk.changed();
  });
  manager.events.on("scale-required", ({ page }) => {
    // Pages are counted from 0 inside and from 1 for people: page 0 is called "Page 1".
    const sentence = `Page ${page + 1} has no scale yet. Measure a known length with Calibrate.`;
    talk.tell(scales.isRead ? sentence : "The drawing's scales are still being read.");
  });
  manager.events.on("calibration-measured", ({ page, lengthPoints }) => {
    // The length comes in the page's own units, and `userUnit` turns it into points: 100 units on
    // a page with a user unit of 2 are 200 points.
    void askPageScale(scales, talk, page, lengthPoints * document.geometry(page).userUnit);
  });
  manager.events.on("annotation-added", ({ annotation }) => {
    if (!isWritten(annotation)) return;
    selection.set([annotation.id]);
    talk.writeText();
  });
  return { manager, tools, select, selection, history };
}
