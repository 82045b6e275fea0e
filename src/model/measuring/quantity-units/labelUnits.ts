import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import { isImperialUnit, type LengthUnit } from "@quorvel/measure/units/units";

/** The label units that follow a scale. */
export function labelUnitsFor(worldUnit: LengthUnit): LabelUnitChoice {
  return isImperialUnit(worldUnit) ? "ft" : "metric";
}

/** The label units of the tools; those of a markup stand in its data, see `measurementLabels`. */
export function chosenLabelUnits(
  { units, unitsChosen }: { readonly units: LabelUnitChoice; readonly unitsChosen: boolean },
  worldUnit?: LengthUnit | null,
): LabelUnitChoice {
  return unitsChosen || !worldUnit ? units : labelUnitsFor(worldUnit);
}
