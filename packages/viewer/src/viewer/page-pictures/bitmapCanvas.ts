import { freePixels } from "../../rendering/picture-cache/freeCanvas";
import type { RenderResult } from "../../rendering/planning/renderRequest";

/**
 * A canvas that just shows a picture. Where no graphics card helps, a browser copies every canvas that was drawn on with
 * every frame, but not this kind.
 */
export function canvasOfBitmap(bitmap: ImageBitmap): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = bitmap.width;
  canvas.height = bitmap.height;
  canvas.getContext("bitmaprenderer")!.transferFromImageBitmap(bitmap);
  return canvas;
}

/** Shows a picture as it is now; null when there is no memory for it. */
export async function bitmapCanvas(pixels: RenderResult["pixels"]): Promise<HTMLCanvasElement | null> {
  try {
    return canvasOfBitmap(await createImageBitmap(pixels));
  } catch {
    return null;
  }
}

/** Makes a drawn picture ready to be shown, in place of the canvas that it was drawn on. */
export async function settled(result: RenderResult): Promise<RenderResult> {
  if (isBitmapCanvas(result.pixels)) return result;
  const canvas = await bitmapCanvas(result.pixels);
  if (!canvas) return result;
  freePixels(result.pixels);
  return { ...result, pixels: canvas };
}

/** What the renderer worker draws comes as such a canvas. */
function isBitmapCanvas(pixels: RenderResult["pixels"]): boolean {
  return pixels instanceof HTMLCanvasElement && pixels.getContext("bitmaprenderer") !== null;
}
