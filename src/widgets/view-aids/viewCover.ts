import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";

/** Keeps the view steady while a page operation writes the drawing anew: what was on the screen stays until it is drawn again. */

type CoveredViewer = Pick<PdfViewer, "element" | "document" | "bitmapOf" | "pageView">;

/** However long drawing takes, nothing old stays on the screen for longer. */
export const LONGEST_COVER_MS = 6000;
/** As `LONGEST_COVER_MS`, for a page in view: without its old picture it would be blank until a slow machine has drawn it. */
const LONGEST_CARRY_MS = 60_000;
/** Then an old picture pales, so that nobody takes it for what the page shows now and does an edit twice. */
const PALE_AFTER_MS = 1200;
const PALE = [{ opacity: 1 }, { opacity: 0.4 }];
/** Over the page's own picture, which is white while it is being drawn, and beneath form fields and markups. */
const CARRY_Z_INDEX = 24;
/** Of one kept page. A sheet that is zoomed in far is kept coarser. */
const MAX_KEPT_PIXELS = 16_000_000;

/** What each page shows now, by its place from 0, without what lies on it: fields and markups are drawn anew at once. */
export function snapshotPages(viewerElement: HTMLElement): Map<number, HTMLCanvasElement> {
  const pictures = new Map<number, HTMLCanvasElement>();
  for (const { index, element, box } of pagesOf(viewerElement)) {
    if (paintedCanvases(element, CARRY_Z_INDEX).length === 0) continue;
    const scale = Math.min(1, Math.sqrt(MAX_KEPT_PIXELS / (box.width * box.height)));
    const picture = makeCanvas(box.width * scale, box.height * scale);
    const context = picture.getContext("2d");
    if (!context) continue;
    context.scale(scale, scale);
    context.translate(-box.left, -box.top);
    drawPage(context, element, box, CARRY_Z_INDEX);
    pictures.set(index, picture);
  }
  return pictures;
}

/** All that the window shows of the pages, at the density of the screen; null while that is nothing. */
export function snapshotView(viewerElement: HTMLElement): HTMLCanvasElement | null {
  const { clientWidth, clientHeight } = viewerElement;
  const pages = pagesOf(viewerElement).filter(({ element }) => paintedCanvases(element).length > 0);
  const picture = makeCanvas(clientWidth * devicePixelRatio, clientHeight * devicePixelRatio);
  const context = picture.getContext("2d");
  if (pages.length === 0 || !context) return null;
  const { left, top } = viewerElement.getBoundingClientRect();
  context.scale(devicePixelRatio, devicePixelRatio);
  context.translate(-left, -top);
  for (const { element, box } of pages) drawPage(context, element, box);
  return picture;
}

/**
 * Puts old pictures on the pages of their places until each page has one of its own. They stand for this document alone,
 * as it is shown now: a picture ends with its page's element and when the page is turned.
 */
export function carryPageSnapshots(viewer: CoveredViewer, pictures: ReadonlyMap<number, HTMLCanvasElement>): void {
  const { document } = viewer;
  const start = performance.now();
  let waiting = [...pictures].map(([page, picture]): CarriedPicture => ({ page, picture, on: null, rotation: 0 }));
  const look = () => {
    const waited = performance.now() - start;
    waiting = waiting.filter((carried) => {
      const stays = viewer.document === document && isWanted(viewer, carried, waited);
      if (!stays) carried.picture.remove();
      return stays;
    });
    if (waiting.length > 0) requestAnimationFrame(look);
  };
  look();
}

interface CarriedPicture {
  readonly page: number;
  readonly picture: HTMLCanvasElement;
  /** The page's element, once it is there. */
  on: HTMLElement | null;
  rotation: number;
}

/** Whether a picture is still better than what its page shows. Puts it there as soon as the page has an element. */
function isWanted(viewer: CoveredViewer, carried: CarriedPicture, waited: number): boolean {
  const { picture, on } = carried;
  // Pages that move to another place take their elements along.
  const page = on ? Number(on.dataset.page) : carried.page;
  const rotation = viewer.pageView(page)?.rotation ?? 0;
  if (viewer.bitmapOf(page)?.main) return false;
  if (on) return on.isConnected && rotation === carried.rotation && waited < LONGEST_CARRY_MS;
  carried.on = viewer.element.querySelector<HTMLElement>(`.page[data-page="${page}"]`);
  carried.rotation = rotation;
  picture.className = "page-carry";
  picture.style.cssText = `position:absolute;inset:0;width:100%;height:100%;z-index:${CARRY_Z_INDEX};pointer-events:none`;
  carried.on?.append(picture);
  if (carried.on) picture.animate(PALE, { delay: PALE_AFTER_MS, duration: 300, fill: "forwards" });
  return waited < LONGEST_COVER_MS;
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

/** From the bottom up, as far as the given height. */
function paintedCanvases(page: HTMLElement, upTo = Number.POSITIVE_INFINITY): HTMLCanvasElement[] {
  const canvases = [...page.querySelectorAll("canvas")].filter(
    (canvas) =>
      canvas.width > 0 &&
      canvas.height > 0 &&
      heightOn(page, canvas) <= upTo &&
      canvas.checkVisibility({ visibilityProperty: true }),
  );
  return canvases.sort((a, b) => heightOn(page, a) - heightOn(page, b));
}

function heightOn(page: HTMLElement, canvas: HTMLElement): number {
  let layer = canvas;
  while (layer.parentElement && layer.parentElement !== page) layer = layer.parentElement;
  return Number(getComputedStyle(layer).zIndex) || 0;
}

/** Draws in the window's pixels. */
function drawPage(context: CanvasRenderingContext2D, page: HTMLElement, box: DOMRect, upTo?: number): void {
  context.save();
  context.beginPath();
  context.rect(box.left, box.top, box.width, box.height);
  context.clip();
  context.fillStyle = "#fff";
  context.fillRect(box.left, box.top, box.width, box.height);
  for (const canvas of paintedCanvases(page, upTo)) {
    const { left, top, width, height } = canvas.getBoundingClientRect();
    context.drawImage(canvas, left, top, width, height);
  }
  context.restore();
}

function makeCanvas(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(width));
  canvas.height = Math.max(1, Math.round(height));
  return canvas;
}
