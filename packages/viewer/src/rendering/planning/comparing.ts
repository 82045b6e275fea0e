import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectArea, rectContainsRect, rectOverlapArea } from "@quorvel/core/geometry/rect";
import type { RenderRequest, RenderResult } from "./renderRequest";

/** How much of a region may be missing before a picture of it counts as too small: rounding alone. */
const COVERAGE_TOLERANCE = 1e-9;

/** Requests with the same key differ at most in region and role. */
export function requestKey(request: RenderRequest): string {
  const { page, zoom, rotation, devicePixelRatio, includeAnnotations } = request;
  return [page, zoom, rotation, devicePixelRatio, includeAnnotations ? 1 : 0].join("|");
}

export function regionKey(request: RenderRequest): string {
  const { region } = request;
  return `${requestKey(request)}|${region ? [region.x1, region.y1, region.x2, region.y2].join(",") : "full"}`;
}

/** Whether the picture made for `cached` can stand for `wanted`. */
export function covers(cached: RenderRequest, wanted: RenderRequest): boolean {
  if (requestKey(cached) !== requestKey(wanted)) return false;
  if (!cached.region) return true;
  const needed = wanted.coverage ?? wanted.region;
  return needed !== null && coverageFraction(needed, cached.region) >= 1 - COVERAGE_TOLERANCE;
}

/** The share of `a` that lies in `b`. */
export function coverageFraction(a: Rect, b: Rect): number {
  const area = rectArea(a);
  if (!(area > 0)) return rectContainsRect(b, a) ? 1 : 0;
  return Math.min(rectOverlapArea(a, b) / area, 1);
}

export function sameWholeRequest(a: RenderRequest, b: RenderRequest): boolean {
  return (
    !a.region &&
    !b.region &&
    a.page === b.page &&
    a.zoom === b.zoom &&
    a.rotation === b.rotation &&
    a.devicePixelRatio === b.devicePixelRatio &&
    a.role === b.role
  );
}

/** Each page picture's copy as a backdrop, so that a frame after frame shows the same object. */
const backdropCopies = new WeakMap<RenderResult, RenderResult>();

/** The sharpest cached picture of the whole page that can stand for a backdrop. */
export function backdropFromCache(entries: Iterable<RenderResult>, wanted: RenderRequest): RenderResult | null {
  let best: RenderResult | null = null;
  for (const entry of entries) {
    if (canStandBehind(entry, wanted) && entry.request.zoom > (best?.request.zoom ?? 0)) best = entry;
  }
  return best && asBackdrop(best);
}

function canStandBehind({ request, partial }: RenderResult, wanted: RenderRequest): boolean {
  return (
    !partial &&
    !request.region &&
    request.zoom >= wanted.zoom / 2 &&
    requestKey({ ...request, zoom: wanted.zoom }) === requestKey(wanted)
  );
}

function asBackdrop(picture: RenderResult): RenderResult {
  if (picture.request.role === "backdrop") return picture;
  let copy = backdropCopies.get(picture);
  if (!copy) {
    copy = { ...picture, request: { ...picture.request, role: "backdrop" } };
    backdropCopies.set(picture, copy);
  }
  return copy;
}
