import type { Matrix, PageView, Rect } from "@quorvel/core/geometry/geometry";
import { composeMatrices, translationMatrix } from "@quorvel/core/geometry/matrix";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { pageToViewMatrix, viewSize } from "@quorvel/core/geometry/page";
import {
  moveRect,
  rectArea,
  rectContainsRect,
  rectHeight,
  rectIntersection,
  rectsIntersect,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { hideWhileEmpty } from "../../painting/canvas";
import { growRect, pagePixels } from "../../rendering/planning/planRenders";

/** The canvas that a layer has over one page. Areas are CSS pixels of the page, from its top left corner. */
export interface MountedCanvas {
  readonly canvas: HTMLCanvasElement;
  page: number;
  view: PageView;
  /** The window and a margin round it, in content coordinates. */
  visible: Rect;
  /** What the canvas covers, in whole pixels unless it is stretched. */
  area: Rect;
  pixelRatio: number;
  /** What the canvas was sized for. Until it is sized anew, its picture is fitted to the present view by CSS. */
  sizedFor: { readonly view: PageView; readonly area: Rect };
  /** Whether the next paint sizes the canvas anew. */
  outdated: boolean;
  painted: boolean;
  /** How long the last whole paint took. */
  paintMs: number;
  /** What the next whole paint has taken already. */
  preparingMs: number;
  /** Set between the two halves of a split paint. */
  rest: PaintRest | null;
  /** What a long paint still has to do, in the canvas's pixels: one strip each frame. */
  strips: readonly Rect[];
  /** Whether the next paint begins with the part on screen. */
  viewFirst: boolean;
  held: ZoomHold | null;
  /** Whether the picture is turned by CSS. */
  turned: boolean;
  /** Whether the page has only changed its place since the canvas was sized. */
  moved: boolean;
}

interface PaintRest {
  /** What is painted, in the canvas's pixels. */
  readonly done: Rect;
  readonly ms: number;
}

/** Keeps a stretched picture until the page itself is drawn at the new zoom. */
export interface ZoomHold {
  readonly timer: ReturnType<typeof setTimeout>;
  /** Until the next frame. */
  isFresh: boolean;
}

const NOTHING: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };

/** Shares of the visible region's size: with the viewer's margin of one half, a quarter leads back to the window. */
const WINDOW_INSET = 0.25;
const NEEDED_INSET = 0.125;

/** A paint is split when the part on screen is less than this share of the canvas. */
const SPLIT_BELOW = 0.6;

/** Whether a page looks the same in both views, wherever it lies. */
export function isSameShape(a: PageView, b: PageView): boolean {
  return a.zoom === b.zoom && isSameButZoom(a, b);
}

export function isSameButZoom(a: PageView, b: PageView): boolean {
  return a.rotation === b.rotation && isSameBox(a, b);
}

export function isSameBox(a: PageView, b: PageView): boolean {
  return a.box.every((coordinate, index) => coordinate === b.box[index]);
}

/** Makes the canvas anew for the page's view: the whole page, or what may be seen of a very large one. */
export function sizeCanvas(mounted: MountedCanvas, pixelRatio: number, maxPixels: number, hasContent: boolean): void {
  const { canvas, view, visible } = mounted;
  const isSmall = pagePixels(view, pixelRatio) <= maxPixels;
  const area = roundOutward((isSmall ? wholePage(view) : partOnPage(view, visible)) ?? NOTHING);
  canvas.width = hasContent ? Math.round(rectWidth(area) * pixelRatio) : 0;
  canvas.height = hasContent ? Math.round(rectHeight(area) * pixelRatio) : 0;
  hideWhileEmpty(canvas);
  canvas.style.transform = "";
  canvas.style.transformOrigin = "";
  const asNew = { outdated: false, painted: false, rest: null, strips: [], turned: false, moved: false };
  Object.assign(mounted, { ...asNew, pixelRatio, sizedFor: { view, area } });
  placeCanvas(mounted, area);
}

function placeCanvas(mounted: MountedCanvas, area: Rect): void {
  const { style } = mounted.canvas;
  mounted.area = area;
  style.left = `${area.x1}px`;
  style.top = `${area.y1}px`;
  style.width = `${rectWidth(area)}px`;
  style.height = `${rectHeight(area)}px`;
}

/** Fits the picture to the present zoom. */
export function stretchCanvas(mounted: MountedCanvas): void {
  const { view, area } = mounted.sizedFor;
  placeCanvas(mounted, scaled(area, mounted.view.zoom / view.zoom));
}

/** Fits the picture to the present rotation and zoom, about the page's centre. */
export function turnCanvas({ canvas, view, sizedFor }: MountedCanvas): void {
  const { view: from, area } = sizedFor;
  const before = viewSize(from);
  const after = viewSize(view);
  const [dx, dy] = [(after.width - before.width) / 2, (after.height - before.height) / 2];
  const degrees = normaliseDegrees(view.rotation - from.rotation);
  canvas.style.transformOrigin = `${before.width / 2 - area.x1}px ${before.height / 2 - area.y1}px`;
  canvas.style.transform = `translate(${dx}px, ${dy}px) rotate(${degrees}deg) scale(${view.zoom / from.zoom})`;
}

export function isInWindow({ view, visible }: MountedCanvas): boolean {
  return partOnPage(view, growRect(visible, -WINDOW_INSET)) !== null;
}

/** Whether the canvas still covers what will soon be seen of its page. */
export function coversNeeded({ view, visible, area }: MountedCanvas): boolean {
  const needed = partOnPage(view, growRect(visible, -NEEDED_INSET));
  return !needed || rectContainsRect(area, needed);
}

/** The part of the canvas that is on screen, in its own pixels; null when painting that first gains little. */
export function partOnScreen({ canvas, view, visible, area, pixelRatio }: MountedCanvas): Rect | null {
  const seen = partOnPage(view, growRect(visible, -WINDOW_INSET));
  if (!seen) return null;
  const whole = { x1: 0, y1: 0, x2: canvas.width, y2: canvas.height };
  const part = rectIntersection(roundOutward(scaled(moveRect(seen, -area.x1, -area.y1), pixelRatio)), whole);
  return part && rectArea(part) > 0 && rectArea(part) < rectArea(whole) * SPLIT_BELOW ? part : null;
}

/** Cuts the canvas into so many strips, those on screen first. */
export function canvasStrips(mounted: MountedCanvas, count: number): Rect[] {
  const { width, height } = mounted.canvas;
  const seen = partOnScreen(mounted);
  const strips = Array.from({ length: count }, (_, index) => {
    const [y1, y2] = [index, index + 1].map((edge) => Math.round((edge * height) / count));
    return { x1: 0, y1, x2: width, y2 };
  });
  const isSeen = (strip: Rect) => seen !== null && rectsIntersect(strip, seen);
  return [...strips.filter(isSeen), ...strips.filter((strip) => !isSeen(strip))];
}

/** From page space to the canvas's pixels. */
export function pageToCanvasMatrix({ view, area, pixelRatio }: MountedCanvas): Matrix {
  return composeMatrices(pageToViewMatrix(view), translationMatrix(-view.offsetX - area.x1, -view.offsetY - area.y1), [
    pixelRatio,
    0,
    0,
    pixelRatio,
    0,
    0,
  ]);
}

function wholePage(view: PageView): Rect {
  const { width, height } = viewSize(view);
  return { x1: 0, y1: 0, x2: width, y2: height };
}

/** Takes content coordinates; null for what misses the page. */
function partOnPage(view: PageView, region: Rect): Rect | null {
  const part = rectIntersection(moveRect(region, -view.offsetX, -view.offsetY), wholePage(view));
  return part && rectArea(part) > 0 ? part : null;
}

function scaled({ x1, y1, x2, y2 }: Rect, factor: number): Rect {
  return { x1: x1 * factor, y1: y1 * factor, x2: x2 * factor, y2: y2 * factor };
}

function roundOutward({ x1, y1, x2, y2 }: Rect): Rect {
  return { x1: Math.floor(x1), y1: Math.floor(y1), x2: Math.ceil(x2), y2: Math.ceil(y2) };
}
