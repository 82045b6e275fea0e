import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";

/** Keeps the view steady while a page operation writes the drawing anew: what was on the screen stays until it is drawn again. */

type CoveredViewer = Pick<PdfViewer, "element" | "bitmapOf" | "currentPage">;

/** However long drawing takes, nothing old stays on the screen for longer. */
const LONGEST_COVER_MS = 6000;
/** Over the page's pictures and markups, beneath the layers that a hand works on. */
const CARRY_Z_INDEX = 15;
/** Of one kept page. A sheet that is zoomed in far is kept coarser. */
const MAX_KEPT_PIXELS = 16_000_000;

export async function runWithViewCover<Result>(
  currentViewer: () => CoveredViewer | null,
  operation: () => Promise<Result>,
): Promise<Result> {
  const before = currentViewer();
  const pictures = before ? snapshotPages(before.element) : new Map<number, HTMLCanvasElement>();
  const cover = before && coverView(before.element);
  try {
    return await operation();
  } finally {
    const after = currentViewer();
    if (after) carryPageSnapshots(after, pictures);
    if (cover) removeWhenPainted(cover, after);
  }
}

/** What each page shows now, by its place from 0. */
export function snapshotPages(viewerElement: HTMLElement): Map<number, HTMLCanvasElement> {
  const pictures = new Map<number, HTMLCanvasElement>();
  for (const { index, element, box } of pagesOf(viewerElement)) {
    if (paintedCanvases(element).length === 0) continue;
    const scale = Math.min(1, Math.sqrt(MAX_KEPT_PIXELS / (box.width * box.height)));
    const picture = makeCanvas(box.width * scale, box.height * scale);
    const context = picture.getContext("2d");
    if (!context) continue;
    context.scale(scale, scale);
    context.translate(-box.left, -box.top);
    drawPage(context, element, box);
    pictures.set(index, picture);
  }
  return pictures;
}

/** Puts old pictures on the pages of their places until each page has one of its own. */
export function carryPageSnapshots(viewer: CoveredViewer, pictures: ReadonlyMap<number, HTMLCanvasElement>): void {
  const waiting = new Map(pictures);
  const end = performance.now() + LONGEST_COVER_MS;
  const hasOwnPicture = (page: number) => {
    const shown = viewer.bitmapOf(page);
    return Boolean(shown?.main ?? shown?.backdrop);
  };
  const look = () => {
    const isLate = performance.now() >= end;
    for (const [page, picture] of waiting) {
      if (isLate || hasOwnPicture(page)) {
        picture.remove();
        waiting.delete(page);
      } else if (!picture.isConnected) {
        picture.className = "page-carry";
        picture.style.cssText = `position:absolute;inset:0;width:100%;height:100%;z-index:${CARRY_Z_INDEX};pointer-events:none`;
        viewer.element.querySelector(`.page[data-page="${page}"]`)?.append(picture);
      }
    }
    if (waiting.size > 0) requestAnimationFrame(look);
  };
  look();
}

/** Lays a picture of the whole view over it. */
function coverView(viewerElement: HTMLElement): HTMLCanvasElement | null {
  const view = viewerElement.getBoundingClientRect();
  const ratio = window.devicePixelRatio || 1;
  const cover = makeCanvas(view.width * ratio, view.height * ratio);
  const context = cover.getContext("2d");
  if (!context || view.width < 1 || view.height < 1) return null;
  context.fillStyle = backgroundOf(viewerElement);
  context.fillRect(0, 0, cover.width, cover.height);
  context.scale(ratio, ratio);
  context.translate(-view.left, -view.top);
  for (const { element, box } of pagesOf(viewerElement)) {
    const isInView = box.left < view.right && box.right > view.left && box.top < view.bottom && box.bottom > view.top;
    if (isInView) drawPage(context, element, box);
  }
  cover.className = "view-cover";
  cover.style.cssText =
    `position:fixed;left:${view.left}px;top:${view.top}px;width:${view.width}px;height:${view.height}px;` +
    "z-index:1;pointer-events:none";
  (viewerElement.parentElement ?? document.body).append(cover);
  return cover;
}

function removeWhenPainted(cover: HTMLCanvasElement, viewer: CoveredViewer | null): void {
  const end = performance.now() + LONGEST_COVER_MS;
  const look = () => {
    if (!viewer || centrePagePainted(viewer) || performance.now() >= end) cover.remove();
    else requestAnimationFrame(look);
  };
  look();
}

function centrePagePainted(viewer: CoveredViewer): boolean {
  const shown = viewer.bitmapOf(viewer.currentPage);
  return Boolean(shown?.main ?? shown?.backdrop);
}

interface ShownPage {
  readonly index: number;
  readonly element: HTMLElement;
  readonly box: DOMRect;
}

function pagesOf(viewerElement: HTMLElement): ShownPage[] {
  return [...viewerElement.querySelectorAll<HTMLElement>(".page[data-page]")]
    .map((element) => ({ index: Number(element.dataset.page), element, box: element.getBoundingClientRect() }))
    .filter(({ index, box }) => Number.isInteger(index) && index >= 0 && box.width >= 1 && box.height >= 1);
}

/** From the bottom up. */
function paintedCanvases(page: HTMLElement): HTMLCanvasElement[] {
  const canvases = [...page.querySelectorAll("canvas")].filter(
    (canvas) => canvas.width > 0 && canvas.height > 0 && canvas.checkVisibility({ visibilityProperty: true }),
  );
  return canvases.sort((a, b) => heightOn(page, a) - heightOn(page, b));
}

function heightOn(page: HTMLElement, canvas: HTMLElement): number {
  let layer = canvas;
  while (layer.parentElement && layer.parentElement !== page) layer = layer.parentElement;
  return Number(getComputedStyle(layer).zIndex) || 0;
}

/** Draws in the window's pixels. */
function drawPage(context: CanvasRenderingContext2D, page: HTMLElement, box: DOMRect): void {
  context.save();
  context.beginPath();
  context.rect(box.left, box.top, box.width, box.height);
  context.clip();
  context.fillStyle = "#fff";
  context.fillRect(box.left, box.top, box.width, box.height);
  for (const canvas of paintedCanvases(page)) {
    const { left, top, width, height } = canvas.getBoundingClientRect();
    context.drawImage(canvas, left, top, width, height);
  }
  context.restore();
}

function backgroundOf(element: HTMLElement): string {
  for (let at: HTMLElement | null = element; at; at = at.parentElement) {
    const { backgroundColor } = getComputedStyle(at);
    if (backgroundColor !== "transparent" && !/[,/]\s*0\)$/.test(backgroundColor)) return backgroundColor;
  }
  return "#888";
}

function makeCanvas(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(width));
  canvas.height = Math.max(1, Math.round(height));
  return canvas;
}
