import { clamp } from "@quorvel/core/geometry/numbers";
import { WIDGET_LIMITS } from "./widgetLimits";

const MIN_SCALE = 0.25;
const LEAST_AREA = 1e-6;

/** Which pictures a widget has. */
export interface AppearanceSlots {
  readonly normal?: true;
  readonly rollover?: true;
  readonly down?: true;
  /** A look made of an icon and a caption, which stands in for the normal one. */
  readonly icon?: true;
}

/** The scale at which a page's widgets are drawn: `counts` tells how many canvases each of the `areas` needs. */
export function widgetRenderScale(requested: number, areas: readonly number[], counts: readonly number[]): number {
  const { maxScale, maxPixels, maxPagePixels } = WIDGET_LIMITS;
  let scale = clamp(Number.isFinite(requested) ? requested : 1, MIN_SCALE, maxScale);
  let total = 0;
  areas.forEach((drawn, i) => {
    const area = Math.max(drawn, LEAST_AREA);
    scale = Math.min(scale, Math.sqrt(maxPixels / area));
    total += area * Math.max(1, counts[i] ?? 1);
  });
  return total > 0 ? Math.min(scale, Math.sqrt(maxPagePixels / total)) : scale;
}

/** Buttons have an on and an off picture. */
export function widgetCanvasCount(fieldType: string | null, slots: AppearanceSlots | undefined): number {
  if (!slots) return 0;
  const normal = slots.normal ? (fieldType === "Btn" ? 2 : 1) : 0;
  return normal + [slots.rollover, slots.down, slots.icon].filter(Boolean).length;
}

/** Drops the oldest entries, which come first, until the rest fits; one always stays. `sizes` holds their pixels. */
export function trimAppearanceCache(
  cache: Map<string, unknown>,
  sizes: Map<string, number>,
  limits: { readonly entries: number; readonly pixels: number },
): void {
  for (const key of sizes.keys()) if (!cache.has(key)) sizes.delete(key);
  let pixels = 0;
  for (const size of sizes.values()) pixels += size;
  for (const key of cache.keys()) {
    if (cache.size <= 1 || (cache.size <= limits.entries && pixels <= limits.pixels)) return;
    pixels -= sizes.get(key) ?? 0;
    cache.delete(key);
    sizes.delete(key);
  }
}
