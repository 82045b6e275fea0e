import type { Size } from "@quorvel/core/geometry/geometry";
import { freeCanvas } from "../../rendering/picture-cache/freeCanvas";
import { type AllocatedCanvas, allocateRenderCanvas } from "../../rendering/planning/renderCanvas";
import type { RenderResult } from "../../rendering/planning/renderRequest";
import { FrameCanvas } from "../renderer/frameCanvas";
import type { CanvasAndContext, CanvasFactory, PageRenderOptions, RenderCanvas } from "../renderer/rendererLibrary";

/** What a page is drawn on. */
export interface Surface extends Size {
  /** Of the wanted size. */
  readonly scale: number;
  /** Tells the renderer where to draw. */
  readonly target: Pick<PageRenderOptions, "canvas" | "canvasContext">;
  /** What is drawn so far, with what belongs on top of it, on a canvas of the caller's own. */
  copy(overlay: RenderCanvas | null): HTMLCanvasElement | null;
  /** The finished picture, which is the caller's from now on. */
  take(): RenderResult["pixels"];
  free(): void;
}

/** Only a canvas of the browser can be shown, or be drawn by the renderer worker. */
export function hasBrowserCanvases(): boolean {
  return typeof HTMLCanvasElement !== "undefined";
}

/** A canvas as large as wanted, or as large as the browser can draw. */
export class CanvasSurface implements Surface {
  readonly width: number;
  readonly height: number;
  readonly scale: number;
  readonly target: Surface["target"];
  readonly #factory: CanvasFactory;
  readonly #canvas: CanvasAndContext;

  /** With `isOnPage` the page's thread draws on it, whether or not there is a renderer worker. */
  constructor(factory: CanvasFactory, wanted: Size, isOnPage: boolean) {
    const allocated = allocate(factory, wanted);
    const { canvas, context } = allocated.target;
    this.width = allocated.width;
    this.height = allocated.height;
    this.scale = allocated.scale;
    this.target = isOnPage ? { canvasContext: context } : { canvas };
    this.#factory = factory;
    this.#canvas = allocated.target;
  }

  fillWhite(): void {
    const { context } = this.#canvas;
    context.fillStyle = "#ffffff";
    context.fillRect(0, 0, this.width, this.height);
  }

  copy(overlay: RenderCanvas | null): HTMLCanvasElement {
    const { canvas, context } = this.#factory.create(this.width, this.height);
    context.drawImage(this.#canvas.canvas, 0, 0);
    if (overlay) context.drawImage(overlay, 0, 0);
    return canvas;
  }

  take(): RenderResult["pixels"] {
    const { canvas, context } = this.#canvas;
    if (hasBrowserCanvases()) return canvas;
    const pixels = context.getImageData(0, 0, this.width, this.height);
    this.free();
    return pixels;
  }

  free(): void {
    this.#factory.destroy(this.#canvas);
  }
}

function allocate(factory: CanvasFactory, { width, height }: Size): AllocatedCanvas<CanvasAndContext> {
  const canvas = allocateRenderCanvas(
    width,
    height,
    (...size) => factory.create(...size),
    ({ context }) => context,
    (target) => factory.destroy(target),
  );
  if (!canvas) throw new Error(`no canvas of ${width} x ${height} pixels could be drawn on`);
  return canvas;
}

/** A larger picture may have to be made smaller, which only a canvas of the page tells. */
const MAX_FRAME_PIXELS = 64_000_000;
const MAX_FRAME_SIDE = 16_384;

/** Shows what the renderer worker draws, at no cost to the page's thread. */
export class FrameSurface implements Surface {
  readonly width: number;
  readonly height: number;
  readonly scale = 1;
  readonly target: Surface["target"];
  readonly #frames: FrameCanvas;
  #copied: HTMLCanvasElement | null = null;

  constructor({ width, height }: Size) {
    this.width = width;
    this.height = height;
    this.#frames = new FrameCanvas(width, height);
    this.target = { canvas: this.#frames.asCanvas };
  }

  static fits({ width, height }: Size): boolean {
    return width * height <= MAX_FRAME_PIXELS && Math.max(width, height) <= MAX_FRAME_SIDE;
  }

  copy(): HTMLCanvasElement | null {
    const copy = this.#frames.take();
    if (copy) this.#copied = copy;
    return copy;
  }

  take(): HTMLCanvasElement {
    const picture = this.#frames.take() ?? this.#copiedAgain();
    if (!picture) throw new Error("the renderer worker sent no picture");
    return picture;
  }

  /** The last picture comes a moment before the render ends, and may have been shown as an early one meanwhile. */
  #copiedAgain(): HTMLCanvasElement | null {
    if (this.#copied?.width !== this.width) return null; // freed, or there was none
    const picture = Object.assign(document.createElement("canvas"), { width: this.width, height: this.height });
    picture.getContext("2d")?.drawImage(this.#copied, 0, 0);
    return picture;
  }

  free(): void {
    const picture = this.#frames.take();
    if (picture) freeCanvas(picture);
  }
}
