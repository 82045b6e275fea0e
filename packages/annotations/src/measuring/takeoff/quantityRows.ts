import type { Scale } from "@quorvel/measure/scales/scale";
import { scaleText as plainScaleText } from "@quorvel/measure/scales/scaleText";
import { wholePlaces } from "@quorvel/measure/units/precision";
import { convertLength, isLengthUnit } from "@quorvel/measure/units/units";
import { countedName, isCountMarker } from "../../model/data-records/countStyle";
import { MEASURING_KEYS } from "../../model/dataKeys";
import type { Annotation } from "../../model/markupRecord";
import { MEASURE_KIND_NAMES, type TakeoffDimension, type TakeoffKind } from "../../model/operations/takeoff";
import type { DisplayUnitChooser } from "../../model/quantities/displayUnit";
import { markupQuantity } from "../../model/quantities/markupQuantity";
import type { MeasuredQuantity } from "../../model/quantities/measuredQuantity";

/** One measured markup in the lists of quantities. */
export interface QuantityRow {
  readonly id: string;
  /** Counted from 0. */
  readonly page: number;
  readonly subject: string;
  readonly kind: TakeoffKind;
  readonly quantity: MeasuredQuantity;
  /** Empty for a quantity without a scale. */
  readonly scaleText: string;
  /** Decimal places, 0 to 6. */
  readonly places: number;
}

export interface QuantityRowOptions {
  readonly scaleText?: (scale: Scale) => string;
  /** See `markupQuantity`. */
  readonly displayUnit?: DisplayUnitChooser | null;
  /** Names the markups that have no subject. */
  readonly fallbackSubject?: (kind: TakeoffKind) => string;
}

export function quantityRows(markups: readonly Annotation[], options: QuantityRowOptions = {}): QuantityRow[] {
  return markups.map((markup) => quantityRow(markup, options)).filter((row) => row !== null);
}

function quantityRow(markup: Annotation, options: QuantityRowOptions): QuantityRow | null {
  const { scaleText = plainScaleText, displayUnit, fallbackSubject = (kind) => MEASURE_KIND_NAMES[kind] } = options;
  const { id, page, subject, inReplyTo, replyType } = markup;
  if (inReplyTo !== null && replyType !== "group") return null;
  const quantity = markupQuantity(markup, undefined, displayUnit);
  if (!quantity) return null;
  const { kind, scale } = quantity;
  const name = isCountMarker(markup) ? countedName(markup) : subject?.trim();
  return {
    id,
    page,
    subject: name || fallbackSubject(kind),
    kind,
    quantity,
    scaleText: scale ? scaleText(scale) : "",
    places: placesOf(markup, quantity),
  };
}

/** So many figures of a quantity below 1 are shown at least, so that nothing small reads 0. */
const FEWEST_FIGURES = 2;
const POWERS: Readonly<Partial<Record<TakeoffDimension, number>>> = { length: 1, area: 2, volume: 3 };

/** As many decimals as the label has, and more where the label is told in a smaller unit: 811 mm are 0.811 m. */
function placesOf({ measure, data }: Annotation, { dimension, unit, value }: MeasuredQuantity): number {
  if (dimension === "count") return 0;
  const precision = measure?.settings.precision;
  const places = precision?.display === "decimal" ? precision.places : 2;
  const labelUnit = data[MEASURING_KEYS.labelUnits];
  const isSmaller = isLengthUnit(labelUnit) && isLengthUnit(unit) && convertLength(1, unit, labelUnit) > 1;
  const ratio = isSmaller ? convertLength(1, unit, labelUnit) : 1;
  const more = Math.ceil(Math.log10(ratio) * (POWERS[dimension] ?? 0));
  return placesShowing(value, places + more);
}

/** As many decimals as are wanted, and more where a small number would read 0. */
export function placesShowing(value: number, wanted: number): number {
  const size = Math.abs(value);
  const fewest = size > 0 && size < 1 ? FEWEST_FIGURES - 1 - Math.floor(Math.log10(size)) : 0;
  return wholePlaces(Math.max(wanted, fewest));
}
