import type { RenderCanvas } from "./rendererLibrary";

/**
 * Takes the pictures of the renderer worker as they come. On a canvas of the page, which the renderer would draw them
 * on, each has to be allocated and copied, and that holds up input for as long.
 */
export class FrameCanvas {
  #shown: HTMLCanvasElement | null = null;

  constructor(
    readonly width: number,
    readonly height: number,
  ) {}

  /** For the renderer, which asks for it before each picture. */
  getContext() {
    return { drawImage: (frame: ImageBitmap) => this.#show(frame) };
  }

  /** The last picture, on a canvas that is the caller's from now on; null when none has come since the last call. */
  take(): HTMLCanvasElement | null {
    const shown = this.#shown;
    this.#shown = null;
    return shown;
  }

  /** To be given to the renderer, which uses no more of a canvas than there is here while its worker draws. */
  get asCanvas(): RenderCanvas {
    return this as unknown as RenderCanvas;
  }

  #show(frame: ImageBitmap): void {
    this.#shown ??= Object.assign(document.createElement("canvas"), { width: this.width, height: this.height });
    this.#shown.getContext("bitmaprenderer")!.transferFromImageBitmap(frame);
  }
}
