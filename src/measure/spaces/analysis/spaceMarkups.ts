import { countUnitFamily } from "@app/adapter/measuring/labels/countTotals";
import type { MarkupRow } from "@app/model/markupRow";
import { withMeasuredMembers } from "@app/model/measuring/rules/totals";
import { storeInFront } from "@app/state/engine-access/adapterAccess";
import { bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { type CountMarker, countStyleOf } from "@quorvel/annotations/model/data-records/countStyle";
import { MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { cutoutRings } from "@quorvel/annotations/model/operations/takeoff";
import { bulgedPolygonArea, bulgedRunLength } from "@quorvel/measure/geometry/arcs";
import { convertArea, convertLength, isLandAreaUnit, unitLabel } from "@quorvel/measure/units/units";
import type { SpaceShape, SpaceTotal } from "./spaceAnalysis";
import { outlineOf } from "./spaceOutlines";
import { spaceOf } from "./spaceRecord";

const MAX_MARKUPS = 30_000;

/** A markup with its row in the list. Answers have none, nor have members of groups that measure nothing. */
export interface ListedMarkup {
  readonly markup: Annotation;
  readonly row: MarkupRow | undefined;
}

export interface SpaceMarkups {
  readonly spaces: readonly SpaceShape[];
  /** All other markups, but for what is only written about them: labels of spaces, and legends. */
  readonly others: readonly ListedMarkup[];
  /** There were more than are looked at. */
  readonly isLimited: boolean;
}

function sizesOfArcs(markup: Annotation): Pick<SpaceShape, "sizes"> {
  const bulges = markup.type === "polygon" ? bulgesOf(markup) : null;
  if (markup.type !== "polygon" || !bulges) return {};
  const { points } = markup;
  const perimeter = bulgedRunLength([...points, points[0]], bulges);
  return { sizes: { area: bulgedPolygonArea(points, bulges), perimeter } };
}

/** Reads the drawing in front, without the markups that are `leftOut`. */
export function readSpaceMarkups(rows: readonly MarkupRow[], leftOut?: ReadonlySet<string>): SpaceMarkups {
  const all = storeInFront()?.all() ?? [];
  const rowsById = new Map(withMeasuredMembers(rows).map((row) => [row.id, row]));
  const spaces: SpaceShape[] = [];
  const others: ListedMarkup[] = [];
  for (const markup of all.slice(0, MAX_MARKUPS)) {
    const { id, page, data } = markup;
    if (leftOut?.has(id)) continue;
    if (data[MEASURING_KEYS.spaceLabel] !== undefined || data[MEASURING_KEYS.legend] !== undefined) continue;
    const info = spaceOf(data);
    const polygon = info && outlineOf(markup);
    if (polygon) spaces.push({ id, page, polygon, info, cutouts: cutoutRings(markup), ...sizesOfArcs(markup) });
    else others.push({ markup, row: rowsById.get(id) });
  }
  return { spaces, others, isLimited: all.length > MAX_MARKUPS };
}

/** What a count marker stands for, as the drop to a socket: in metres or feet, like all that is measured. */
export function measuresOfEach(marker: CountMarker): SpaceTotal[] {
  const { lengthEach, lengthUnit = "m", areaEach, areaUnit = "m" } = countStyleOf(marker);
  const totals: SpaceTotal[] = [];
  if (lengthEach !== undefined) {
    const unit = countUnitFamily(lengthUnit);
    totals.push({ label: "Length", unit, value: convertLength(lengthEach, lengthUnit, unit) });
  }
  if (areaEach !== undefined) {
    const unit = isLandAreaUnit(areaUnit) ? areaUnit : countUnitFamily(areaUnit);
    totals.push({ label: "Area", unit: unitLabel(unit, "area"), value: convertArea(areaEach, areaUnit, unit) });
  }
  return totals;
}
