import type { Emitter } from "@quorvel/core/events/emitter";
import type { PageRotation, PageView, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import type { PageSlot } from "../../document/pdf-document/pageOrder";
import type { PdfDocument } from "../../document/pdf-document/pdfDocument";
import type { HighlightLayer } from "../../layers/markup-and-highlight/highlightLayer";
import type { MarkupCanvasLayer } from "../../layers/markup-and-highlight/markupCanvasLayer";
import type { PageLayout } from "../../layout/pageLayout";
import type { ViewMode } from "../../layout/viewModes";
import type { PageRenderer } from "../../rendering/pageRenderer";
import { requestKey } from "../../rendering/planning/comparing";
import { growRect } from "../../rendering/planning/planRenders";
import { type EdgeScrollDrag, edgeScrollDrag, isEdgeScrolling, stopEdgeScroll } from "../input/edgeScroll";
import { listenToInput } from "../input/listening";
import type { EdgeScrollOptions } from "../input/runningEdgeScroll";
import { backdropImages } from "../page-pictures/pageElements";
import type { ShownPicture } from "../page-pictures/pictureSlot";
import { type KeptView, keptView, showView } from "./keptView";
import type { ViewerLayer } from "./layer";
import { goToPage, scrollBy, scrollToRect } from "./navigation";
import { closeDocument, openDocument, refreshContent, setCacheBytes } from "./opening";
import { type PageTurn, remapPages, removePages, setPageRotations } from "./pageChanges";
import { PdfViewerState, type PointOnPage } from "./pdfViewerState";
import { followPixelRatio } from "./pixelRatio";
import { followResize } from "./resizing";
import { scheduleUpdate } from "./updatePass";
import type { DragAutoScroll, FitKind, ViewerEvents, ViewerOptions } from "./viewerOptions";
import { fitPages, setMode, setRotation, setZoom } from "./zooming";

/** Shows the pages of one open drawing at a time in a window that scrolls over them. Pages are counted from 0. */
export class PdfViewer {
  readonly #state: PdfViewerState;
  readonly #stopListening: () => void;

  /** Fills the host element. */
  constructor(host: HTMLElement, options: ViewerOptions = {}) {
    const state = new PdfViewerState(host, options);
    this.#state = state;
    state.markup.setBackdrop((page) => backdropImages(state, page));
    const stopInput = listenToInput(state);
    const updateSoon = () => scheduleUpdate(state);
    state.element.addEventListener("scroll", updateSoon, { passive: true });
    const stopPixelRatio = followPixelRatio(updateSoon);
    const sizes = typeof ResizeObserver === "undefined" ? null : new ResizeObserver(() => followResize(state));
    sizes?.observe(state.element);
    this.#stopListening = () => {
      stopInput();
      state.element.removeEventListener("scroll", updateSoon);
      stopPixelRatio();
      sizes?.disconnect();
    };
  }

  get events(): Emitter<ViewerEvents> {
    return this.#state.events;
  }

  /** The window that scrolls. */
  get element(): HTMLElement {
    return this.#state.element;
  }

  get document(): PdfDocument | null {
    return this.#state.document;
  }

  get layout(): PageLayout | null {
    return this.#state.layout;
  }

  get scheduler(): PageRenderer | null {
    return this.#state.renderer;
  }

  /** CSS pixels per point of paper. `pageView` has those per page unit. */
  get zoom(): number {
    return this.#state.zoom;
  }

  get rotation(): PageRotation {
    return this.#state.rotation;
  }

  get mode(): ViewMode {
    return this.#state.mode;
  }

  get currentPage(): number {
    return this.#state.currentPage;
  }

  get markup(): MarkupCanvasLayer {
    return this.#state.markup;
  }

  get highlights(): HighlightLayer {
    return this.#state.highlights;
  }

  /** Shows a document, which stays the caller's, in place of the one that was shown. */
  async open(document: PdfDocument): Promise<void> {
    openDocument(this.#state, document);
  }

  async close(): Promise<void> {
    closeDocument(this.#state);
  }

  /** Ends the viewer for good and takes its window away. */
  destroy(): void {
    const state = this.#state;
    if (state.isDestroyed) return;
    closeDocument(state);
    state.isDestroyed = true;
    this.#stopListening();
    state.element.remove();
  }

  /** Keeps the anchor, a content point, where it is on the screen; without one the window's centre. */
  setZoom(zoom: number, anchor?: Point): void {
    setZoom(this.#state, zoom, anchor);
  }

  /** Fits the current page's row to the window, also after the window or the pages change, until `setZoom`. */
  fit(kind: FitKind): void {
    fitPages(this.#state, kind);
  }

  /** Turns all pages, beyond their own rotation. */
  setRotation(rotation: number): void {
    setRotation(this.#state, rotation);
  }

  /** Gives single pages another rotation of their own. False when one of them isn't there. */
  setPageRotations(turns: readonly PageTurn[]): boolean {
    return setPageRotations(this.#state, turns);
  }

  setMode(mode: ViewMode): void {
    setMode(this.#state, mode);
  }

  /** With `at`, a point of the page, that comes to the window's top left corner. */
  goToPage(page: number, { at }: { readonly at?: Point } = {}): void {
    goToPage(this.#state, page, at);
  }

  /** Centres a rectangle of a page; with `fit` it also fills the window. */
  scrollToRect(page: number, rect: Rect, { fit = false }: { readonly fit?: boolean } = {}): void {
    scrollToRect(this.#state, page, rect, fit);
  }

  /** Null without a document. */
  get view(): KeptView | null {
    return keptView(this.#state);
  }

  /** Shows again what `view` gave, of this document or of one that has taken its place; another page from its start. */
  showView(view: KeptView, page?: number): void {
    showView(this.#state, view, page);
  }

  scrollBy(dx: number, dy: number): void {
    scrollBy(this.#state, dx, dy);
  }

  /** See `PdfDocument.remapPages`: what is shown follows the pages. */
  remapPages(
    newToOld: readonly (number | null)[],
    blankSize?: Size | null,
    slots?: ReadonlyMap<number, PageSlot>,
  ): boolean {
    return remapPages(this.#state, newToOld, blankSize, slots);
  }

  removePages(pages: readonly number[]): boolean {
    return removePages(this.#state, pages);
  }

  /** Draws every page again: what the document shows has changed. */
  refreshContent(): boolean {
    return refreshContent(this.#state);
  }

  /** Where a page lies in content coordinates. */
  pageView(page: number): PageView | null {
    return this.#state.pageView(page);
  }

  /** From a point of the browser's window to content coordinates. */
  clientToViewer(clientX: number, clientY: number): Point {
    return this.#state.clientToViewer(clientX, clientY);
  }

  /** The page under a content point. */
  pageAtViewer(point: Point): PointOnPage | null {
    return this.#state.pageAtViewer(point);
  }

  /** Puts a layer on every page. The answer takes it away again. */
  addLayer(layer: ViewerLayer): () => void {
    const { layers, built, viewport, regionMargin } = this.#state;
    if (!layers.includes(layer)) {
      const above = layers.findIndex(({ zIndex }) => zIndex > layer.zIndex);
      layers.splice(above < 0 ? layers.length : above, 0, layer);
      for (const { index, root, view } of built.values()) {
        layer.mount(index, root, view, growRect(viewport, regionMargin));
        if (this.bitmapOf(index)?.main) layer.bitmapShown?.(index);
      }
    }
    return () => {
      const place = layers.indexOf(layer);
      if (place < 0) return;
      layers.splice(place, 1);
      for (const page of built.keys()) layer.unmount(page);
    };
  }

  setCursor(css: string): void {
    this.element.style.cursor = css;
  }

  setTouchAction(css: string): void {
    this.element.style.touchAction = css;
  }

  /** What the pictures of pages may take in memory. */
  setCacheBytes(bytes: number): void {
    setCacheBytes(this.#state, bytes);
  }

  /** Resolves when the first sharp picture of the open drawing is on the screen, or when the drawing closes. */
  get whenFirstPainted(): Promise<void> {
    return this.#state.firstPaint.done;
  }

  /** As `whenFirstPainted`, but just before the picture is painted. */
  get whenFirstPlaced(): Promise<void> {
    return this.#state.firstPaint.placed;
  }

  /** The keys of the finished pictures that a page shows; null for a page without an element. */
  bitmapOf(page: number): { readonly main: string | null; readonly backdrop: string | null } | null {
    const built = this.#state.built.get(page);
    return built ? { main: pictureKey(built.main.picture), backdrop: pictureKey(built.backdrop.picture) } : null;
  }

  /** The small picture that is kept of a page. */
  pagePicture(page: number): { readonly width: number; readonly height: number; readonly shown: boolean } | null {
    const kept = this.#state.smallPictures.get(page);
    const shown = this.#state.built.get(page)?.main.picture?.isSmall ?? false;
    return kept && { width: kept.canvas.width, height: kept.canvas.height, shown };
  }

  /** What the small pictures take in memory. */
  get pictureBytes(): { readonly bytes: number; readonly maxBytes: number; readonly pages: number } {
    const { bytes, maxBytes, pages } = this.#state.smallPictures;
    return { bytes, maxBytes, pages: pages.length };
  }

  /** The pages that have an element, ascending. */
  get builtPages(): number[] {
    return [...this.#state.built.keys()].sort((a, b) => a - b);
  }

  /** Whether drags near the window's edge scroll it. */
  setDragAutoScroll(value: DragAutoScroll): void {
    this.#state.dragAutoScroll = value;
    if (value === false) stopEdgeScroll(this.#state);
  }

  get autoScrolling(): boolean {
    return isEdgeScrolling(this.#state.edgeScroll);
  }

  /** Scrolls at the window's edges during a drag that the caller follows itself. */
  edgeScrollDrag(clientX: number, clientY: number, options: EdgeScrollOptions = {}): EdgeScrollDrag {
    return edgeScrollDrag(this.#state, clientX, clientY, options);
  }
}

function pictureKey(picture: ShownPicture | null): string | null {
  return picture && !picture.partial ? requestKey(picture.request) : null;
}
