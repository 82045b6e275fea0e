import { ORIGIN } from "@quorvel/core/geometry/point";
import type { PdfDocument } from "../../document/pdf-document/pdfDocument";
import { PageRenderer } from "../../rendering/pageRenderer";
import { settled } from "../page-pictures/bitmapCanvas";
import { FirstPaint } from "../page-pictures/firstPaint";
import { fillMemoryProbe } from "../page-pictures/memoryProbe";
import { destroyPages } from "../page-pictures/pageElements";
import { showPicture, wantsPartial } from "../page-pictures/showPicture";
import { noteStart, startOf } from "./navigation";
import { followGeometry } from "./pageChanges";
import { type PdfViewerState, standingOf } from "./pdfViewerState";
import { emitLayout, relayout, sizeContent, zoomToFit } from "./relayout";
import { update } from "./updatePass";

/** How far from the page looked at pictures are kept, in pages, when the renderer's memory is watched that closely. */
const FAR_MARGIN = 2;

export function openDocument(state: PdfViewerState, document: PdfDocument): void {
  if (state.isDestroyed) throw new Error("viewer destroyed");
  closeDocument(state);
  state.document = document;
  state.geometry = Array.from({ length: document.pageCount }, (_, page) => document.geometry(page));
  state.currentPage = 0;
  state.fittedPage = 0;
  state.firstPaint.end();
  state.firstPaint = new FirstPaint();
  state.isFirstRequest = true;
  state.awaitsFirstPage = true;
  startRenderer(state, document);
  state.unfollow = document.onGeometryChange((pages) => followGeometry(state, document, pages));
  state.scrollTo(0, 0);
  if (state.options.zoom === undefined && state.geometry.length > 0) {
    state.fitKind = "page";
    state.zoom = zoomToFit(state, "page");
  }
  relayout(state);
  // Among wider pages the first one lies away from the left edge.
  const start = state.geometry.length > 0 ? startOf(state) : ORIGIN;
  state.scrollTo(start.x, start.y);
  noteStart(state);
  // The window may have another size since the last drawing was shown, and this one is laid out for that already.
  state.shownBefore = state.viewport;
  state.standing = state.isHidden ? null : standingOf(state.element);
  state.events.emit("document-opened", { pageCount: document.pageCount });
  emitLayout(state);
  update(state);
}

/** Does nothing when no document is open. Zoom, rotation and mode stay for the next one. */
export function closeDocument(state: PdfViewerState): void {
  if (!state.document) return;
  state.firstPaint.end();
  state.unfollow();
  state.unfollow = () => {}; // it holds the document
  // The pictures on screen go back to the renderer's cache before it is cleared with the renderer.
  destroyPages(state);
  state.renderer?.dispose();
  state.document = null;
  state.renderer = null;
  state.layout = null;
  state.geometry = [];
  state.renderWindow = new Set();
  state.visiblePages = [];
  state.smallPictures.clear();
  state.pool.clear();
  state.pointerPages.clear();
  state.edgeScroll = null;
  state.wentTo = null;
  state.startShown = null;
  state.heldView = null;
  state.prerenders = false;
  if (state.zoomRest !== null) clearTimeout(state.zoomRest);
  state.zoomRest = null;
  sizeContent(state, 0, 0);
  state.events.emit("document-closed");
}

/** Draws every page again: what they show has changed. False without a document. */
export function refreshContent(state: PdfViewerState): boolean {
  if (!state.document) return false;
  destroyPages(state);
  state.smallPictures.clear();
  state.renderer?.dispose();
  startRenderer(state, state.document);
  state.visiblePages = [];
  state.pointerPages.clear();
  update(state);
  return true;
}

/** What the pictures may take from now on; a cache that was brought along keeps its own budget. */
export function setCacheBytes(state: PdfViewerState, bytes: number): void {
  state.cacheBytes = Math.max(Math.floor(bytes), 0);
  if (!state.options.render?.cache) state.renderer?.cache.setMaxBytes(state.cacheBytes);
}

function startRenderer(state: PdfViewerState, document: PdfDocument): void {
  const { render = {} } = state.options;
  const drawn: Pick<PdfDocument, "render"> = { render: async (...order) => settled(await document.render(...order)) };
  const renderer = new PageRenderer(drawn, { ...render, cacheBytes: state.cacheBytes ?? render.cacheBytes });
  state.renderer = renderer;
  if (!render.cache) renderer.cache.setFarMargin(document.rendererRecycler ? FAR_MARGIN : Number.POSITIVE_INFINITY);
  renderer.partialWanted = (request) => wantsPartial(state, request);
  renderer.events.on("rendered", (result) => showPicture(state, result));
  renderer.events.on("progress", (result) => showPicture(state, result));
  renderer.events.on("failed", ({ request: { page, role, focusPage = page }, error }) => {
    // Other pages may only be too heavy to be drawn before their turn.
    if (role !== "page" || focusPage !== page) return;
    state.firstPaint.end();
    state.events.emit("page-failed", { page, error });
  });
  renderer.events.on("idle", () => {
    if (state.prerenders) return;
    state.prerenders = true;
    update(state, "prerender");
  });
  fillMemoryProbe(state);
}
