/*
 * Splits the markups of the drawing in front into spaces and others, makes countable items of the
 * others and has the contents of each space worked out. The others also supply the candidates, so
 * a markup that is already a space is not offered again. A limit met while reading or while
 * analysing marks the result as limited.
 */
import { type MarkupRow, nameOfRow } from "@app/model/markupRow";
import { inSheetOrder, measureLabelOf } from "@app/model/measuring/rules/totals";
import { standingPoint } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { countedName, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { MARKUP_TYPE_NAMES } from "@quorvel/annotations/model/markupRecord";
import { prepareSpaces, type SpaceItem } from "./prepareSpaces";
import type { SpaceAnalysis, SpaceTotal } from "./spaceAnalysis";
import { type ListedMarkup, measuresOfEach, readSpaceMarkups } from "./spaceMarkups";
import { outlineOf } from "./spaceOutlines";

const MAX_CANDIDATES = 500;

export interface ReadSpaces {
  readonly result: SpaceAnalysis;
  /** Outlines that could become spaces. */
  readonly candidates: readonly { readonly id: string; readonly label: string }[];
}

/** The spaces of the drawing in front. */
export function readSpaces(rows: readonly MarkupRow[], leftOut?: ReadonlySet<string>): ReadSpaces {
  const { spaces, others, isLimited } = readSpaceMarkups(rows, leftOut);
  // The order matters beyond looks: the first item of a group gives its shown name, and the first
  // measure of a kind gives the unit of the total. Markups that yield no item are dropped.
  const result = prepareSpaces(spaces, inSheetOrder(others.flatMap((listed) => itemOf(listed) ?? [])));
  return {
    result: isLimited ? { ...result, limited: true } : result,
    candidates: others.flatMap((listed) => candidateOf(listed) ?? []).slice(0, MAX_CANDIDATES),
  };
}

function candidateOf({ markup, row }: ListedMarkup): ReadSpaces["candidates"][number] | null {
  // Without a row there is no name to offer, and counts are never candidates, whatever their
  // shape.
  if (!row || row.measurement?.kind === "count" || !outlineOf(markup)) return null;
  return { id: row.id, label: `${nameOfRow(row)}, page ${row.page}` };
}

function itemOf({ markup, row }: ListedMarkup): SpaceItem | null {
  // Count markers need no row and fall back to "Count" when they have no name. Other markups
  // without a row have no group and are left out.
  const group = isCountMarker(markup) ? countedName(markup) || "Count" : row && groupOf(row);
  if (!group) return null;
  const measures = isCountMarker(markup) ? measuresOfEach(markup) : row ? measuresOf(row) : [];
  const { id, page } = markup;
  return { id, page, point: standingPoint(markup), group, measures, noScale: row?.measurement?.noScale };
}

function groupOf(row: MarkupRow): string {
  return row.measurement?.kind === "count" ? nameOfRow(row) : MARKUP_TYPE_NAMES[row.kind];
}

function measuresOf({ measurement }: MarkupRow): SpaceTotal[] {
  const label = measurement && measureLabelOf(measurement.kind);
  // Counts already show in the number of items, and angles aren't added up.
  if (!label || label === "Count" || label === "Angle") return [];
  return [{ label, unit: measurement.unit, value: measurement.value }];
}
