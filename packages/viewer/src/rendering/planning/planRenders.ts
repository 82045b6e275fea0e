import type { PageView, Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { viewSize } from "@quorvel/core/geometry/page";
import { inflateRect, rectHeight, rectOverlap, rectWidth } from "@quorvel/core/geometry/rect";
import { type VisiblePage, viewRegion } from "../../layout/pageLayout";
import type { RenderRequest } from "./renderRequest";

export interface RenderPlanOptions {
  /** A page of more device pixels than this is drawn only where it is seen. */
  readonly maxFullPagePixels?: number;
  /** Shares of the viewport by which a region reaches beyond it. */
  readonly regionMargin?: number;
  readonly maxPixelRatio?: number;
  /** The longer side, in device pixels, of the picture behind a region; 0 for none. */
  readonly backdropPixels?: number;
  /** As `backdropPixels`, of the picture that shows something at once; 0 for none. */
  readonly quickPixels?: number;
  /** The page that gets such a quick picture. */
  readonly quickPage?: number;
  /** How many pages round the current one the viewer draws ahead. */
  readonly prerenderPages?: number;
}

export interface RenderFrame {
  readonly devicePixelRatio: number;
  /** In pixels of the layout's surface. */
  readonly viewport: Rect;
}

const MIN_PIXEL_RATIO = 0.125;
/** A quick picture is worth its while only when the page is shown this much larger. */
const QUICK_GAIN = 1.5;

/** What to draw for the pages in sight: a quick first picture, then the pages as shown, then what lies behind regions. */
export function planRenders(
  visiblePages: readonly VisiblePage[],
  frame: RenderFrame,
  options: RenderPlanOptions = {},
): RenderRequest[] {
  const { maxFullPagePixels = 4_300_000, regionMargin = 0.5, backdropPixels = 2000, quickPixels = 512 } = options;
  const devicePixelRatio = clampPixelRatio(frame.devicePixelRatio, options.maxPixelRatio);
  const wideArea = growRect(frame.viewport, regionMargin);
  const coverageArea = growRect(frame.viewport, regionMargin / 2);
  const quick: RenderRequest[] = [];
  const pages: RenderRequest[] = [];
  const backdrops: RenderRequest[] = [];

  for (const { page } of visiblePages) {
    const { view, bounds, index } = page;
    const whole = { page: index, zoom: view.zoom, rotation: view.rotation, region: null, devicePixelRatio } as const;
    /** The zoom that gives the page's longer side so many device pixels. */
    const zoomFor = (pixels: number) => pixels / devicePixelRatio / longerSide(view);

    const quickZoom = index === options.quickPage ? zoomFor(quickPixels) : 0;
    if (quickZoom > 0 && quickZoom * QUICK_GAIN < view.zoom)
      quick.push({ ...whole, zoom: quickZoom, role: "backdrop" });

    if (pagePixels(view, devicePixelRatio) <= maxFullPagePixels) {
      pages.push({ ...whole, role: "page" });
      continue;
    }
    const seen = rectOverlap(bounds, wideArea);
    if (!seen) continue;
    const region = viewRegion(view, seen);
    const needed = rectOverlap(bounds, coverageArea);
    pages.push({ ...whole, region, role: "page", coverage: needed ? viewRegion(view, needed) : region });

    const backdropZoom = zoomFor(backdropPixels);
    if (backdropZoom > 0 && backdropZoom < view.zoom && quick[0]?.page !== index) {
      backdrops.push({ ...whole, zoom: backdropZoom, role: "backdrop" });
    }
  }
  return [...quick, ...pages, ...backdrops];
}

function longerSide({ box: [x1, y1, x2, y2] }: PageView): number {
  return Math.max(Math.abs(x2 - x1), Math.abs(y2 - y1));
}

export function clampPixelRatio(ratio: number, max = 2): number {
  return Number.isFinite(ratio) && ratio > 0 ? clamp(ratio, MIN_PIXEL_RATIO, max) : 1;
}

/** How many device pixels the whole page takes. */
export function pagePixels(view: PageView, ratio: number): number {
  const { width, height } = viewSize(view);
  return width * height * ratio ** 2;
}

/** Moves each side outwards by a share of the rectangle's own width or height. */
export function growRect(rect: Rect, fraction: number): Rect {
  return inflateRect(rect, rectWidth(rect) * fraction, rectHeight(rect) * fraction);
}
