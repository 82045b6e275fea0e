import { formatQuantity, type LabelUnits } from "@quorvel/measure/geometry/labels";
import type { Annotation } from "../../model/markupRecord";
import { updateAnnotation } from "../../model/operations/createAndUpdate";
import { takeoffKindOf } from "../../model/operations/takeoff";
import { derivedLabel, hasDerivedLabel } from "../../model/quantities/derivedLabel";
import { markupQuantity } from "../../model/quantities/markupQuantity";
import { lengthPrefix } from "../../model/quantities/quantityLabels";

export function isMeasured(markup: Annotation): boolean {
  return takeoffKindOf(markup) !== null;
}

/** What the label of a measured markup says; empty for markups without one. */
export function measureLabelText(markup: Annotation): string {
  const kind = takeoffKindOf(markup);
  if (kind === null || kind === "count") return "";
  return markup.measure?.label || markup.contents || (markupQuantity(markup)?.label ?? "");
}

/** The markup with its derived label written anew; null when there is nothing to change. */
export function refreshDerivedLabel<T extends Annotation>(markup: T): T | null {
  const label = derivedLabel(markup);
  if (label === null) return null;
  const { measure, contents } = markup;
  if (contents === label && (!measure || measure.label === label)) return null;
  return updateAnnotation(markup, { contents: label, ...(measure && { measure: { ...measure, label } }) });
}

/** What a tool shows while a markup with a derived label is drawn; null unless it measures a length. */
export function derivedLengthLabel(markup: Annotation, units: LabelUnits): string | null {
  const { measure } = markup;
  if (!measure || !hasDerivedLabel(markup)) return null;
  const quantity = markupQuantity(markup, undefined, null);
  if (quantity?.dimension !== "length" || !quantity.unit || !Number.isFinite(quantity.value)) return null;
  const { kind, value, unit } = quantity;
  return lengthPrefix(kind) + formatQuantity(value, "length", unit, units, measure.settings);
}
