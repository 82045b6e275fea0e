/*
 * Turns one markup into the quantity it stands for, or null. The take-off kind picks the path:
 * counts and angles are worked out here and need no scale, while other kinds go to
 * `scaledQuantity` along with the user unit and the unit chooser. A range error raised on the way
 * becomes null, so callers get one answer for whatever can't be measured.
 */
import { isValidScale } from "@quorvel/measure/scales/scale";
import { countStyleOf } from "../data-records/countStyle";
import type { Annotation } from "../markupRecord";
// Not from the index there: records take their labels from here.
import { vertexAngle } from "../operations/cutouts";
import { takeoffKindOf } from "../operations/takeoff";
import { type DisplayUnitChooser, defaultDisplayUnit } from "./displayUnit";
import type { MeasuredQuantity, QuantityDetail } from "./measuredQuantity";
import { angleLabel } from "./quantityLabels";
import { scaledQuantity } from "./scaledQuantities";

/**
 * Null for a markup that measures nothing, or can't. `userUnit` stands in for the page's own user unit; without a
 * `displayUnit` the installed one chooses, and with null the scale's world unit is shown.
 */
export function markupQuantity(
  markup: Annotation,
  userUnit?: number,
  displayUnit: DisplayUnitChooser | null = defaultDisplayUnit(),
): MeasuredQuantity | null {
  const kind = takeoffKindOf(markup);
  if (kind === null) return null;
  try {
    if (kind === "count") return countQuantity(markup);
    return kind === "angle" ? angleQuantity(markup) : scaledQuantity(markup, kind, userUnit, displayUnit);
  } catch (error) {
    // Other errors pass on, so that a programming fault isn't taken for a markup without a
    // quantity.
    if (error instanceof RangeError) return null;
    throw error;
  }
}

function countQuantity(markup: Annotation): MeasuredQuantity {
  const detail = detailOfEach(markup);
  return {
    kind: "count",
    dimension: "count",
    value: 1,
    unit: null,
    unitText: "ea",
    label: "1",
    scale: null,
    ...(detail && { detail }),
  };
}

function detailOfEach(markup: Annotation): QuantityDetail | null {
  const { lengthEach, lengthUnit = "m", areaEach, areaUnit = "m" } = countStyleOf(markup);
  if (lengthEach === undefined && areaEach === undefined) return null;
  // A unit appears only beside its own value: a marker with just `lengthEach` gets no `areaUnit`.
  return {
    ...(lengthEach !== undefined && { lengthEach, lengthUnit }),
    ...(areaEach !== undefined && { areaEach, areaUnit }),
  };
}

function angleQuantity(markup: Annotation): MeasuredQuantity | null {
  // The second point is the vertex; points after the third are ignored.
  if ((markup.type !== "polyline" && markup.type !== "polygon") || markup.points.length < 3) return null;
  const [first, vertex, second] = markup.points;
  const value = vertexAngle(first, vertex, second);
  if (value === null) return null;
  const settings = markup.measure?.settings;
  // The angle doesn't depend on the scale, so an invalid one is reported as null instead of
  // failing.
  return {
    kind: "angle",
    dimension: "angle",
    value,
    unit: null,
    unitText: "deg",
    label: angleLabel(value, settings?.precision, settings?.style),
    scale: isValidScale(settings?.scale) ? settings.scale : null,
  };
}
