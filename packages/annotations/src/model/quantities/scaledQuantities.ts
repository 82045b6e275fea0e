/*
 * Measures markups that need a scale and words their labels. `scaledQuantity` first gathers the
 * markup, its settings, the shown unit and the factor into one `Ruler`, then hands it to the
 * function for the kind. Those functions measure in page units, multiply by the factor, or by its
 * square for areas, and build the result through `quantityOf`. Kinds without a case of their own
 * are left to the general measuring of the scale. Deducted cut-out areas are remembered per markup
 * object.
 */
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { bulgedPolygonArea, bulgedRunLength } from "@quorvel/measure/geometry/arcs";
import { measureGeometry } from "@quorvel/measure/geometry/measureGeometry";
import { type MeasureSettings, worldPerPoint } from "@quorvel/measure/scales/scale";
import { formatArea, formatLength } from "@quorvel/measure/units/format";
import { type AreaUnit, convertLength, isLengthUnit, type LengthUnit, unitLabel } from "@quorvel/measure/units/units";
import { measureGeometryOf } from "../../geometry/bounds/measured";
import { bulgedPolygonPath } from "../../geometry/paths/bulges";
import { flattenPath } from "../../geometry/paths/path";
import type { Annotation, MarkupMeasure } from "../markupRecord";
import { commonArea } from "../operations/commonArea";
import { ellipsePerimeter } from "../operations/cutouts";
import { slopeAngle, slopeText } from "../operations/slope";
import { cutoutRings, dimensionOfKind, type TakeoffKind, takeoffSettingsOf } from "../operations/takeoff";
import type { DisplayUnitChooser } from "./displayUnit";
import { areaOutline, type BulgedPoints, circleRadius, measuredRun, ringPerimeter } from "./measuredOutlines";
import type { MeasuredQuantity } from "./measuredQuantity";
import { cubicUnitLabel, lengthPrefix, volumeLabel } from "./quantityLabels";

/** Into how many straight pieces each curve of an outline is cut where a cut-out crosses it. */
const ARC_STEPS = 64;

/** A markup under its scale. */
interface Ruler {
  readonly markup: Annotation;
  readonly measure: MarkupMeasure;
  readonly kind: TakeoffKind;
  readonly userUnit: number;
  /** The unit in which the quantity is shown. */
  readonly unit: LengthUnit;
  /** Shown units per page unit. */
  readonly factor: number;
}

/** Raises a range error for what can't be measured. */
export function scaledQuantity(
  markup: Annotation,
  kind: TakeoffKind,
  givenUserUnit: number | undefined,
  displayUnit: DisplayUnitChooser | null,
): MeasuredQuantity | null {
  const { measure } = markup;
  if (!measure) return null;
  const { scale, userUnit: pageUserUnit = 1 } = measure.settings;
  const userUnit = givenUserUnit ?? pageUserUnit;
  const worldFactor = worldPerPoint(scale, userUnit);
  const worldUnit = scale.world.unit;
  const unit = displayUnit?.(worldUnit, markup) ?? worldUnit;
  // With 1 pt = 1000 mm shown in metres, the factor is 1, and an area of 100 square points is 100
  // sq m.
  const ruler = { markup, measure, kind, userUnit, unit, factor: convertLength(worldFactor, worldUnit, unit) };
  switch (kind) {
    case "radius":
    case "diameter":
      return circleQuantity(ruler);
    case "closed-perimeter":
      return closedPerimeter(ruler);
    case "area":
      return areaQuantity(ruler);
    case "volume":
      return volumeQuantity(ruler);
    case "wall":
      return wallQuantity(ruler);
    case "slope":
      return slopeQuantity(ruler);
    default:
      return plainQuantity(ruler);
  }
}

function lengthText({ measure: { settings }, unit }: Ruler, value: number): string {
  return formatLength(value, unit, settings.precision, settings.style);
}

function areaText({ measure: { settings }, unit }: Ruler, value: number): string {
  return formatArea(value, unit, settings.precision, settings.style);
}

/** Take-off lengths in a unit of their own, or else in the scale's world unit. */
function inShownUnit({ measure, unit }: Ruler, value: number, own: AreaUnit | null): number {
  // An own unit that is null or no length unit falls back on the world unit. A depth of 1 in shown
  // in points becomes 72.
  return convertLength(value, isLengthUnit(own) ? own : measure.settings.scale.world.unit, unit);
}

function quantityOf(
  { kind, unit, measure }: Ruler,
  fields: Pick<MeasuredQuantity, "value" | "label"> & Partial<MeasuredQuantity>,
): MeasuredQuantity {
  const dimension = dimensionOfKind(kind);
  const unitText = unitLabel(unit, dimension === "area" ? "area" : "length");
  // The given fields come last, so a volume can put in its cubic unit text and a slope its null
  // unit.
  return { kind, dimension, unit, unitText, scale: measure.settings.scale, ...fields };
}

function lengthQuantity(ruler: Ruler, pageUnits: number): MeasuredQuantity {
  const value = pageUnits * ruler.factor;
  return quantityOf(ruler, { value, label: lengthPrefix(ruler.kind) + lengthText(ruler, value) });
}

function circleQuantity(ruler: Ruler): MeasuredQuantity | null {
  const radius = circleRadius(ruler.markup);
  return radius === null ? null : lengthQuantity(ruler, ruler.kind === "diameter" ? 2 * radius : radius);
}

function closedPerimeter(ruler: Ruler): MeasuredQuantity | null {
  const { markup } = ruler;
  if (markup.type === "circle") {
    return lengthQuantity(ruler, ellipsePerimeter(rectWidth(markup.box), rectHeight(markup.box)));
  }
  const geometry = measureGeometryOf(markup);
  // A perimeter is measured along its points as they stand. An area's ring leaves out its closing
  // edge, which `ringPerimeter` adds.
  if (geometry?.kind === "perimeter") return lengthQuantity(ruler, bulgedRunLength(geometry.points, geometry.bulges));
  const ring = areaOutline(markup);
  return ring && lengthQuantity(ruler, ringPerimeter(ring));
}

interface NetArea {
  readonly net: number;
  readonly detail: { readonly perimeter: number; readonly grossArea: number; readonly cutoutArea: number };
}

/**
 * Held in page units, so one entry serves every scale and shown unit. The key is the object
 * itself: a markup whose outline or cut-outs change must be a new object, or the old area is
 * returned.
 */
const deductedAreas = new WeakMap<Annotation, number>();

/** Cut-outs take away what they still cover: the outline may have been changed since. */
function deductedArea(markup: Annotation, { points, bulges }: BulgedPoints): number {
  const known = deductedAreas.get(markup);
  if (known !== undefined) return known;
  const cutouts = cutoutRings(markup);
  // Curves are flattened only if there is something to cut out. The deducted part of a curved
  // outline is thus a close approximation, while the gross area follows the true arcs.
  const outline = bulges && cutouts.length > 0 ? flattenPath(bulgedPolygonPath(points, bulges), ARC_STEPS)[0] : points;
  const area = cutouts.reduce((sum, cutout) => sum + commonArea(cutout, outline), 0);
  deductedAreas.set(markup, area);
  return area;
}

function netAreaOf({ markup, factor }: Ruler): NetArea | null {
  const ring = areaOutline(markup);
  if (!ring) return null;
  const outline = bulgedPolygonArea(ring.points, ring.bulges);
  const cutouts = deductedArea(markup, ring);
  const grossArea = outline * factor ** 2;
  // Clamped before scaling. With an outline of 100, cut-outs of 30 and a factor of 2, gross is
  // 400, net 280 and the cut-out area 120; taking the last as a difference keeps the three in
  // agreement.
  const net = Math.max(0, outline - cutouts) * factor ** 2;
  return { net, detail: { perimeter: ringPerimeter(ring) * factor, grossArea, cutoutArea: grossArea - net } };
}

function areaQuantity(ruler: Ruler): MeasuredQuantity | null {
  const area = netAreaOf(ruler);
  return area && quantityOf(ruler, { value: area.net, label: areaText(ruler, area.net), detail: area.detail });
}

function volumeQuantity(ruler: Ruler): MeasuredQuantity | null {
  const area = netAreaOf(ruler);
  if (!area) return null;
  const { net, detail } = area;
  const { unit, measure } = ruler;
  const unitText = cubicUnitLabel(unit);
  const takeoff = takeoffSettingsOf(ruler.markup);
  if (takeoff.depth === null) {
    // NaN marks the volume as unknown, while the label and the detail still give the area that is
    // known.
    return quantityOf(ruler, { value: Number.NaN, unitText, label: `${areaText(ruler, net)}, no depth`, detail });
  }
  const depth = inShownUnit(ruler, takeoff.depth, takeoff.depthUnit);
  // Both are in the shown unit, so the product is in its cube: 100 sq pt × 72 pt = 7,200 cu pt.
  const value = net * depth;
  const label = volumeLabel(value, unit, measure.settings.precision, measure.settings.style);
  return quantityOf(ruler, { value, unitText, label, detail: { ...detail, depth } });
}

/** The run's length in the shown unit, along its arcs. */
function runLength({ markup, factor }: Ruler): number | null {
  const run = measuredRun(markup);
  // Null when the markup has no run, which the wall and the slope pass on as their own result.
  return run && bulgedRunLength(run.points, run.bulges) * factor;
}

function wallQuantity(ruler: Ruler): MeasuredQuantity | null {
  const length = runLength(ruler);
  if (length === null) return null;
  const takeoff = takeoffSettingsOf(ruler.markup);
  if (takeoff.height === null) {
    return quantityOf(ruler, {
      value: Number.NaN,
      label: `${lengthText(ruler, length)}, no height`,
      detail: { length },
    });
  }
  const height = inShownUnit(ruler, takeoff.height, takeoff.heightUnit);
  const grossArea = length * height;
  // Null means that no openings were given, and the label is a single area. Openings of 0 still
  // get the label with net and gross.
  if (takeoff.openings === null) {
    return quantityOf(ruler, { value: grossArea, label: areaText(ruler, grossArea), detail: { length, height } });
  }
  // Openings are an area in the square of the height's unit, so the length factor is squared: 9 sq
  // ft shown in inches is 9 × 12² = 1,296.
  const cutoutArea = takeoff.openings * inShownUnit(ruler, 1, takeoff.heightUnit) ** 2;
  // The net area stops at 0, but the detail keeps the full openings, even where they exceed the
  // gross area.
  const value = Math.max(0, grossArea - cutoutArea);
  const label = `${areaText(ruler, value)} net, ${areaText(ruler, grossArea)} gross`;
  return quantityOf(ruler, { value, label, detail: { length, height, grossArea, cutoutArea } });
}

function slopeQuantity(ruler: Ruler): MeasuredQuantity | null {
  const length = runLength(ruler);
  if (length === null) return null;
  const takeoff = takeoffSettingsOf(ruler.markup);
  // Spread over the defaults of `quantityOf`, since a slope is shown in degrees whatever the
  // length unit.
  const angle = { unit: null, unitText: "deg" };
  if (takeoff.rise === null) {
    const label = `${lengthText(ruler, length)}, no rise`;
    return quantityOf(ruler, { ...angle, value: Number.NaN, label, detail: { length } });
  }
  // Rise and run must be in one unit before they are compared. The sign stays, so a fall of 1 over
  // 4 reads "-1:4.0".
  const height = inShownUnit(ruler, takeoff.rise, takeoff.riseUnit);
  return quantityOf(ruler, {
    ...angle,
    value: slopeAngle(height, length),
    label: slopeText(height, length, takeoff.slopeAs),
    detail: { length, height },
  });
}

/** What the scale alone measures. The rises of a run are read in the unit of the settings, so the markup takes them. */
function plainQuantity(ruler: Ruler): MeasuredQuantity | null {
  const { measure, userUnit, unit } = ruler;
  const settings = settingsIn(measure.settings, unit);
  // A copy carries the new settings; the markup itself isn't touched. For a 4 m run that climbs 3
  // m, shown in metres, the value is 5.
  const geometry = measureGeometryOf({ ...ruler.markup, measure: { ...measure, settings } });
  if (!geometry) return null;
  const { value, label, quantity } = measureGeometry(geometry, settings, userUnit);
  // The geometry tells whether this is a length or an area, and the unit text follows it.
  return quantityOf(ruler, { value, label, unitText: unitLabel(unit, quantity) });
}

function settingsIn(settings: MeasureSettings, unit: LengthUnit): MeasureSettings {
  const { page, world } = settings.scale;
  if (world.unit === unit) return settings;
  // Only the world side is converted: 1 pt = 1000 mm becomes 1 pt = 1 m, which is the same scale
  // in another unit.
  return { ...settings, scale: { page, world: { value: convertLength(world.value, world.unit, unit), unit } } };
}
