import { idleMoment } from "@quorvel/core/events/idleMoment";
import type { Matrix, PageView, Rect } from "@quorvel/core/geometry/geometry";
import { type CanvasContext, drawApart, isEmptyCanvas } from "../painting/canvas";
import { freeCanvas } from "../rendering/picture-cache/freeCanvas";
import { clampPixelRatio } from "../rendering/planning/planRenders";
import { remapPageMap } from "../rendering/remapPageMap";
import type { ViewerLayer } from "../viewer/pdf-viewer/layer";
import { nextFrame } from "./page-overlays/moments";
import {
  canvasStrips,
  coversNeeded,
  isInWindow,
  isSameBox,
  isSameButZoom,
  isSameShape,
  type MountedCanvas,
  pageToCanvasMatrix,
  partOnScreen,
  sizeCanvas,
  stretchCanvas,
  turnCanvas,
} from "./page-overlays/mountedCanvas";

export interface OverlaySettings {
  readonly createCanvas?: () => HTMLCanvasElement;
  readonly requestFrame?: (work: () => void) => void;
  readonly requestIdle?: (work: () => void) => void;
  readonly devicePixelRatio?: () => number;
  /** The canvas of a page with more device pixels covers only what may be seen. */
  readonly maxCanvasPixels?: number;
  /** A picture painted faster than this is painted again at each zoom; a slower one is stretched at first. */
  readonly zoomHoldMinPaintMs?: number;
  /** How long a stretched picture waits for its page. */
  readonly zoomHoldMs?: number;
  readonly onError?: (error: unknown) => void;
}

/** Which half of a split paint is under way. */
export interface PaintCull {
  /** In the canvas's pixels. */
  readonly rect: Rect;
  /** True when all but the rectangle is painted, false when it alone is. */
  readonly isOutside: boolean;
}

const DEFAULT_MAX_CANVAS_PIXELS = 4_300_000;
const RECENT_PAINTS = 100;
/** How long a busy page may put idle work off. */
const IDLE_PATIENCE_MS = 250;
/** After so long a paint in steps goes on with the next frame. */
const FRAME_SHARE_MS = 8;

/**
 * A layer with one canvas over each page that the viewer has built. Canvases are painted with the next frame, those out
 * of sight in idle moments. While the user zooms or turns pages, a layer that `holdsOnZoom` has its pictures stretched
 * and turned by CSS and paints them anew once the pages under them are there.
 */
export abstract class PageOverlays implements ViewerLayer {
  abstract readonly id: string;
  abstract readonly zIndex: number;
  readonly holdsOnZoom: boolean = false;

  /** How many paints there were, and the pages of the last hundred. */
  paints = 0;
  readonly recentPaints: number[] = [];
  /** Set while half a canvas is painted; the canvas is clipped to that half. */
  protected paintCull: PaintCull | null = null;

  readonly #settings: OverlaySettings;
  readonly #mounted = new Map<number, MountedCanvas>();
  /** Pages to paint with the next frame. */
  readonly #queued = new Set<number>();
  /** Pages to paint in an idle moment. */
  readonly #deferred = new Set<number>();
  #isFrameRequested = false;
  #isIdleRequested = false;
  /** Until the next frame after pages were moved: many are mounted at once then. */
  #isJustRemapped = false;

  constructor(settings: OverlaySettings = {}) {
    this.#settings = settings;
  }

  /** Draws one page's content. `matrix` leads from page space to the canvas's pixels. */
  protected abstract paintPage(
    context: CanvasContext,
    page: number,
    view: PageView,
    matrix: Matrix,
    canvas: HTMLCanvasElement,
  ): void;

  /** A page without content has an empty canvas. */
  hasContent(_page: number): boolean {
    return true;
  }

  /** In how many steps a page is painted; each frame does what it has time for. */
  protected paintStepsOf(_page: number): number {
    return 1;
  }

  /**
   * Gets on with what takes too long for one frame. Until it is ready the canvas stays as it is; one that is still empty
   * shows what there is.
   */
  protected prepare(_page: number, _view: PageView, _matrix: Matrix, _canvas: HTMLCanvasElement): boolean {
    return true;
  }

  /** Whether a page that changed keeps its picture for another frame, because this one has had its share of work. */
  protected waitsAFrame(_page: number): boolean {
    return false;
  }

  get mountedPages(): number[] {
    return [...this.#mounted.keys()];
  }

  get deferredPages(): number[] {
    return [...this.#deferred];
  }

  /** The pages whose pictures are turned by CSS. */
  get turnedPages(): number[] {
    return this.mountedPages.filter((page) => this.#mounted.get(page)?.turned);
  }

  /** The pages whose pictures are stretched by CSS. */
  get heldPages(): number[] {
    return this.mountedPages.filter((page) => this.#mounted.get(page)?.held);
  }

  canvasOf(page: number): HTMLCanvasElement | null {
    return this.#mounted.get(page)?.canvas ?? null;
  }

  protected viewOf(page: number): PageView | null {
    return this.#mounted.get(page)?.view ?? null;
  }

  /** What a page's canvas covers, in CSS pixels of the page. */
  areaOf(page: number): Rect | null {
    return this.#mounted.get(page)?.area ?? null;
  }

  pixelRatioOf(page: number): number {
    return this.#mounted.get(page)?.pixelRatio ?? 1;
  }

  mount(page: number, pageElement: HTMLElement, view: PageView, visible: Rect): void {
    this.unmount(page);
    const canvas = this.newCanvas();
    Object.assign(canvas.style, { position: "absolute", zIndex: `${this.zIndex}`, pointerEvents: "none" });
    pageElement.append(canvas);
    const mounted: MountedCanvas = {
      canvas,
      page,
      view,
      visible,
      area: visible,
      pixelRatio: 1,
      sizedFor: { view, area: visible },
      outdated: true,
      painted: false,
      paintMs: 0,
      preparingMs: 0,
      rest: null,
      strips: [],
      viewFirst: false,
      held: null,
      turned: false,
      moved: false,
    };
    this.#mounted.set(page, mounted);
    this.#size(mounted);
    if (this.#isJustRemapped && !isInWindow(mounted)) this.#defer(page);
    else this.#queue(page);
  }

  update(page: number, view: PageView, visible: Rect): void {
    const mounted = this.#mounted.get(page);
    if (!mounted) return;
    const previous = mounted.view;
    mounted.view = view;
    mounted.visible = visible;
    if (mounted.turned) this.#updateTurned(mounted, previous);
    else this.#updateUpright(mounted, previous);
  }

  turnHold(page: number, view: PageView, visible: Rect): boolean {
    const mounted = this.#mounted.get(page);
    if (!mounted || !this.#canTurn(mounted, view)) return false;
    Object.assign(mounted, { view, visible, turned: true });
    turnCanvas(mounted);
    this.#queued.delete(page);
    this.#requestFrame(() => {
      if (this.#isMounted(mounted) && mounted.turned) this.#defer(mounted.page);
    });
    return true;
  }

  unmount(page: number): void {
    const mounted = this.#mounted.get(page);
    if (!mounted) return;
    this.#mounted.delete(page);
    this.#queued.delete(page);
    this.#deferred.delete(page);
    dropHold(mounted);
    mounted.canvas.remove();
    freeCanvas(mounted.canvas);
  }

  /** Lets the canvases follow their pages to new places; those of pages that are gone go too. */
  protected rekeyMounted(oldToNew: ReadonlyMap<number, number>): void {
    const { held, dropped } = remapPageMap(this.#mounted, oldToNew);
    for (const page of dropped) this.unmount(page);
    const waiting = new Set([...this.#queued, ...this.#deferred]);
    this.#mounted.clear();
    this.#queued.clear();
    this.#deferred.clear();
    for (const [page, mounted] of held) {
      this.#mounted.set(page, mounted);
      if (waiting.has(mounted.page)) this.#queued.add(page);
      mounted.page = page;
      mounted.moved = true;
    }
    this.#isJustRemapped = true;
    this.#requestPaints();
  }

  /** Tells that all pages but these only change their place. */
  markMoved(pages: readonly number[]): void {
    for (const [page, mounted] of this.#mounted) if (!pages.includes(page)) mounted.moved = true;
  }

  bitmapShown(page: number): void {
    const mounted = this.#mounted.get(page);
    const held = mounted?.held;
    if (!held) return;
    if (!held.isFresh) {
      this.#endHold(mounted);
      return;
    }
    // The page's picture was there already. Painting at every step of a zoom would hold that up.
    this.#requestIdle(() => {
      if (mounted.held === held) this.#endHold(mounted);
    });
  }

  /** Has one page painted anew, or all, because their content has changed. */
  invalidate(page?: number): void {
    for (const [index, mounted] of this.#mounted) {
      if (page !== undefined && page !== index) continue;
      Object.assign(mounted, { rest: null, strips: [] }); // what is painted already may be out of date too
      if (mounted.turned) this.#defer(index);
      else this.#queue(index);
    }
  }

  /** Paints at once what waits for the next frame. */
  flush(): void {
    this.#paintAll(this.#queued, () => this.#requestPaints());
  }

  newCanvas(): HTMLCanvasElement {
    return this.#settings.createCanvas?.() ?? document.createElement("canvas");
  }

  protected reportError(error: unknown): void {
    this.#settings.onError?.(error);
  }

  get #pixelRatio(): number {
    return this.#settings.devicePixelRatio?.() ?? clampPixelRatio(globalThis.devicePixelRatio);
  }

  #requestFrame(work: () => void): void {
    (this.#settings.requestFrame ?? nextFrame)(work);
  }

  #requestIdle(work: () => void): void {
    const { requestIdle } = this.#settings;
    if (requestIdle) requestIdle(work);
    else void idleMoment(IDLE_PATIENCE_MS).then(work);
  }

  #isMounted(mounted: MountedCanvas): boolean {
    return this.#mounted.get(mounted.page) === mounted;
  }

  #size(mounted: MountedCanvas): void {
    const { maxCanvasPixels = DEFAULT_MAX_CANVAS_PIXELS } = this.#settings;
    sizeCanvas(mounted, this.#pixelRatio, maxCanvasPixels, this.hasContent(mounted.page));
  }

  /** Has the canvas sized and painted anew. Its picture stays till then where it fits, so that nothing flickers. */
  #renew(mounted: MountedCanvas): void {
    dropHold(mounted);
    if (!mounted.turned && isSameButZoom(mounted.view, mounted.sizedFor.view)) {
      Object.assign(mounted, { outdated: true, painted: false, rest: null, strips: [] });
      stretchCanvas(mounted);
    } else this.#size(mounted);
    this.#queue(mounted.page);
  }

  #updateTurned(mounted: MountedCanvas, previous: PageView): void {
    const { view, pixelRatio } = mounted;
    if (!isSameButZoom(view, previous) || pixelRatio !== this.#pixelRatio) this.#renew(mounted);
    else if (view.zoom !== previous.zoom) turnCanvas(mounted);
  }

  #updateUpright(mounted: MountedCanvas, previous: PageView): void {
    const { page, view } = mounted;
    if (this.#deferred.has(page) && isInWindow(mounted)) this.#queue(page);
    const isAsBefore = isSameShape(view, previous) && mounted.pixelRatio === this.#pixelRatio && coversNeeded(mounted);
    const isInPlace = view.offsetX === previous.offsetX && view.offsetY === previous.offsetY;
    const isOnlyMoved = mounted.moved && mounted.painted && !mounted.held;
    if (isAsBefore && (isInPlace || isOnlyMoved)) return;
    if (this.#canHold(mounted)) this.#hold(mounted);
    else this.#renew(mounted);
  }

  /** Whether the picture may be stretched to the present zoom for a while. One that is painted fast needn't be. */
  #canHold(mounted: MountedCanvas): boolean {
    const { canvas, view, sizedFor, pixelRatio, painted, paintMs, held, moved } = mounted;
    return (
      this.holdsOnZoom &&
      !isEmptyCanvas(canvas) &&
      view.zoom !== sizedFor.view.zoom &&
      isSameButZoom(view, sizedFor.view) &&
      pixelRatio === this.#pixelRatio &&
      (held !== null || (painted && (moved || paintMs >= (this.#settings.zoomHoldMinPaintMs ?? 8))))
    );
  }

  #hold(mounted: MountedCanvas): void {
    stretchCanvas(mounted);
    if (mounted.held) return;
    const timer = setTimeout(() => this.#endHold(mounted), this.#settings.zoomHoldMs ?? 1000);
    const held = { timer, isFresh: true };
    mounted.held = held;
    this.#requestFrame(() => {
      held.isFresh = false;
    });
  }

  #endHold(mounted: MountedCanvas): void {
    mounted.viewFirst = true;
    this.#renew(mounted);
  }

  #canTurn(mounted: MountedCanvas, view: PageView): boolean {
    const { canvas, view: from, painted, held, rest, turned, pixelRatio } = mounted;
    return (
      this.holdsOnZoom &&
      painted &&
      !held &&
      !rest &&
      !turned &&
      view.rotation !== from.rotation &&
      view.zoom === from.zoom &&
      isSameBox(view, from) &&
      !isEmptyCanvas(canvas) &&
      pixelRatio === this.#pixelRatio
    );
  }

  #queue(page: number): void {
    this.#deferred.delete(page);
    this.#queued.add(page);
    this.#requestPaints();
  }

  #requestPaints(): void {
    if (this.#isFrameRequested) return;
    this.#isFrameRequested = true;
    this.#requestFrame(() => {
      this.#isFrameRequested = false;
      this.#isJustRemapped = false;
      this.flush();
    });
  }

  #defer(page: number): void {
    this.#deferred.add(page);
    this.#requestIdlePaints();
  }

  #requestIdlePaints(): void {
    if (this.#isIdleRequested) return;
    this.#isIdleRequested = true;
    this.#requestIdle(() => {
      this.#isIdleRequested = false;
      this.#paintAll(this.#deferred, () => this.#requestIdlePaints());
    });
  }

  /** A paint that fails ends the round; the pages after it get another one. */
  #paintAll(pages: Set<number>, requestAnother: () => void): void {
    try {
      for (const page of [...pages]) {
        const mounted = this.#mounted.get(page);
        if (pages.delete(page) && mounted) this.#paint(mounted);
      }
    } finally {
      if (pages.size > 0) requestAnother();
    }
  }

  #paint(mounted: MountedCanvas): void {
    const { canvas, page } = mounted;
    if (mounted.held) return;
    if (this.waitsAFrame(page) && mounted.painted) {
      this.#queue(page);
      return;
    }
    this.paints++;
    this.recentPaints.push(page);
    if (this.recentPaints.length > RECENT_PAINTS) this.recentPaints.shift();
    const isWrong = mounted.outdated || mounted.turned || isEmptyCanvas(canvas) === this.hasContent(page);
    if (isWrong) this.#size(mounted);
    const context = isEmptyCanvas(canvas) ? null : canvas.getContext("2d");
    if (!context) return;

    const begunAt = performance.now();
    const isReady = this.prepare(page, mounted.view, pageToCanvasMatrix(mounted), canvas);
    mounted.preparingMs += performance.now() - begunAt;
    if (!isReady) {
      this.#queue(page);
      if (mounted.painted) return;
      this.#paintPart(context, mounted, null);
      return;
    }
    if (mounted.strips.length > 0 || this.paintStepsOf(page) > 1) {
      this.#paintStrip(context, mounted);
      return;
    }
    const cull = nextCull(mounted);
    const startedAt = performance.now();
    this.#paintPart(context, mounted, cull);
    const ms = performance.now() - startedAt + (mounted.rest?.ms ?? 0) + mounted.preparingMs;
    mounted.preparingMs = 0;
    if (cull && !cull.isOutside) {
      mounted.rest = { done: cull.rect, ms };
      this.#queue(page);
    } else Object.assign(mounted, { rest: null, painted: true, paintMs: ms });
  }

  #paintStrip(context: CanvasRenderingContext2D, mounted: MountedCanvas): void {
    const isFirst = mounted.strips.length === 0;
    const strips = isFirst ? canvasStrips(mounted, this.paintStepsOf(mounted.page)) : [...mounted.strips];
    const startedAt = performance.now();
    do this.#paintPart(context, mounted, { rect: strips.shift()!, isOutside: false });
    while (strips.length > 0 && performance.now() - startedAt < FRAME_SHARE_MS);
    const paintMs = performance.now() - startedAt + (isFirst ? 0 : mounted.paintMs);
    const isDone = strips.length === 0;
    Object.assign(mounted, { strips, paintMs, rest: null, viewFirst: false, painted: isDone });
    if (!isDone) this.#queue(mounted.page);
  }

  #paintPart(context: CanvasRenderingContext2D, mounted: MountedCanvas, cull: PaintCull | null): void {
    const { canvas, page, view } = mounted;
    this.paintCull = cull;
    try {
      drawApart(context, () => {
        if (cull) clipTo(context, cull);
        context.clearRect(0, 0, canvas.width, canvas.height);
        this.paintPage(context, page, view, pageToCanvasMatrix(mounted), canvas);
      });
    } finally {
      this.paintCull = null;
    }
  }
}

function dropHold(mounted: MountedCanvas): void {
  clearTimeout(mounted.held?.timer);
  mounted.held = null;
}

/** The half that is painted next; null for the whole canvas. */
function nextCull(mounted: MountedCanvas): PaintCull | null {
  if (mounted.rest) return { rect: mounted.rest.done, isOutside: true };
  const rect = mounted.viewFirst ? partOnScreen(mounted) : null;
  mounted.viewFirst = false;
  return rect && { rect, isOutside: false };
}

function clipTo(context: CanvasRenderingContext2D, { rect, isOutside }: PaintCull): void {
  const { canvas } = context;
  context.beginPath();
  context.rect(rect.x1, rect.y1, rect.x2 - rect.x1, rect.y2 - rect.y1);
  if (isOutside) context.rect(0, 0, canvas.width, canvas.height);
  context.clip("evenodd");
}
