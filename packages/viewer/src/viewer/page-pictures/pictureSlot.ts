import { normaliseDegrees, type PageView, viewSize } from "@quorvel/core/geometry";
import { freeCanvas, type PagePicture, type PictureCache } from "../../rendering/picture-cache";
import { type PixelRect, pixelRect, type RenderRequest, type RenderResult, regionKey } from "../../rendering/planning";
import type { CanvasPool } from "./canvasPool";

export interface ShownPicture {
  readonly request: RenderRequest;
  /** Where it lies on the whole page, in device pixels at the request's zoom. */
  readonly rect: PixelRect;
  readonly partial: boolean;
  /** The small picture that is kept of each page, stretched over all of it. */
  readonly isSmall: boolean;
}

/** A canvas with its place on the page, in CSS pixels. */
export interface PageImage {
  readonly image: HTMLCanvasElement;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** A picture that is shown with the canvas that it has in the cache. */
export interface Borrowed {
  readonly canvas: HTMLCanvasElement;
  readonly result: RenderResult;
  readonly cache: PictureCache;
}

/**
 * One of a page's two canvases. A drawn picture isn't copied: its own canvas comes into the page, and goes back to the
 * cache when the next one takes its place. A picture of another zoom is stretched, so that it holds out until then.
 */
export class PictureSlot {
  #canvas: HTMLCanvasElement;
  #picture: ShownPicture | null = null;
  #borrowed: Borrowed | null = null;

  constructor(
    root: HTMLElement,
    private readonly pool: CanvasPool,
    private readonly zIndex: number,
  ) {
    this.#canvas = pool.take();
    this.#style(this.#canvas);
    root.append(this.#canvas);
  }

  get picture(): ShownPicture | null {
    return this.#picture;
  }

  /** The cache's picture whose own canvas is shown. */
  get borrowed(): RenderResult | null {
    return this.#borrowed?.result ?? null;
  }

  showsFinal(request: RenderRequest): boolean {
    return (
      this.#picture !== null &&
      !this.#picture.partial &&
      regionKey(this.#picture.request) === regionKey(request) &&
      this.#picture.request.role === request.role
    );
  }

  /** Shows a picture with the canvas that it has in the cache, or with one of its own. */
  show({ request, partial }: RenderResult, view: PageView, source: Borrowed | HTMLCanvasElement): void {
    if (source instanceof HTMLCanvasElement) this.#replace(source, null);
    else {
      source.cache.markShown(source.result);
      this.#replace(source.canvas, source);
    }
    this.#picture = { request, rect: rectOnPage(view, request), partial, isSmall: false };
  }

  showSmall({ canvas, request }: PagePicture, view: PageView): void {
    const copy = this.pool.take(canvas.width, canvas.height);
    try {
      copy.width = canvas.width;
      copy.height = canvas.height;
      copy.getContext("2d")?.drawImage(canvas, 0, 0);
    } catch {
      this.pool.give(copy); // the small picture was freed meanwhile: the page stays white until it is drawn
      return;
    }
    this.#replace(copy, null);
    this.#picture = { request, rect: rectOnPage(view, request), partial: true, isSmall: true };
  }

  /** Fits the picture to the page's view. One of another rotation is dropped, unless the page is just turning. */
  place(view: PageView, mayTurn: boolean): void {
    if (!this.#picture) return;
    const { request, rect, partial } = this.#picture;
    const scale = view.zoom / request.zoom / request.devicePixelRatio;
    const turn = normaliseDegrees(view.rotation - request.rotation);
    if (turn !== 0 && (!mayTurn || partial || request.region || this.#canvas.width === 0)) {
      this.drop();
      return;
    }
    const page = viewSize(view);
    const width = rect.width * scale;
    const height = rect.height * scale;
    const { style } = this.#canvas;
    style.left = `${turn === 0 ? rect.x * scale : (page.width - width) / 2}px`;
    style.top = `${turn === 0 ? rect.y * scale : (page.height - height) / 2}px`;
    style.width = `${width}px`;
    style.height = `${height}px`;
    style.transform = turn === 0 ? "" : `rotate(${turn}deg)`;
  }

  /** The picture as it lies on the page; null for none, and while it is turned. */
  imageOn(view: PageView): PageImage | null {
    if (!this.#picture || this.#picture.request.rotation !== view.rotation || this.#canvas.width === 0) return null;
    const { request, rect } = this.#picture;
    const scale = view.zoom / request.zoom / request.devicePixelRatio;
    return {
      image: this.#canvas,
      x: rect.x * scale,
      y: rect.y * scale,
      width: rect.width * scale,
      height: rect.height * scale,
    };
  }

  /** Follows the page to its new place in the drawing. */
  moveTo(page: number, requests: ReadonlyMap<RenderRequest, RenderRequest>): void {
    if (!this.#picture) return;
    const { request } = this.#picture;
    this.#picture = { ...this.#picture, request: requests.get(request) ?? { ...request, page } };
  }

  drop(): void {
    if (this.#picture) this.#replace(this.pool.take(), null);
    this.#picture = null;
  }

  /** Gives back the canvas: the page goes. */
  end(): void {
    this.#giveBack();
    this.#picture = null;
  }

  #replace(canvas: HTMLCanvasElement, borrowed: Borrowed | null): void {
    this.#style(canvas);
    this.#canvas.replaceWith(canvas);
    this.#giveBack();
    this.#canvas = canvas;
    this.#borrowed = borrowed;
  }

  #giveBack(): void {
    this.#canvas.remove();
    if (this.#borrowed) this.#borrowed.cache.unshow(this.#borrowed.result);
    else if (this.pool.owns(this.#canvas)) this.pool.give(this.#canvas);
    else freeCanvas(this.#canvas);
    this.#borrowed = null;
  }

  #style({ style, width }: HTMLCanvasElement): void {
    style.display = width === 0 ? "none" : ""; // browsers composite an empty canvas like any other
    style.position = "absolute";
    style.left = "0";
    style.top = "0";
    style.zIndex = String(this.zIndex);
    style.pointerEvents = "none";
  }
}

function rectOnPage({ box: [x1, y1, x2, y2] }: PageView, request: RenderRequest): PixelRect {
  return pixelRect({ x1, y1, x2, y2 }, request);
}
