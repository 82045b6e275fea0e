import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { ClientRect } from "@app/state/engine-access/operations/paging";

/** In pixels of the screen. */
const CELL = 4;
/** From 0 to 255: paler things are paper, or a tint on it. */
const PALEST_INK = 196;
const MAX_PIXELS = 4e6;

/** The canvases on which the viewer shows pages, the sharpest last. */
function pagePictures(): HTMLCanvasElement[] {
  const element = callEngine("Looking at the drawing", (adapter) => adapter.engineHandles()?.viewer.element);
  const levelOf = (canvas: Element) =>
    Number((canvas.closest("[style*='z-index']") as HTMLElement | null)?.style.zIndex);
  return [...(element?.querySelectorAll("canvas") ?? [])]
    .filter((canvas) => levelOf(canvas) === 10 || levelOf(canvas) === 20)
    .sort((a, b) => levelOf(a) - levelOf(b));
}

/** How much of an area of the window the drawing covers, from 0 to 1. What can't be read counts as white. */
export function inkIn({ x, y, width, height }: ClientRect): number {
  const [columns, rows] = [Math.ceil(width / CELL), Math.ceil(height / CELL)];
  if (!(columns > 0 && rows > 0) || columns * rows * CELL ** 2 > MAX_PIXELS) return 0;
  const canvas = new OffscreenCanvas(columns * CELL, rows * CELL);
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) return 0;
  context.fillStyle = "white";
  context.fillRect(0, 0, canvas.width, canvas.height);
  try {
    for (const picture of pagePictures()) {
      const box = picture.getBoundingClientRect();
      if (picture.width > 0 && picture.height > 0 && box.width > 0) {
        context.drawImage(picture, box.x - x, box.y - y, box.width, box.height);
      }
    }
    return darkCells(context.getImageData(0, 0, canvas.width, canvas.height), columns) / (columns * rows);
  } catch {
    return 0;
  }
}

function darkCells({ data, width }: ImageData, columns: number): number {
  const dark = new Set<number>();
  for (let at = 0; at < data.length; at += 4) {
    if (Math.min(data[at]!, data[at + 1]!, data[at + 2]!) >= PALEST_INK) continue;
    const pixel = at / 4;
    dark.add(Math.floor(pixel / width / CELL) * columns + Math.floor((pixel % width) / CELL));
  }
  return dark.size;
}
