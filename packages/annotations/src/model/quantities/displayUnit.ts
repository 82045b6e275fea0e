import type { LengthUnit } from "@quorvel/measure/units/units";
import type { Annotation } from "../markupRecord";

/** From the world unit of a markup's scale to the unit in which its quantity is shown. */
export type DisplayUnitChooser = (worldUnit: LengthUnit, markup: Annotation) => LengthUnit;

let installed: DisplayUnitChooser | null = null;

/** The page installs its choice once; null shows every quantity in the world unit of its scale. */
export function setDefaultDisplayUnit(chooser: DisplayUnitChooser | null): void {
  installed = chooser;
}

export function defaultDisplayUnit(): DisplayUnitChooser | null {
  return installed;
}
