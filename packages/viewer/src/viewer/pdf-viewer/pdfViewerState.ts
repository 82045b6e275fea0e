import { Emitter } from "@quorvel/core/events/emitter";
import type { PageGeometry, PageRotation, PageView, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { viewToPage } from "@quorvel/core/geometry/page";
import { ORIGIN, pointsEqual } from "@quorvel/core/geometry/point";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PdfDocument } from "../../document/pdf-document/pdfDocument";
import { HighlightLayer } from "../../layers/markup-and-highlight/highlightLayer";
import { MarkupCanvasLayer } from "../../layers/markup-and-highlight/markupCanvasLayer";
import { maxElementHeight } from "../../layout/elementHeight";
import { clampZoom } from "../../layout/fitZoom";
import type { PageLayout } from "../../layout/pageLayout";
import type { ViewMode } from "../../layout/viewModes";
import type { PageRenderer } from "../../rendering/pageRenderer";
import { PagePictureStore } from "../../rendering/picture-cache/pagePictureStore";
import { clampPixelRatio } from "../../rendering/planning/planRenders";
import type { EdgeScroll } from "../input/runningEdgeScroll";
import type { BuiltPage } from "../page-pictures/builtPage";
import { CanvasPool } from "../page-pictures/canvasPool";
import { FirstPaint } from "../page-pictures/firstPaint";
import { makeContentElement, makeScrollElement, showScrollBars } from "./elements";
import type { ViewerLayer } from "./layer";
import type { DragAutoScroll, FitKind, ViewerEvents, ViewerOptions } from "./viewerOptions";

/** A page and a point on it. */
export interface PointOnPage {
  readonly page: number;
  readonly pdf: Point;
}

/** A point of a page, or beside it; without a page one of the surface at zoom 1. */
export interface HeldPoint {
  readonly page: number | null;
  readonly at: Point;
}

/** What stays in sight: first at a share of the window's width and height, now at this point of it. */
interface HeldView {
  readonly point: HeldPoint;
  readonly share: number;
  readonly at: Point;
  /** What the window's corner shows with it. */
  readonly place: Point;
}

/** A corner on the screen, and the size of the browser's own window. */
export interface Standing extends Point {
  readonly browser: Size;
}

export function standingOf(element: HTMLElement): Standing {
  const { left, top } = element.getBoundingClientRect();
  const { innerWidth: width, innerHeight: height } = element.ownerDocument.defaultView ?? window;
  return { x: left, y: top, browser: { width, height } };
}

interface MissedScroll extends Point {
  /** The content point that was to stay where it is. */
  readonly about: Point;
  readonly time: number;
}

/** Steps of one zoom follow each other sooner, about points that lie no further apart. */
const ZOOM_PAUSE_MS = 1000;
const ZOOM_TREMBLE = 10;

/**
 * All that belongs to one viewer. The functions of the viewer's folders work on it, and `PdfViewer` is the door to them.
 * Content coordinates are pixels of the layout's surface, which the content element shows and the window scrolls over.
 */
export class PdfViewerState {
  readonly events = new Emitter<ViewerEvents>();
  readonly element = makeScrollElement();
  readonly content = makeContentElement();

  /** These three come and go together. */
  document: PdfDocument | null = null;
  layout: PageLayout | null = null;
  renderer: PageRenderer | null = null;
  geometry: readonly PageGeometry[] = [];
  /** Ends following the document and the renderer. */
  unfollow: () => void = () => {};

  zoom: number;
  rotation: PageRotation = 0;
  /** The one asked for: a very tall layout shows its pages one row at a time all the same. */
  mode: ViewMode;
  currentPage = 0;
  fitKind: FitKind | null = null;
  /** The page whose row the zoom was fitted to: the current one may be of another size. */
  fittedPage = 0;
  /** Bars above the window came or went since the pages were fitted: the next page gone to is fitted anew. */
  isFitLoose = false;

  /** Pages near the window, by index: these have elements. */
  readonly built = new Map<number, BuiltPage>();
  /** Of them those nearer still, which have pictures. */
  renderWindow: ReadonlySet<number> = new Set();
  visiblePages: readonly number[] = [];

  readonly layers: ViewerLayer[] = [];
  readonly markup: MarkupCanvasLayer;
  readonly highlights: HighlightLayer;

  readonly pool = new CanvasPool();
  readonly smallPictures = new PagePictureStore();
  firstPaint = new FirstPaint();
  /** Large pictures come into their pages one after the other. */
  addingStrips: Promise<unknown> = Promise.resolve();
  cacheBytes: number | null = null;

  dragAutoScroll: DragAutoScroll;
  edgeScroll: EdgeScroll | null = null;
  /** The page on which each pointer that is down went down. */
  readonly pointerPages = new Map<number, number | null>();

  /** Stands in for the window while scroll bars may come and go. */
  frozenViewport: Rect | null = null;
  /** What the window showed at the last update: it stands in for a window that has no size, because it is hidden. */
  lastViewport: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };
  /** What the window showed before it got the size that it has now, which `followResize` hasn't seen yet; else the same. */
  shownBefore: Rect = this.lastViewport;
  /** Where the window stood on the screen then. */
  standing: Standing | null = null;
  /** What was left of the last scroll: the window ends with the pages, and moves by whole pixels. */
  #missed: MissedScroll | null = null;
  /** Where a hidden window was scrolled to, for when it comes back. */
  #hiddenPlace: Point | null = null;
  scrollDirection: 1 | -1 = 1;
  isUpdateScheduled = false;
  /** When the zoom changed last, and the timer that waits for it to rest. */
  lastZoomTime = Number.NEGATIVE_INFINITY;
  zoomRest: ReturnType<typeof setTimeout> | null = null;
  /** Keeps the next update from choosing the current page by what is seen. */
  keepsCurrentPage = false;
  /** Where `goToPage` left the window: until it moves on, the page gone to is the current one. */
  wentTo: Point | null = null;
  /** The page that is shown from its start, and where that left the window: elsewhere, somebody has scrolled. */
  startShown: { readonly page: number; readonly place: Point } | null = null;
  /** What stays in sight while the window's size changes. */
  heldView: HeldView | null = null;
  isFirstRequest = false;
  /** Whether the first page of the open drawing still waits for its first picture. */
  awaitsFirstPage = false;
  /** Whether everything in sight was drawn since the window last moved, so that pages beyond it may be. */
  prerenders = false;
  isDestroyed = false;

  constructor(
    host: HTMLElement,
    readonly options: ViewerOptions,
  ) {
    this.zoom = clampZoom(options.zoom ?? 1);
    this.mode = options.mode ?? "continuous";
    this.dragAutoScroll = options.dragAutoScroll ?? true;
    const layerSettings = { devicePixelRatio: () => this.pixelRatio, ...options.layerOptions };
    this.markup = new MarkupCanvasLayer({ annotationsOn: () => [] }, layerSettings);
    this.highlights = new HighlightLayer(layerSettings);
    this.layers.push(this.markup, this.highlights.multiplied!, this.highlights);
    this.element.append(this.content);
    host.append(this.element);
    showScrollBars(this.element, { width: 0, height: 0 });
  }

  get devicePixelRatio(): number {
    const ratio = this.options.devicePixelRatio ?? globalThis.devicePixelRatio;
    return Number.isFinite(ratio) && ratio > 0 ? ratio : 1;
  }

  /** That of the pictures. */
  get pixelRatio(): number {
    return clampPixelRatio(this.devicePixelRatio, this.options.render?.maxPixelRatio);
  }

  get regionMargin(): number {
    return this.options.render?.regionMargin ?? 0.5;
  }

  get maxContentHeight(): number {
    return this.options.maxContentHeight ?? maxElementHeight(this.element.ownerDocument);
  }

  get isHidden(): boolean {
    return this.element.clientWidth === 0 || this.element.clientHeight === 0;
  }

  /** What the window shows, in content coordinates. */
  get viewport(): Rect {
    if (this.frozenViewport) return this.frozenViewport;
    if (this.isHidden) return this.lastViewport;
    if (this.#hiddenPlace) {
      this.element.scrollTo(this.#hiddenPlace.x, this.#hiddenPlace.y);
      this.#hiddenPlace = null;
    }
    const { scrollLeft: x, scrollTop: y, clientWidth, clientHeight } = this.element;
    return { x1: x, y1: y, x2: x + clientWidth, y2: y + clientHeight };
  }

  /**
   * Brings a content point to the window's top left corner, as far as the content reaches. `about` is the point of the
   * window that shall show the same as before.
   */
  scrollTo(x: number, y: number, about: Point | null = null): void {
    const width = rectWidth(this.viewport);
    const height = rectHeight(this.viewport);
    const left = clamp(x, 0, Math.max((this.layout?.width ?? 0) - width, 0));
    const top = clamp(y, 0, Math.max((this.layout?.height ?? 0) - height, 0));
    this.element.scrollLeft = left;
    this.element.scrollTop = top;
    const viewport = { x1: left, y1: top, x2: left + width, y2: top + height };
    if (this.frozenViewport) this.frozenViewport = viewport;
    if (this.isHidden) {
      this.lastViewport = viewport;
      this.#hiddenPlace = { x: left, y: top };
      return;
    }
    const { scrollLeft, scrollTop } = this.element;
    this.#missed = about && {
      x: x - scrollLeft,
      y: y - scrollTop,
      about: { x: about.x + scrollLeft, y: about.y + scrollTop },
      time: performance.now(),
    };
  }

  /**
   * How far the window would be beyond its place now if it could have gone all the way. It only counts for whoever goes
   * on zooming about the same point: for others, what they see there holds.
   */
  missedAbout(point: Point): Point {
    const missed = this.#missed;
    const goesOn = missed && performance.now() - missed.time < ZOOM_PAUSE_MS;
    return goesOn && pointsEqual(missed.about, point, ZOOM_TREMBLE) ? missed : ORIGIN;
  }

  pageView(page: number): PageView | null {
    return this.layout?.page(page)?.view ?? null;
  }

  clientToViewer(clientX: number, clientY: number): Point {
    const { element } = this;
    const box = element.getBoundingClientRect();
    // An ancestor may show the element scaled.
    const scaleX = box.width > 0 && element.offsetWidth > 0 ? box.width / element.offsetWidth : 1;
    const scaleY = box.height > 0 && element.offsetHeight > 0 ? box.height / element.offsetHeight : 1;
    return {
      x: (clientX - box.left) / scaleX - element.clientLeft + element.scrollLeft,
      y: (clientY - box.top) / scaleY - element.clientTop + element.scrollTop,
    };
  }

  pageAtViewer(point: Point): PointOnPage | null {
    const page = this.layout?.pageAt(point);
    return page ? { page: page.index, pdf: viewToPage(page.view, point) } : null;
  }
}
