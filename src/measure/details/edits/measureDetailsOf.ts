import { GROUND_TEXT, shownScaleText } from "@app/adapter/markups/rows/scaleTexts";
import type { DetailShape, MeasureDetails } from "@app/model/measuring/measureDetails";
import { labelPrecisionOf, labelUnitsOf, quantityText, singleLabelUnit } from "@app/model/measuring/measurementLabels";
import { systemOfLabels } from "@app/model/measuring/quantity-units/labelUnits";
import { isNoScale, isWithoutScale } from "@app/model/measuring/rules/noScale";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { markupAsSeen } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { measureGeometryOf, toolNameOf } from "@quorvel/annotations/geometry/bounds/measured";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import { hasDerivedLabel } from "@quorvel/annotations/model/quantities/derivedLabel";
import { readFlag } from "@quorvel/annotations/model/reviewData";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { measureGeometry } from "@quorvel/measure/geometry/measureGeometry";
import type { MeasureGeometry } from "@quorvel/measure/geometry/quantity";
import { isValidScale, type Scale, scaleKey } from "@quorvel/measure/scales/scale";
import { convertLength } from "@quorvel/measure/units/units";
import { canChangeMarkup } from "./editMeasurement";
import { metresPerPointOf } from "./shapeEdits";

export type DetailNames = Pick<MeasureDetails, "title" | "icon" | "valueLabel">;

/** All that is told of one measurement; null for a markup that measures nothing. */
export function measureDetailsOf(markup: Annotation, names: DetailNames, drafting = false): MeasureDetails | null {
  const { measure, data, contents } = markup;
  const settings = measure?.settings;
  const sheet = engineInFront().readerSpace(markup.page + 1);
  const seen = sheet ? markupAsSeen(markup, sheet) : markup;
  const geometry = measure && measureGeometryOf(seen);
  const isPlain = hasDerivedLabel(markup) || takeoffKindOf(markup) === "angle";
  if (!isPlain && !geometry) return null;

  const scale = isValidScale(settings?.scale) ? settings.scale : null;
  const worldUnit = scale?.world.unit ?? "m";
  const units = labelUnitsOf(data[MARKUP_DATA_KEYS.units], settings);
  const precision = labelPrecisionOf(data[MARKUP_DATA_KEYS.precision], settings, units);
  const system = systemOfLabels(units, worldUnit);
  const fieldUnit = singleLabelUnit(units);
  const formatLength = (metres: number) => {
    const length = { value: convertLength(metres, "m", worldUnit), quantity: "length", unit: worldUnit } as const;
    return quantityText(length, units === "both" ? system : units, precision);
  };

  const arc =
    !isPlain && geometry?.kind === "arc" && seen.measure ? measuredArc(geometry, seen.measure.settings) : null;
  const shape: DetailShape = isPlain || !geometry ? { kind: "plain" } : shapeOf(markup, geometry);
  const arcShape = arc && {
    kind: "arc" as const,
    radiusText: arc.radius > 0 ? formatLength(convertLength(arc.radius, worldUnit, "m")) : "",
    sweepDegrees: arc.sweepDegrees,
  };
  const isOnGround = engineInFront().onGroundMap(markup);
  // It reads as long as on paper then, but that is no scale that anybody set.
  const isUnset = isWithoutScale(markup) || (drafting && isNoScaleOfPage(markup.page, scale));
  const firstLine = (measure?.label || contents).split("\n", 1)[0].trim();
  return {
    ...names,
    scaleText: isOnGround ? GROUND_TEXT : scale && !isUnset ? shownScaleText(scale) : "",
    scaleKey: scale && !isOnGround && !isUnset ? scaleKey(scale) : "",
    precision,
    valueText: arc ? quantityText(arc.quantity, units, precision) : firstLine,
    shape: arcShape ?? shape,
    metresPerPoint: metresPerPointOf(seen),
    system,
    ...(fieldUnit && { fieldUnit }),
    formatLength,
    editable: drafting ? shape.kind === "distance" : canChangeMarkup(markup),
    drafting,
    ...(isOnGround && { ground: true }),
  };
}

function isNoScaleOfPage(page: PageIndex, scale: Scale | null): boolean {
  return scale !== null && isNoScale(scale) && !appStore.get().scales[page + 1];
}

type ArcGeometry = Extract<MeasureGeometry, { kind: "arc" }>;

/** Null while its points lie on one line. */
function measuredArc(geometry: ArcGeometry, settings: Parameters<typeof measureGeometry>[1]) {
  try {
    const quantity = measureGeometry(geometry, settings);
    return quantity.arc ? { quantity, ...quantity.arc } : null;
  } catch (error) {
    if (error instanceof RangeError) return null;
    throw error;
  }
}

function shapeOf(markup: Annotation, geometry: MeasureGeometry): DetailShape {
  switch (geometry.kind) {
    case "distance":
      return { kind: "distance", start: geometry.start, end: geometry.end };
    case "ellipse":
      return { kind: "ellipse", width: geometry.width, height: geometry.height };
    case "arc":
      return { kind: "arc", radiusText: "", sweepDegrees: 0 };
    case "perimeter":
      return { kind: "path", points: geometry.points };
    case "area": {
      if (markup.type === "square" || toolNameOf(markup) === "rectangle-area") return { kind: "rect" };
      const isOutline = readFlag(markup.data[MARKUP_DATA_KEYS.closedPerimeter]);
      return { kind: "path", points: isOutline ? [...geometry.points, geometry.points[0]] : geometry.points };
    }
  }
}
