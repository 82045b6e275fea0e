import type { Scale } from "@quorvel/measure/scales/scale";
import { scaleText as plainScaleText } from "@quorvel/measure/scales/scaleText";
import { wholePlaces } from "@quorvel/measure/units/precision";
import { isCountMarker } from "../../model/data-records/countStyle";
import type { Annotation } from "../../model/markupRecord";
import { MEASURE_KIND_NAMES, type TakeoffKind } from "../../model/operations/takeoff";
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
  const group = isCountMarker(markup) ? markup.count.group : "";
  return {
    id,
    page,
    subject: subject?.trim() || group || fallbackSubject(kind),
    kind,
    quantity,
    scaleText: scale ? scaleText(scale) : "",
    places: placesOf(markup, kind),
  };
}

function placesOf({ measure }: Annotation, kind: TakeoffKind): number {
  if (kind === "count") return 0;
  const precision = measure?.settings.precision;
  return precision?.display === "decimal" ? wholePlaces(precision.places) : 2;
}
