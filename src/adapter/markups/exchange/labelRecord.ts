/*
 * Builds the measure record that accompanies a markup when it leaves the program, in the form that
 * XFDF or PDF takes. `labelRecord` works out units and precision from the markup's data and its
 * measure settings, and `recordOf` writes them for the target. A derived label without a text in
 * those units falls back to the unit of its own quantity. Without measure settings, or without a
 * choice for that unit, there is no record.
 */
import {
  derivedLabelText,
  labelMeasureRecord,
  labelMeasureSettings,
  labelPrecisionOf,
  labelUnitsOf,
  quantityUnitOf,
} from "@app/model/measuring/measurementLabels";
import { MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { hasDerivedLabel } from "@quorvel/annotations/model/quantities/derivedLabel";
import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import { type RectilinearMeasure, toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import type { MeasureSettings } from "@quorvel/measure/scales/scale";
import type { LengthUnit } from "@quorvel/measure/units/units";

/**
 * Only these three units have an entry. For any other the lookup gives undefined, and
 * `labelRecord` answers null.
 */
const UNITS_OF_QUANTITIES: { readonly [unit in LengthUnit]?: LabelUnitChoice } = {
  m: "metric",
  "ft-in": "imperial",
  yd: "yd",
};

/** What other programs are told of a markup's measure, in the units and precision of its label. */
export function labelRecord(markup: Annotation, target: "xfdf" | "pdf"): RectilinearMeasure | null {
  const settings = markup.measure?.settings;
  if (!settings) return null;
  const { labelUnits, precision: precisionKey } = MEASURING_KEYS;
  const units = labelUnitsOf(markup.data[labelUnits], settings);
  const precision = labelPrecisionOf(markup.data[precisionKey], settings, units);
  if (!hasDerivedLabel(markup) || derivedLabelText(markup, units, precision) !== null) {
    return recordOf(settings, units, precision, target);
  }
  // Volumes are labelled in metres, feet or yards, also where the scale speaks of millimetres.
  const own = UNITS_OF_QUANTITIES[quantityUnitOf(settings.scale.world.unit, markup)];
  return own ? recordOf(settings, own, ownPrecision(settings), target) : null;
}

/**
 * Gives the single number that stands for the precision: eighths give 8, two decimal places give
 * 2, and any other display gives 0.
 */
function ownPrecision({ precision }: MeasureSettings): number {
  if (precision.display === "fraction") return precision.denominator;
  return precision.display === "decimal" ? precision.places : 0;
}

function recordOf(settings: MeasureSettings, units: LabelUnitChoice, precision: number, target: "xfdf" | "pdf") {
  return target === "xfdf"
    ? labelMeasureRecord(settings, units, precision)
    : toPdfMeasure(labelMeasureSettings(settings, units, precision));
}
