import { clamp } from "@quorvel/core/geometry/numbers";

/** How large the overlay may be shown. */
export function clampOverlayZoom(zoom: number): number {
  return clamp(zoom, 0.1, 8);
}
