/*
 * Turns a markup into what a list row tells of its size: a number in the list's unit, the label as
 * text and the scale. Quantities from take-off data are tried first, then the measured geometry,
 * then ground points and count markers. Values are worked out in the unit of the scale and
 * converted to feet, metres or a land area unit. Errors thrown while measuring are caught and end
 * as null, as a missing arc or as a row without a number.
 */
import type { MarkupMeasurement, MeasurementKind } from "@app/model/markupRow";
import { labelUnitsOf, quantitySystemOf } from "@app/model/measuring/measurementLabels";
import {
  type Thickness,
  volumeFromMeasure,
  volumeUnitFor,
  widthAndDepthOf,
} from "@app/model/measuring/quantity-units/volumes";
import { isWithoutScale, NO_SCALE_TEXT } from "@app/model/measuring/rules/noScale";
import { measureGeometryOf } from "@quorvel/annotations/geometry/bounds/measured";
import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupKind, MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import { type TakeoffKind, takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import { countAreaTotal, countLengthTotal } from "@quorvel/annotations/model/quantities/countSummary";
import { hasDerivedLabel } from "@quorvel/annotations/model/quantities/derivedLabel";
import { markupQuantity } from "@quorvel/annotations/model/quantities/markupQuantity";
import { cubicUnitLabel } from "@quorvel/annotations/model/quantities/quantityLabels";
import { readComment } from "@quorvel/annotations/model/reviewData";
import { measureGeometry } from "@quorvel/measure/geometry/measureGeometry";
import {
  type AreaUnit,
  convertArea,
  convertLength,
  isImperialUnit,
  isLandAreaUnit,
  type LengthUnit,
  unitLabel,
} from "@quorvel/measure/units/units";
import { groupMembers } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../../engine/adapter";
import { countTotalInFamily } from "../../measuring/labels/countTotals";
import { labelledGeometryOf, relabel } from "../../measuring/labels/relabel";
import { isGroundPoint } from "./markupKind";
import { GROUND_TEXT, shownScaleText } from "./scaleTexts";

/** What lists tell in feet or in metres. */
type ListUnit = "ft" | "m";

function listUnitOf(unit: LengthUnit): ListUnit {
  return isImperialUnit(unit) ? "ft" : "m";
}

/**
 * The unit of the scale is told only where it differs: a list in feet beside a scale in metres
 * gets scaleUnit "m", one in metres gets nothing.
 */
function scaleUnitBeside(listUnit: ListUnit, worldUnit: LengthUnit): Pick<MarkupMeasurement, "scaleUnit"> {
  const scaleUnit = listUnitOf(worldUnit);
  return scaleUnit === listUnit ? {} : { scaleUnit };
}

/** Areas that are labelled in acres or the like are listed so, too. */
function areaUnitOf({ data, measure }: Annotation, listUnit: ListUnit): AreaUnit {
  const labelUnit = labelUnitsOf(data[MARKUP_DATA_KEYS.units], measure?.settings);
  return isLandAreaUnit(labelUnit) ? labelUnit : listUnit;
}

/** What the markup measures or counts; null for any that does neither. */
export function measurementOf(adapter: Adapter, markup: Annotation, kind: MarkupKind): MarkupMeasurement | null {
  const isAngle = takeoffKindOf(markup) === "angle";
  // Angles are let in by their take-off kind, even where hasDerivedLabel is false.
  const derived = hasDerivedLabel(markup) || isAngle ? derivedMeasurement(adapter, markup) : null;
  // A derived quantity that can't be had falls through to the plain measurement, if the markup has
  // one.
  const found = derived ?? (markup.measure ? scaledMeasurement(adapter, markup, markup.measure, kind) : null);
  // Without a scale the value stays, but it is flagged and the scale text is replaced.
  if (found) return isWithoutScale(markup) ? { ...found, noScale: true, scale: NO_SCALE_TEXT } : found;
  // This comes before the count markers, because a ground point is kept as one and would otherwise
  // be told with the total of its group.
  if (isGroundPoint(markup)) return { kind: "count", value: 1, unit: "ea", display: markup.contents, scale: "" };
  return isCountMarker(markup) ? countMeasurement(adapter, markup) : null;
}

const DERIVED_KINDS: { readonly [kind in TakeoffKind]?: MeasurementKind } = {
  volume: "volume",
  angle: "angle",
  radius: "radius",
  diameter: "diameter",
  slope: "angle",
  wall: "wallArea",
  "closed-perimeter": "perimeter",
};

/** For quantities that follow from take-off data and not from the scale alone. */
function derivedMeasurement(adapter: Adapter, markup: Annotation): MarkupMeasurement | null {
  const quantity = quantityOf(markup);
  if (!quantity) return null;
  const { dimension, unit, unitText, scale } = quantity;
  // Take-off kinds that aren't in the table are told by their dimension, and what isn't an area
  // counts as a length.
  const kind = DERIVED_KINDS[quantity.kind] ?? (dimension === "area" ? "area" : "length");
  const display = markup.measure?.label || markup.contents;
  // With no length unit or no scale there is nothing to convert, so the value and its unit text
  // pass unchanged.
  if (!unit || !scale) return { kind, value: quantity.value, unit: unitText, display, scale: "" };
  const listUnit = listUnitOf(unit);
  const power = dimension === "volume" ? 3 : dimension === "area" ? 2 : 1;
  const areaUnit = kind === "area" ? areaUnitOf(markup, listUnit) : listUnit;
  // The factor for one unit of length is raised to the dimension: 10,000 square centimetres are
  // 10,000 × 0.01² = 1 square metre.
  const inListUnit = quantity.value * convertLength(1, unit, listUnit) ** power;
  // Only land area units need this second step; 43,560 square feet become 1 acre.
  const value = areaUnit === listUnit ? inListUnit : convertArea(inListUnit, listUnit, areaUnit);
  // For a closed perimeter, value is a length in the list's unit here, which is what thicknessOf
  // expects.
  const thickness = quantity.kind === "closed-perimeter" ? thicknessOf(markup, value, listUnit) : null;
  return {
    kind,
    value,
    unit: power === 3 ? cubicUnitLabel(listUnit) : unitLabel(areaUnit, power === 2 ? "area" : "length"),
    display,
    scale: adapter.onGroundMap(markup) ? GROUND_TEXT : shownScaleText(scale),
    ...scaleUnitBeside(listUnit, scale.world.unit),
    ...(thickness && { thickness }),
    ...arcOf(markup, listUnit),
  };
}

/**
 * A markup whose quantity throws counts as having none, which leaves the caller free to try the
 * plain measurement.
 */
function quantityOf(markup: Annotation) {
  try {
    return markupQuantity(markup);
  } catch {
    return null;
  }
}

function thicknessOf(markup: Annotation, length: number, unit: ListUnit): Thickness | null {
  // A length of NaN or infinity would only give a meaningless volume.
  if (!Number.isFinite(length)) return null;
  const { width, depth } = widthAndDepthOf(markup);
  const isImperial = unit === "ft";
  const units = labelUnitsOf(markup.data[MARKUP_DATA_KEYS.units], markup.measure?.settings);
  return volumeFromMeasure(length, unit, width, depth, isImperial, volumeUnitFor(units, isImperial));
}

const SCALED_KINDS = ["length", "polylength", "perimeter", "area"] as const;

function scaledMeasurement(
  adapter: Adapter,
  markup: Annotation,
  { settings, label }: MarkupMeasure,
  rowKind: MarkupKind,
): MarkupMeasurement {
  try {
    const geometry = labelledGeometryOf(markup);
    // Thrown to reach the catch below, so that missing geometry and failed measuring give the same
    // row.
    if (!geometry) throw new RangeError("nothing to measure");
    const { value, unit, quantity, rise } = measureGeometry(geometry, settings);
    const isArea = quantity === "area";
    // The list follows the system of the markup's quantities, not the unit of its scale. The two
    // can differ, which scaleUnitBeside then tells.
    const listUnit = quantitySystemOf(markup) === "imperial" ? "ft" : "m";
    const shownUnit = isArea ? areaUnitOf(markup, listUnit) : listUnit;
    const toList = (length: number) => convertLength(length, unit, listUnit);
    // Areas go straight to their shown unit, which may be a land area unit; lengths go to feet or
    // metres.
    const shown = isArea ? convertArea(value, unit, shownUnit) : toList(value);
    const thickness = isArea ? null : thicknessOf(markup, shown, listUnit);
    // The row's kind wins if it is one of the scaled kinds, so a perimeter isn't told as a length.
    // Any other, such as "cloud", falls back to what was measured.
    return {
      kind: SCALED_KINDS.find((kind) => kind === rowKind) ?? (isArea ? "area" : "length"),
      value: shown,
      unit: unitLabel(shownUnit, quantity),
      display: measuredLabel(adapter, markup, label || markup.contents),
      scale: adapter.onGroundMap(markup) ? GROUND_TEXT : shownScaleText(settings.scale),
      ...scaleUnitBeside(listUnit, unit),
      ...(rise && {
        rise: {
          run: toList(rise.run),
          total: toList(rise.total),
          segments: rise.segments.map((segment) => toList(segment.rise)),
        },
      }),
      ...(thickness && { thickness }),
      ...arcOf(markup, listUnit),
    };
  } catch {
    // NaN keeps a failed measurement apart from a true zero, while the label is still shown.
    return { kind: "length", value: Number.NaN, unit: "", display: label, scale: "" };
  }
}

/** Other programs let people write over the label. Such words are a comment, and the size is told as it is measured. */
function measuredLabel(adapter: Adapter, markup: Annotation, label: string): string {
  // A label that equals the comment is taken for such words. An empty label is returned as it is,
  // without measuring again.
  if (!label || label !== readComment(markup.data[MARKUP_DATA_KEYS.comment])) return label;
  return relabel(adapter, markup, null).measure?.label || label;
}

/** The radius and sweep of a markup that is measured as an arc. */
function arcOf(markup: Annotation, listUnit: ListUnit): Pick<MarkupMeasurement, "arc"> {
  const geometry = measureGeometryOf(markup);
  // The geometry alone isn't enough: an arc that carries no measurement has no scale to give its
  // radius a length.
  if (!markup.measure || geometry?.kind !== "arc") return {};
  try {
    const { arc, unit } = measureGeometry(geometry, markup.measure.settings);
    return arc ? { arc: { radius: convertLength(arc.radius, unit, listUnit), sweep: arc.sweepDegrees } } : {};
  } catch {
    return {};
  }
}

/** All markers of the group count as one row. */
function countMeasurement({ state }: Adapter, markup: Annotation): MarkupMeasurement {
  // Without an open drawing, or when no count marker is found in the group, the markup stands for
  // itself and the count is 1.
  const group = state.doc?.mk ? groupMembers(state.doc.mk.store, markup.id).filter(isCountMarker) : [];
  const markers = group.length > 0 ? group : [markup];
  // Scales are kept by page number from 1, while markups count pages from 0: a markup with page 0
  // looks up key 1.
  const pageUnit = state.doc?.pageScales.get(markup.page + 1)?.worldUnit ?? null;
  const [length, area] = [countLengthTotal(markers), countAreaTotal(markers)];
  return {
    kind: "count",
    value: markers.length,
    unit: "ea",
    display: String(markers.length),
    scale: "",
    ...(length.bearing > 0 && { length: told(countTotalInFamily(length, pageUnit, convertLength)) }),
    ...(area.bearing > 0 && { area: told(countTotalInFamily(area, pageUnit, convertArea)) }),
  };
}

function told<Unit>({ total, each, unit }: { total: number; each: number | null; unit: Unit }) {
  // A null each is left out of the row, while the total and its unit are told in either case.
  return { total, unit, ...(each !== null && { each }) };
}
