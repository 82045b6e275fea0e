/*
 * Converts between a pointer's pixels, page units and view coordinates, with fallbacks for a
 * missing view or page.
 */
import type { PageGeometry, PageView, Point } from "@quorvel/core/geometry/geometry";
import { makePageView, pageToView } from "@quorvel/core/geometry/page";
import { clampPointToRect } from "@quorvel/core/geometry/rect";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";

/** Turns pixel tolerances into page units. */
export function pointerUnitsPerPixel({ view }: Pick<ViewerPointer, "view">): number {
  // At zoom 4 a pixel spans 0.25 units. A zoom of 0 or less counts as 1, so nothing is divided by
  // zero.
  return view && view.zoom > 0 ? 1 / view.zoom : 1;
}

/** The view that the pointer sees the page in, else the page at zoom 1. */
export function pageViewFor(
  context: { page(index: number): PageGeometry | null },
  page: number,
  pointer?: Pick<ViewerPointer, "page" | "view"> | null,
): PageView | null {
  // A view places one page only, so it is no use for another page.
  if (pointer?.page === page && pointer.view) return pointer.view;
  const geometry = context.page(page);
  return geometry && makePageView(geometry, { zoom: 1 });
}

export function clampToCropBox(geometry: PageGeometry | null, point: Point): Point {
  return geometry ? clampPointToRect(point, geometry.cropBox) : point;
}

export function pageToScreen(view: PageView | null, point: Point): Point {
  // Without a view only the direction of y is turned, from upwards to downwards.
  return view ? pageToView(view, point) : { x: point.x, y: -point.y };
}
