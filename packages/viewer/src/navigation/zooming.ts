import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import {
  inflateRect,
  rectFromTwoPoints,
  rectHeight,
  rectIntersection,
  rectUnionAll,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { MAX_ZOOM, MIN_ZOOM } from "../layout/fitZoom";
import type { ViewerPointer } from "../viewer/input/pointerAndKey";

/** Below each zoom the step in use there. */
const ZOOM_STEPS: readonly (readonly [below: number, step: number])[] = [
  [0.25, 0.1],
  [0.5, 0.25],
  [1, 0.5],
  [2, 1],
  [4, 2],
  [8, 4],
  [Number.POSITIVE_INFINITY, 8],
];

/** The next zoom in (a positive direction) or out, such that the way out leads back over the same zooms. */
export function zoomStep(zoom: number, direction: number, min = MIN_ZOOM, max = MAX_ZOOM): number {
  const zoomsIn = direction > 0;
  const [, change] = ZOOM_STEPS.find(([below, step]) => (zoomsIn ? zoom : zoom - step) < below) ?? [0, 0];
  return clamp(zoomsIn ? zoom + change : zoom - change, min, max);
}

export interface MarqueeZoomOptions {
  readonly zoom: number;
  readonly zoomOut?: boolean;
  readonly min?: number;
  readonly max?: number;
  /** A drag shorter than so many pixels is a click. */
  readonly clickPixels?: number;
  /** What the dragged rectangle is cut to. */
  readonly pageBox?: Rect;
}

export type MarqueeZoom =
  | { readonly kind: "none" }
  | { readonly kind: "step"; readonly zoom: number; readonly anchor: Point }
  | { readonly kind: "rect"; readonly page: number; readonly rect: Rect };

const NO_ZOOM: MarqueeZoom = { kind: "none" };

/** What a drag with the zoom tool asks for: a click and any drag that zooms out take one step. */
export function marqueeZoom(
  start: Pick<ViewerPointer, "page" | "pdf" | "viewer">,
  end: Pick<ViewerPointer, "page" | "pdf" | "viewer">,
  options: MarqueeZoomOptions,
): MarqueeZoom {
  const { zoom, zoomOut = false, min = MIN_ZOOM, max = MAX_ZOOM, clickPixels = 8, pageBox } = options;
  const across = Math.abs(end.viewer.x - start.viewer.x);
  const down = Math.abs(end.viewer.y - start.viewer.y);
  if (zoomOut || (across < clickPixels && down < clickPixels)) {
    const next = zoomStep(zoom, zoomOut ? -1 : 1, min, max);
    return next === zoom ? NO_ZOOM : { kind: "step", zoom: next, anchor: start.viewer };
  }
  if (start.page === null || start.page !== end.page || !start.pdf || !end.pdf || zoom >= max) return NO_ZOOM;
  const dragged = rectFromTwoPoints(start.pdf, end.pdf);
  const rect = pageBox ? rectIntersection(dragged, pageBox) : dragged;
  if (!rect || rectWidth(rect) === 0 || rectHeight(rect) === 0) return NO_ZOOM;
  return { kind: "rect", page: start.page, rect };
}

export interface PageRect {
  readonly page: number;
  readonly rect: Rect;
}

/** The place to show for selected markups: those on the first page of them, with some room round them. */
export function selectionZoomRect(items: readonly PageRect[]): PageRect | null {
  if (items.length === 0) return null;
  const page = items.reduce((first, item) => Math.min(first, item.page), Number.POSITIVE_INFINITY);
  const rect = rectUnionAll(items.filter((item) => item.page === page).map((item) => item.rect));
  return { page, rect: inflateRect(rect, 0.15 * Math.max(rectWidth(rect), rectHeight(rect), 1) + 4) };
}
