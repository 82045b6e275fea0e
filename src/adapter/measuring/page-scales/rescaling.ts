import { labelUnitsOf, precisionRecord } from "@app/model/measuring/measurementLabels";
import { labelUnitsFor } from "@app/model/measuring/quantity-units/labelUnits";
import { isNoScale } from "@app/model/measuring/rules/noScale";
import { precisionForUnits } from "@app/model/measuring/rules/precisionChoices";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import { readFlag } from "@quorvel/annotations/model/reviewData";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { isValidScale, type Scale, scaleKey } from "@quorvel/measure/scales/scale";

const { units: UNITS, unitsAuto: UNITS_AUTO, precision: PRECISION, noScale, followsPageScale } = MARKUP_DATA_KEYS;

export type MeasuredMarkup = Annotation & { readonly measure: MarkupMeasure };

export function isMeasuredMarkup(markup: Annotation): markup is MeasuredMarkup {
  return markup.measure !== null && isValidScale(markup.measure.settings.scale);
}

export function isSameScale(a: Scale, b: Scale | null | undefined): boolean {
  return !!b && scaleKey(a) === scaleKey(b);
}

/** The markup was drawn on a page without a scale: the first one is also its own. */
export function waitsForScale(markup: Annotation): markup is MeasuredMarkup {
  const isFollower = readFlag(markup.data[followsPageScale]) || readFlag(markup.data[noScale]);
  return isFollower && isMeasuredMarkup(markup) && isNoScale(markup.measure.settings.scale);
}

/** The markup no longer follows its page once it has a scale that doesn't hold there. */
export function dropFollowsPageScale(markup: Annotation, present: Scale | null): Annotation {
  if (!readFlag(markup.data[followsPageScale]) || !isMeasuredMarkup(markup) || !present) return markup;
  const { scale } = markup.measure.settings;
  return isNoScale(scale) || isSameScale(scale, present) ? markup : withoutData(markup, followsPageScale);
}

export function withoutData(markup: Annotation, key: string): Annotation {
  const { [key]: _, ...data } = markup.data;
  return { ...markup, data };
}

/** The markup at another scale, but for its label. */
export function rescaledMarkup(markup: MeasuredMarkup, scale: Scale, precision: number): Annotation {
  const { data, measure } = markup;
  const { settings } = measure;
  const { unit } = scale.world;
  const isAuto = readFlag(data[UNITS_AUTO]);
  const labelUnits = isAuto ? labelUnitsFor(unit) : labelUnitsOf(data[UNITS], settings);
  const fitted = precisionForUnits(precision, labelUnits, unit);
  return {
    ...markup,
    data: { ...data, [PRECISION]: fitted, ...(isAuto && { [UNITS]: labelUnits }) },
    measure: { ...measure, settings: { ...settings, scale, precision: precisionRecord(fitted, unit) } },
  };
}

/** The measurements of a page that carry another scale than the given one, though that holds where they lie. */
export function markupsToRescale(
  markups: readonly Annotation[],
  page: PageIndex,
  scale: Scale,
  scaleFor: (markup: Annotation) => Scale | null,
): MeasuredMarkup[] {
  return markups
    .filter((markup) => markup.page === page)
    .filter(isMeasuredMarkup)
    .filter((markup) => !isSameScale(markup.measure.settings.scale, scale) && isSameScale(scale, scaleFor(markup)));
}
