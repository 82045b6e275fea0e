import type { Annotation } from "../markupRecord";
import { cutoutRings, takeoffKindOf } from "../operations/takeoff";
import type { DisplayUnitChooser } from "./displayUnit";
import { markupQuantity } from "./markupQuantity";

/** True where the label is worked out from take-off data, which the scale alone doesn't know. */
export function hasDerivedLabel(markup: Annotation): boolean {
  switch (takeoffKindOf(markup)) {
    case "area":
      return cutoutRings(markup).length > 0;
    case "closed-perimeter":
      return markup.type === "circle";
    case "volume":
    case "wall":
    case "slope":
    case "angle":
    case "radius":
    case "diameter":
      return true;
    default:
      return false;
  }
}

/** Null for a markup without such a label, and for one that can't be measured. */
export function derivedLabel(
  markup: Annotation,
  userUnit?: number,
  displayUnit?: DisplayUnitChooser | null,
): string | null {
  return hasDerivedLabel(markup) ? (markupQuantity(markup, userUnit, displayUnit)?.label ?? null) : null;
}
