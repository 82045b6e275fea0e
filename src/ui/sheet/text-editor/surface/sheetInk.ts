/*
 * Copies what the page canvases show under a rectangle onto one small white canvas, then looks
 * there for a pixel dark enough to count as ink.
 */
import type { ClientRect } from "@app/state/engine-access/operations/paging";

/** Screen pixels that are looked at as one. */
const COARSE = 4;
/** Paper is lighter. */
const LIGHTEST_INK = 240;

/** Whether anything is drawn on the sheets in a part of the window. */
export function isInkAt(rect: ClientRect): boolean {
  const picture = document.createElement("canvas");
  picture.width = Math.max(1, Math.round(rect.width / COARSE));
  picture.height = Math.max(1, Math.round(rect.height / COARSE));
  const context = picture.getContext("2d", { willReadFrequently: true });
  if (!context) return false;
  // A new canvas is transparent black, which would read as 0 and count as ink.
  context.fillStyle = "#fff";
  context.fillRect(0, 0, picture.width, picture.height);
  for (const canvas of document.querySelectorAll<HTMLCanvasElement>(".viewport .page canvas")) {
    const { left, top, right, bottom, width, height } = canvas.getBoundingClientRect();
    const isBeside = right <= rect.x || left >= rect.x + rect.width || bottom <= rect.y || top >= rect.y + rect.height;
    // drawImage throws for a canvas without width or height.
    if (isBeside || canvas.width === 0 || canvas.height === 0) continue;
    context.drawImage(canvas, (left - rect.x) / COARSE, (top - rect.y) / COARSE, width / COARSE, height / COARSE);
  }
  const { data } = context.getImageData(0, 0, picture.width, picture.height);
  for (let at = 0; at < data.length; at += 4) {
    // The lowest channel decides, so pure yellow counts as ink through its blue of 0.
    if (Math.min(data[at]!, data[at + 1]!, data[at + 2]!) < LIGHTEST_INK) return true;
  }
  return false;
}
