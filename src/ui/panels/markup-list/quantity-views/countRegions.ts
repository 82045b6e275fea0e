/*
 * Tallies count markers and stamps by the outline they lie in, and remembers which outlines a
 * person chose. Rows give names, locks and order, the store gives the geometry; regions and marks
 * are read from them separately and then joined page by page. A choice is kept in two places: as a
 * flag in the data of markups that may be changed, and as a list of ids in the browser under the
 * drawing's name. Reading merges the two, with the flags deciding for markups that can carry them.
 */
import { isLegend } from "@app/markuplist/legend/legendRows";
import { outlineOf } from "@app/measure/spaces/analysis/spaceOutlines";
import { keptSetting } from "@app/model/keptSetting";
import { isFixed, type MarkupRow, nameOfRow } from "@app/model/markupRow";
import { standingPoint } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { countedName, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointInPolygon } from "@quorvel/core/geometry/polygon";
import { rectContainsPoint, rectFromPoints } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";

const MAX_REGIONS = 200;
const MAX_ID_LENGTH = 200;
const EDGE_TOLERANCE = 1e-6;

/** An outline that count markers can lie in. */
export interface CountRegion {
  readonly id: string;
  /**
   * Shows the row's page number as people count it, while `page` is the index used for matching:
   * index 0 reads "page 1".
   */
  readonly label: string;
  readonly page: PageIndex;
  readonly polygon: readonly Point[];
}

/** A count marker or a stamp. */
export interface CountMark {
  readonly id: string;
  readonly page: PageIndex;
  readonly group: string;
  readonly centre: Point;
}

export interface RegionCount {
  readonly regionId: string;
  readonly region: string;
  readonly group: string;
  readonly count: number;
}

/** The outlines of the drawing, in the order of its markups. */
export function countRegionsOf(rows: readonly MarkupRow[], store: AnnotationStore): CountRegion[] {
  const regions: CountRegion[] = [];
  for (const row of rows) {
    const markup = store.get(row.id);
    const polygon = markup && outlineOf(markup);
    if (!polygon) continue;
    regions.push({ id: row.id, label: `${nameOfRow(row)}, page ${row.page}`, page: markup.page, polygon });
    if (regions.length === MAX_REGIONS) break;
  }
  return regions;
}

export function countMarksOf(rows: readonly MarkupRow[], store: AnnotationStore): CountMark[] {
  // Marks come from the store, so a marker without a row still counts; the row only lends a name
  // and tells a legend.
  const rowsById = new Map(rows.map((row) => [row.id, row]));
  return store.all().flatMap((markup): CountMark[] => {
    const row = rowsById.get(markup.id);
    if (row && isLegend(row)) return []; // it lists what is counted
    const group = groupOf(markup, row && nameOfRow(row));
    return group === null ? [] : [{ id: markup.id, page: markup.page, group, centre: standingPoint(markup) }];
  });
}

/**
 * Null means that the markup is not counted. Empty names fall through as well, because `||` passes
 * over them.
 */
function groupOf(markup: Annotation, rowName?: string): string | null {
  if (markup.type === "stamp") return rowName || "Stamp";
  return isCountMarker(markup) ? countedName(markup) || rowName || "Count" : null;
}

/**
 * Numbers inside names compare by value, so "Door 2" comes before "Door 10"; case and accents make
 * no difference.
 */
const groupOrder = new Intl.Collator("en", { numeric: true, sensitivity: "base" });

/** What lies in each region, symbol by symbol. A mark in several regions counts in each. */
export function countInRegions(regions: readonly CountRegion[], marks: readonly CountMark[]): RegionCount[] {
  const ofPage = groupBy(marks, ({ page }) => page);
  return regions.flatMap(({ id, label, page, polygon }) => {
    const box = rectFromPoints(polygon);
    // An outline never counts itself. The box is tried first because it is cheaper than walking a
    // polygon of thousands of points.
    const inside = (ofPage.get(page) ?? []).filter(
      (mark) =>
        mark.id !== id &&
        rectContainsPoint(box, mark.centre, EDGE_TOLERANCE) &&
        pointInPolygon(mark.centre, polygon, EDGE_TOLERANCE),
    );
    // A region with nothing inside has no groups and so gives no row at all.
    const groups = [...groupBy(inside, ({ group }) => group)].sort(([a], [b]) => groupOrder.compare(a, b));
    return groups.map(([group, { length: count }]) => ({ regionId: id, region: label, group, count }));
  });
}

/** The chosen outlines: those that the drawing marks, else those that were chosen in this browser. */
export function chosenRegionIds(
  rows: readonly MarkupRow[],
  store: AnnotationStore,
  drawingName: string,
): readonly string[] {
  const marked = rows.filter(({ id }) => store.get(id)?.data[MEASURING_KEYS.countRegion] === true).map(({ id }) => id);
  const stored = keptIds(drawingName).get();
  if (marked.length === 0) return stored;
  // Fixed markups are not given the flag, so their choice is known from the browser's list. With
  // stored [c, a], c fixed, and a and b flagged, the result is [c, a, b]; a stored id that is
  // neither fixed nor flagged is dropped.
  const fixed = new Set(rows.filter(isFixed).map(({ id }) => id));
  const known = stored.filter((id) => fixed.has(id) || marked.includes(id));
  return [...new Set([...known, ...marked])].slice(0, MAX_REGIONS);
}

export function chooseRegions(
  ids: readonly string[],
  rows: readonly MarkupRow[],
  store: AnnotationStore,
  drawingName: string,
): void {
  const chosen = ids.slice(0, MAX_REGIONS);
  if (drawingName) keptIds(drawingName).set(chosen);
  store.transaction(
    () => {
      // Goes over all rows, not just the chosen ones, so that flags of earlier choices are taken
      // off.
      for (const row of rows) {
        const data = store.get(row.id)?.data;
        const isChosen = chosen.includes(row.id);
        if (!data || isFixed(row) || (data[MEASURING_KEYS.countRegion] === true) === isChosen) continue;
        // Taking the choice back removes the key instead of storing false.
        const { [MEASURING_KEYS.countRegion]: _, ...others } = data;
        store.update(row.id, { data: isChosen ? { ...others, [MEASURING_KEYS.countRegion]: true } : others });
      }
    },
    { origin: "user", source: "count-regions" },
  );
}

const keptIds = (drawingName: string) =>
  keptSetting<readonly string[]>(`quorvel-markup.count-regions.${drawingName}`, (ids) => {
    // What the browser kept may have any shape, so it is checked: anything but a list gives an
    // empty one, and unusable ids and duplicates go before the limit is applied.
    if (!Array.isArray(ids)) return [];
    const usable = ids.filter((id) => typeof id === "string" && id !== "" && id.length <= MAX_ID_LENGTH);
    return [...new Set<string>(usable)].slice(0, MAX_REGIONS);
  });
