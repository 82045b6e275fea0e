import type { PageView } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { viewSize } from "@quorvel/core/geometry/page";
import { hideWhileEmpty } from "../../painting/canvas";
import { freeCanvas } from "../../rendering/picture-cache/freeCanvas";
import type { PagePicture } from "../../rendering/picture-cache/pagePictureStore";
import type { PictureCache } from "../../rendering/picture-cache/pictureCache";
import { regionKey } from "../../rendering/planning/comparing";
import { type PixelRect, pixelRect } from "../../rendering/planning/renderCanvas";
import type { RenderRequest, RenderResult } from "../../rendering/planning/renderRequest";
import type { CanvasPool } from "./canvasPool";
import { PictureStrips } from "./pictureStrips";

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

/** A large picture whose strips come into the page beneath the one that is shown. */
interface Expected {
  readonly source: Borrowed;
  readonly picture: ShownPicture;
  readonly strips: PictureStrips;
}

/**
 * One of a page's two canvases. A drawn picture isn't copied: its own canvas comes into the page, and goes back to the
 * cache when the next one takes its place. A picture of another zoom is stretched, so that it holds out until then.
 */
export class PictureSlot {
  #canvas: HTMLCanvasElement;
  #picture: ShownPicture | null = null;
  #borrowed: Borrowed | null = null;
  /** Stand in the page for the canvas. */
  #strips: PictureStrips | null = null;
  #expected: Expected | null = null;

  constructor(
    root: HTMLElement,
    private readonly pool: CanvasPool,
    private readonly zIndex: number,
  ) {
    this.#canvas = pool.take();
    this.#style(this.#canvas);
    root.append(this.#canvas);
  }

  /** What is in the page. */
  get #element(): HTMLElement {
    return this.#strips?.element ?? this.#canvas;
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

  /** Begins to show a large picture: its strips come beneath what is shown until `showExpected`. */
  expect({ request, partial }: RenderResult, view: PageView, source: Borrowed): PictureStrips {
    this.forgetExpected();
    source.cache.markShown(source.result);
    const strips = new PictureStrips(source.canvas);
    const picture = { request, rect: rectOnPage(view, request), partial, isSmall: false };
    this.#expected = { source, picture, strips };
    this.#style(strips.element);
    layOut(strips.element, picture, view);
    this.#element.before(strips.element);
    return strips;
  }

  expects({ pixels }: RenderResult): boolean {
    return this.#expected?.source.canvas === pixels;
  }

  showExpected(): void {
    const expected = this.#expected;
    if (!expected) return;
    this.#expected = null;
    this.#giveBack();
    this.#canvas = expected.source.canvas;
    this.#borrowed = expected.source;
    this.#strips = expected.strips;
    this.#picture = expected.picture;
  }

  /** The picture before stays. */
  forgetExpected(): void {
    const expected = this.#expected;
    this.#expected = null;
    expected?.strips.free();
    expected?.source.cache.unshow(expected.source.result);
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
    const { request, partial } = this.#picture ?? {};
    const isTurned = request !== undefined && request.rotation !== view.rotation;
    if (isTurned && (!mayTurn || partial || request.region || this.#canvas.width === 0)) this.drop();
    if (this.#picture) layOut(this.#element, this.#picture, view);
    if (this.#expected) layOut(this.#expected.strips.element, this.#expected.picture, view);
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
    this.forgetExpected();
    if (!this.#picture) return;
    const { request } = this.#picture;
    this.#picture = { ...this.#picture, request: requests.get(request) ?? { ...request, page } };
  }

  drop(): void {
    this.forgetExpected();
    if (this.#picture) this.#replace(this.pool.take(), null);
    this.#picture = null;
  }

  /** Gives back the canvas: the page goes. */
  end(): void {
    this.forgetExpected();
    this.#giveBack();
    this.#picture = null;
  }

  #replace(canvas: HTMLCanvasElement, borrowed: Borrowed | null): void {
    this.forgetExpected();
    this.#style(canvas);
    this.#element.replaceWith(canvas);
    this.#giveBack();
    this.#canvas = canvas;
    this.#borrowed = borrowed;
  }

  #giveBack(): void {
    this.#element.remove();
    this.#strips?.free();
    this.#strips = null;
    if (this.#borrowed) this.#borrowed.cache.unshow(this.#borrowed.result);
    else if (this.pool.owns(this.#canvas)) this.pool.give(this.#canvas);
    else freeCanvas(this.#canvas);
    this.#borrowed = null;
  }

  #style(element: HTMLElement): void {
    const { style } = element;
    if (element instanceof HTMLCanvasElement) hideWhileEmpty(element);
    style.position = "absolute";
    style.left = "0";
    style.top = "0";
    style.zIndex = String(this.zIndex);
    style.pointerEvents = "none";
  }
}

/** Stretches a picture to the page's view, and turns it about the middle of the page. */
function layOut({ style }: HTMLElement, { request, rect }: ShownPicture, view: PageView): void {
  const scale = view.zoom / request.zoom / request.devicePixelRatio;
  const turn = normaliseDegrees(view.rotation - request.rotation);
  const page = viewSize(view);
  const width = rect.width * scale;
  const height = rect.height * scale;
  style.left = `${turn === 0 ? rect.x * scale : (page.width - width) / 2}px`;
  style.top = `${turn === 0 ? rect.y * scale : (page.height - height) / 2}px`;
  style.width = `${width}px`;
  style.height = `${height}px`;
  style.transform = turn === 0 ? "" : `rotate(${turn}deg)`;
}

function rectOnPage({ box: [x1, y1, x2, y2] }: PageView, request: RenderRequest): PixelRect {
  return pixelRect({ x1, y1, x2, y2 }, request);
}
