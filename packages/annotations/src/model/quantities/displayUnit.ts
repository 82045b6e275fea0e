import type { LengthUnit } from "@quorvel/measure/units/units";

/** From the world unit of a scale to the unit in which quantities are shown. */
export type DisplayUnitChooser = (worldUnit: LengthUnit) => LengthUnit;

let installed: DisplayUnitChooser | null = null;

/** The page installs its choice once; null shows every quantity in the world unit of its scale. */
export function setDefaultDisplayUnit(chooser: DisplayUnitChooser | null): void {
  installed = chooser;
}

export function defaultDisplayUnit(): DisplayUnitChooser | null {
  return installed;
}
