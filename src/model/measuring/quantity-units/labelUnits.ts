import { type LabelUnitChoice, labelUnitSystem } from "@quorvel/measure/geometry/labels";
import {
  type AreaUnit,
  isImperialUnit,
  isLandAreaUnit,
  type LengthUnit,
  unitLabel,
} from "@quorvel/measure/units/units";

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

/** What measurements that are labelled so are told in; where the choice says neither, their scale decides. */
export function systemOfLabels(choice: LabelUnitChoice, worldUnit: LengthUnit | undefined): "imperial" | "metric" {
  return labelUnitSystem(choice) ?? (isImperialUnit(worldUnit) ? "imperial" : "metric");
}

/** The units of lengths, areas and volumes in lists of measurements that are labelled so. */
export function listedUnits(choice: LabelUnitChoice, worldUnit?: LengthUnit): readonly string[] {
  const length = systemOfLabels(choice, worldUnit) === "imperial" ? "ft" : "m";
  return unitsFrom(length, isLandAreaUnit(choice) ? choice : length);
}

export function unitsFrom(length: "ft" | "m", area: AreaUnit = length): readonly string[] {
  return [length, unitLabel(area, "area"), `cu ${length}`];
}
