/*
 * Works out the zoom that fits a row of pages into a box, taking the tighter of width and height,
 * and separately holds a requested zoom within limits. A fitted zoom doesn't pass through those
 * limits, so it may go down to 0.01.
 */
import type { PageGeometry, Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { makePageView, viewSize } from "@quorvel/core/geometry/page";

export const MIN_ZOOM = 0.05;
export const MAX_ZOOM = 100;
const MIN_FIT_ZOOM = 0.01;

export const DEFAULT_MARGIN = 10;

/** The zoom at which the pages stand side by side in the box; a box of infinite height fits their width alone. */
export function fitZoom(
  geometries: readonly PageGeometry[],
  box: Size,
  rotation: number,
  margin = DEFAULT_MARGIN,
): number {
  const sizes = geometries.map((geometry) =>
    viewSize(makePageView(geometry, { zoom: geometry.userUnit, viewerRotation: rotation })),
  );
  const width = sizes.reduce((sum, size) => sum + size.width, 0);
  const height = sizes.reduce((most, size) => Math.max(most, size.height), 0);
  // Two pages 100 wide in a box of 440 leave 440 - 40 = 400 for 200, so the width allows 2.
  const zoom = Math.min(
    fitRatio(box.width - 2 * margin * sizes.length, width),
    fitRatio(box.height - 2 * margin, height),
  );
  // Infinity means that neither direction set a limit, as with no pages. Margins wider than the
  // box give a negative ratio, which the floor lifts.
  return zoom === Number.POSITIVE_INFINITY ? 1 : Math.max(zoom, MIN_FIT_ZOOM);
}

function fitRatio(room: number, length: number): number {
  return length > 0 && Number.isFinite(room) ? room / length : Number.POSITIVE_INFINITY;
}

export function clampZoom(zoom: number): number {
  if (!Number.isFinite(zoom)) throw new RangeError(`zoom must be finite, got ${zoom}`);
  return clamp(zoom, MIN_ZOOM, MAX_ZOOM);
}
