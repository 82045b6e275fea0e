import { labelPrecisionOf, labelUnitsOf, quantityText } from "@app/model/measuring/measurementLabels";
import { annotationOutline } from "@quorvel/annotations/geometry/bounds/outline";
import { bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { commonArea } from "@quorvel/annotations/model/operations/commonArea";
import { cutoutRings, takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import { markupQuantity } from "@quorvel/annotations/model/quantities/markupQuantity";
import { bulgedPolygonArea } from "@quorvel/measure/geometry/arcs";
import { isValidScale, worldPerPoint } from "@quorvel/measure/scales/scale";

/** More of them are told in one sum. */
const MAX_ROWS = 20;

export interface IslandRow {
  readonly label: string;
  readonly text: string;
}

/**
 * How the net area of an outline with holes comes about; empty for areas without any. Only what still lies inside
 * counts: the outline may have been changed since.
 */
export function islandRows(markup: Annotation): readonly IslandRow[] {
  const settings = markup.measure?.settings;
  const rings = takeoffKindOf(markup) === "area" ? cutoutRings(markup) : [];
  if (markup.type !== "polygon" || rings.length === 0 || !isValidScale(settings?.scale)) return [];
  const { unit } = settings.scale.world;
  const factor = worldPerPoint(settings.scale, settings.userUnit) ** 2;
  const units = labelUnitsOf(markup.data[MARKUP_DATA_KEYS.units], settings);
  const precision = labelPrecisionOf(markup.data[MARKUP_DATA_KEYS.precision], settings, units);
  const row = (label: string, area: number): IslandRow => {
    const text = quantityText({ value: area * factor, quantity: "area", unit }, units, precision);
    // In both systems the card would be too narrow.
    return { label, text: text.split(" (", 1)[0]! };
  };

  const outer = bulgedPolygonArea(markup.points, bulgesOf(markup) ?? undefined);
  const net = (markupQuantity(markup, undefined, null)?.value ?? 0) / factor;
  const outline = annotationOutline(markup)[0] ?? [];
  const areas = rings.map((ring) => commonArea(ring, outline));
  const sum = (list: readonly number[]) => list.reduce((total, area) => total + area, 0);
  const rest = areas.slice(MAX_ROWS);
  return [
    row("Outer area", outer),
    ...areas.slice(0, MAX_ROWS).map((area, at) => row(areas.length === 1 ? "Island" : `Island ${at + 1}`, area)),
    ...(rest.length > 0 ? [row(`${rest.length} more islands`, sum(rest))] : []),
    row("Net area", net),
  ];
}
