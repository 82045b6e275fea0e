import {
  derivedLabelText,
  labelPrecisionOf,
  labelUnitsOf,
  labelVolumeText,
  quantityText,
} from "@app/model/measuring/measurementLabels";
import { isNoScale } from "@app/model/measuring/rules/noScale";
import { refreshDerivedLabel } from "@quorvel/annotations/drawing/captions/labelText";
import { measureGeometryOf } from "@quorvel/annotations/geometry/bounds/measured";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { hasDerivedLabel } from "@quorvel/annotations/model/quantities/derivedLabel";
import { readFlag } from "@quorvel/annotations/model/reviewData";
import { measureGeometry } from "@quorvel/measure/geometry/measureGeometry";
import type { MeasureGeometry } from "@quorvel/measure/geometry/quantity";
import { type Scale, withUserUnit } from "@quorvel/measure/scales/scale";
import type { Adapter } from "../../engine/adapter";
import { GROUND_SCALE, hasGroundMap } from "../page-scales/groundMaps";
import { groundScaleOf } from "../page-scales/pageScaleOperations";
import { dropFollowsPageScale, isMeasuredMarkup, isSameScale, withoutData } from "../page-scales/rescaling";

const { units: UNITS, precision: PRECISION, closedPerimeter, noScale } = MARKUP_DATA_KEYS;

/** The markup measured and labelled as it has to be by now; the same one when it was right. */
export function relabel(adapter: Adapter, markup: Annotation, before: Annotation | null): Annotation {
  const placed = withPresentScale(adapter, markup, before);
  // A new scale changes the units of a label only when they follow it, and then they stand in the data.
  const given = (markup.measure ?? placed.measure)?.settings;
  const units = labelUnitsOf(markup.data[UNITS], given);
  const precision = labelPrecisionOf(markup.data[PRECISION], given, units);
  if (hasDerivedLabel(placed)) {
    const text = derivedLabelText(placed, units, precision);
    return text === null ? (refreshDerivedLabel(placed) ?? placed) : withLabel(placed, text, before);
  }
  const geometry = labelledGeometryOf(placed);
  if (!geometry || !placed.measure) return placed;
  try {
    const quantity = measureGeometry(geometry, placed.measure.settings);
    const text = quantityText(quantity, units, precision);
    const volume = quantity.quantity === "length" ? labelVolumeText(placed, quantity.value, quantity.unit, units) : "";
    return withLabel(placed, volume ? `${text}, ${volume}` : text, before);
  } catch (error) {
    if (error instanceof RangeError) return markup; // it can't be measured
    throw error;
  }
}

/** The markup with the scale that holds where it lies by now, and flags that are true of that. */
function withPresentScale(adapter: Adapter, markup: Annotation, before: Annotation | null): Annotation {
  if (!isMeasuredMarkup(markup)) return markup;
  const { settings } = markup.measure;
  const isOnGround = adapter.onGroundMap(markup);
  let { scale } = settings;
  if (isOnGround) scale = groundScaleOf(markup);
  else if (before?.measure && hasMoved(adapter, markup, before)) {
    const mapScale = hasGroundMap(markup.page) ? GROUND_SCALE : null;
    const leftMap = adapter.onGroundMap(before) ? mapScale : null;
    scale = adapter.settingsFor(markup)?.scale ?? leftMap ?? scale;
  }
  const backend = adapter.state.doc?.backend;
  const isKnownPage = !!backend && markup.page < backend.pageCount;
  const scaled = isSameScale(scale, settings.scale) ? settings : { ...settings, scale };
  const present = isKnownPage ? withUserUnit(scaled, backend.geometry(markup.page).userUnit) : scaled;
  const placed =
    present === settings ? markup : updateAnnotation(markup, { measure: { ...markup.measure, settings: present } });
  return withTrueFlags(adapter, placed, present.scale);
}

/** Into or out of a viewport, or off a map. */
function hasMoved(adapter: Adapter, markup: Annotation, before: Annotation): boolean {
  const takeoff = adapter.state.doc?.mk?.takeoff;
  const viewportOf = (one: Annotation) => takeoff?.viewports.containing(one.page, takeoff.pointsOf(one)) ?? null;
  return viewportOf(markup) !== viewportOf(before) || adapter.onGroundMap(before);
}

function withTrueFlags(adapter: Adapter, markup: Annotation, scale: Scale): Annotation {
  const isScaled = readFlag(markup.data[noScale]) && !isNoScale(scale);
  const flagged = isScaled ? withoutData(markup, noScale) : markup;
  if (!readFlag(flagged.data[MARKUP_DATA_KEYS.followsPageScale])) return flagged;
  return dropFollowsPageScale(flagged, adapter.settingsFor(flagged)?.scale ?? null);
}

/** What the label tells the size of: for some areas the length of the outline. */
export function labelledGeometryOf(markup: Annotation): MeasureGeometry | null {
  const geometry = measureGeometryOf(markup);
  if (geometry?.kind !== "area" || !readFlag(markup.data[closedPerimeter])) return geometry;
  const { points, bulges } = geometry;
  return { kind: "perimeter", points: [...points, points[0]], ...(bulges && { bulges }) };
}

/** Another program's label that says the same in other decimals stays as it was `before`: "5.00 m" for 5.0 m. */
export function withLabel(markup: Annotation, text: string, before: Annotation | null = null): Annotation {
  const { measure, contents, data } = markup;
  const former = data[PRECISION] === undefined ? before?.measure?.label : undefined;
  const label = former && plainNumbers(former) === plainNumbers(text) ? former : text;
  if (contents === label && (!measure || measure.label === label)) return markup;
  return updateAnnotation(markup, { contents: label, ...(measure && { measure: { ...measure, label } }) });
}

/** With every number in its shortest form: "1,234.50 m" gives "1234.5 m". */
export function plainNumbers(text: string): string {
  return text.replace(/\d{1,3}(?:,\d{3})+(?:\.\d+)?(?!\d)|\d+(?:\.\d+)?/g, (number) =>
    String(Number(number.replaceAll(",", ""))),
  );
}
