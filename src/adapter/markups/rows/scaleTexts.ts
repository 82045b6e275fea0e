import { distinctRatios, ratioText } from "@app/model/measuring/quantity-units/scaleRatios";
import { appStore } from "@app/state/app-store/appStore";
import type { ViewportRow } from "@app/state/panel-stores/measureStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Viewport } from "@quorvel/annotations/model/quantities/viewports";
import { isSameList } from "@quorvel/core/isSameList";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import type { Scale } from "@quorvel/measure/scales/scale";
import { scaleText } from "@quorvel/measure/scales/scaleText";

/** What stands for the scale where a map tells how large the ground is. */
export const GROUND_TEXT = "Ground";

const SIXTEENTHS_PER_FOOT = 12 * 16;

/** "1:100" where both sides share a unit, and the scale's own text elsewhere, with measured inches in sixteenths. */
export function shownScaleText(scale: Scale): string {
  const { page, world } = scale;
  if (page.unit !== world.unit) {
    const rounded = Math.round(world.value * SIXTEENTHS_PER_FOOT) / SIXTEENTHS_PER_FOOT;
    return scaleText(world.unit === "ft-in" && rounded > 0 ? { page, world: { ...world, value: rounded } } : scale);
  }
  return ratioText(world.value / page.value, appStore.get().scaleRatios);
}

export function viewportRow({ id, page, name, scale }: Viewport): ViewportRow {
  return { id, page: page + 1, name, scaleLabel: shownScaleText(scale) };
}

/** Notes the ratios in use, which `ratioText` tells apart. */
export function publishScaleRatios(markups: readonly Annotation[], pageScales: Iterable<DrawingScale>): void {
  const ratios: number[] = [];
  for (const { measure } of markups) {
    const scale = measure?.settings.scale;
    if (scale && scale.page.unit === scale.world.unit) ratios.push(scale.world.value / scale.page.value);
  }
  for (const { pageUnit, worldUnit, pageValue, worldValue } of pageScales) {
    if (pageUnit === worldUnit) ratios.push(worldValue / pageValue);
  }
  const scaleRatios = distinctRatios(ratios);
  if (!isSameList(scaleRatios, appStore.get().scaleRatios)) appStore.set({ scaleRatios });
}
