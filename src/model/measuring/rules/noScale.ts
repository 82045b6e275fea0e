import { precisionRecord } from "@app/model/measuring/measurementLabels";
import { carriesQuantityLabel } from "@app/model/measuring/quantity-units/measureTools";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readFlag } from "@quorvel/annotations/model/reviewData";
import { type MeasureSettings, makeScale, type Scale, scaleKey } from "@quorvel/measure/scales/scale";

/** What measurements read at on a page without a scale: as long as they are on paper. */
export const NO_SCALE: Scale = makeScale(1, "mm", 1, "mm");

export function noScaleSettings(precision: number): MeasureSettings {
  return { scale: NO_SCALE, precision: precisionRecord(precision, NO_SCALE.world.unit) };
}

const noScaleKey = scaleKey(NO_SCALE);

export function isNoScale(scale: Scale): boolean {
  return scaleKey(scale) === noScaleKey;
}

/** What lists have for the scale of a measurement without one: "1:1" would be that of a drawing in full size. */
export const NO_SCALE_TEXT = "No scale";

/**
 * What a total is made of. Where no scale holds a measurement reads as long as on paper, which adds nothing to lengths on the
 * site: it counts only among its like.
 */
export function countedInTotal<Item>(items: readonly Item[], lacksScale: (item: Item) => boolean): readonly Item[] {
  const scaled = items.filter((item) => !lacksScale(item));
  return scaled.length > 0 ? scaled : items;
}

/** It was measured where no scale holds. */
export function isWithoutScale({ measure, data }: Annotation): boolean {
  return !!measure && readFlag(data[MARKUP_DATA_KEYS.noScale]) && isNoScale(measure.settings.scale);
}

export interface PageScaleFacts {
  readonly hasScale: boolean;
  readonly hasViewports: boolean;
  readonly hasGroundMap: boolean;
  /** A selected measurement reads at no scale. */
  readonly selectsNoScale: boolean;
}

/** Whether people are told that the page they measure on has no scale. */
export function needsNoScaleNote(tool: string, page: PageScaleFacts): boolean {
  if (page.hasScale || page.hasViewports || page.hasGroundMap) return false;
  return page.selectsNoScale || carriesQuantityLabel(tool);
}
