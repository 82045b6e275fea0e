import { measureGeometryOf } from "@quorvel/annotations/geometry/bounds/measured";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { type LabelUnits, quantityLabel, valueOrCall } from "@quorvel/measure/geometry/labels";
import { measureGeometry } from "@quorvel/measure/geometry/measureGeometry";
import type { LengthUnit } from "@quorvel/measure/units/units";

/** The units of drafts' labels, fixed or by the world unit of the scale; null leaves labels as they are measured. */
export type LabelDisplay = LabelUnits | ((worldUnit: LengthUnit) => LabelUnits | null) | null;

/** Null for a markup that has nothing to measure, or can't be measured. */
export function labelInUnits(markup: Annotation, units: LabelUnits): string | null {
  const geometry = measureGeometryOf(markup);
  if (!markup.measure || !geometry) return null;
  const { settings } = markup.measure;
  try {
    return quantityLabel(measureGeometry(geometry, settings), units, settings);
  } catch {
    return null;
  }
}

export function displayUnitsOf({ measure }: Annotation, display: LabelDisplay): LabelUnits | null {
  return measure && valueOrCall(display, measure.settings.scale.world.unit);
}

/** The markup with this label; the same one when it has it already. */
export function withMeasureLabel(markup: Annotation, label: string | null): Annotation {
  const { measure, contents } = markup;
  if (!measure || label === null || (measure.label === label && contents === label)) return markup;
  return updateAnnotation(markup, { contents: label, measure: { ...measure, label } });
}
