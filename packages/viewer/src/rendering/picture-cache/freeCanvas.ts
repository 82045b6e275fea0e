import type { RenderResult } from "../planning/renderRequest";

/** Gives back a canvas's memory at once; a browser may hold on to that of an unused canvas for long. */
export function freeCanvas(canvas: HTMLCanvasElement | OffscreenCanvas): void {
  try {
    canvas.width = 0;
    canvas.height = 0;
  } catch {
    // Whoever took over its drawing frees it.
  }
}

/** Image data is left to the collector. */
export function freePixels(pixels: RenderResult["pixels"]): void {
  if ("getContext" in pixels) freeCanvas(pixels);
}
