import type { MarkupRow } from "@app/model/markupRow";
import { groupKey, shownUnitName, unitGroupKey, unitRatio } from "@app/model/measuring/quantity-units/unitRules";
import { countedInTotal } from "@app/model/measuring/rules/noScale";
import { measureLabelOf } from "@app/model/measuring/rules/totals";
import type { LegendSymbol } from "@quorvel/annotations/model/data-records/legendTable";
import { MARKUP_TYPE_NAMES, type MarkupKind } from "@quorvel/annotations/model/markupRecord";
import { compareNaturally } from "@quorvel/core/compareNaturally";
import { groupBy } from "@quorvel/core/groupBy";
import { unitLabel } from "@quorvel/measure/units/units";
import type { LegendSettings } from "./legendSettings";
import { type LegendLook, legendColour, legendGlyph, legendSymbol } from "./legendSymbol";

/** What a legend reads of the rows of the markup list. */
export interface LegendSource extends LegendLook, Pick<MarkupRow, "subject" | "page" | "layerHidden" | "run"> {
  readonly measurement?: Pick<
    NonNullable<MarkupRow["measurement"]>,
    "kind" | "value" | "unit" | "length" | "area" | "noScale"
  >;
}

export interface LegendRow {
  /** Names the row in the settings. */
  readonly key: string;
  readonly name: string;
  readonly colour: string;
  /** Stands for the symbol where the legend is plain text. */
  readonly glyph: string;
  readonly symbol: LegendSymbol;
  /** "Length", "Area", "Volume", "Count", or "Markup" for what isn't measured. */
  readonly dimension: string;
  readonly unit: string;
  readonly count: number;
  /** The sum in the row's unit. */
  readonly value: number;
  /** What the counted things stand for, as the drops to sockets. */
  readonly length?: LegendQuantity;
  readonly area?: LegendQuantity;
  /** How many spellings of the name and the unit were merged, when there were several. */
  readonly joined?: number;
  /** Why the name has more rows than this one. */
  readonly reason?: "different kind" | "different unit";
}

export interface LegendQuantity {
  readonly value: number;
  readonly unit: string;
}

/** The name and the subject of a legend's markup. */
export const legendName = "Markup legend";
/** What the application itself writes on sheets beside the markups that people list. */
const NOT_LISTED: ReadonlySet<string> = new Set(["Space label", "Matchline"]);
/** The settings, which name the rows that are switched off, keep no longer ones. */
const MAX_NAME_LENGTH = 100;
/** Older legends name the rows that are switched off by no more characters. */
const FORMER_NAME_LENGTH = 22;

/** Legends are stamps; older ones are free texts. */
export function isLegend({ kind, subject }: Pick<MarkupRow, "kind" | "subject">): boolean {
  return (kind === "stamp" || kind === "freeText") && subject === legendName;
}

/** The rows that a legend shows. */
export function legendRows(rows: readonly LegendSource[], settings: LegendSettings): LegendRow[] {
  return legendRowsAll(rows, settings).filter(({ key }) => !isRowOff(settings.off, key));
}

/** Whether a row was switched off, though the markup that gave it its spelling may be gone since. */
export function isRowOff(off: readonly string[], key: string): boolean {
  return off.some((other) => isSameRow(other, key));
}

/** `off` is the key of a row that was switched off. */
export function isSameRow(off: string, key: string): boolean {
  if (off === key) return true;
  const [known, row] = [partsOfKey(off), partsOfKey(key)];
  const isCut = known.name.length === FORMER_NAME_LENGTH;
  return rowGroup(known) === rowGroup(isCut ? { ...row, name: row.name.slice(0, FORMER_NAME_LENGTH) } : row);
}

function partsOfKey(key: string): Pick<LegendRow, "name" | "dimension" | "unit"> {
  const [unit = "", dimension = "", ...name] = key.split("|").reverse();
  return { name: name.reverse().join("|"), dimension, unit };
}

/** Rows with the same one are the same row of a legend. */
function rowGroup({ name, dimension, unit }: Pick<LegendRow, "name" | "dimension" | "unit">): string {
  return JSON.stringify([groupKey(name), dimension, unitGroupKey(unit)]);
}

/** The rows that a legend could show, those that are left out too. */
export function legendRowsAll(rows: readonly LegendSource[], settings: LegendSettings): LegendRow[] {
  const groups = new Map<string, Group>();
  for (const row of rows) {
    const item = isListed(row, settings) ? legendItem(row) : null;
    if (!item) continue;
    const key = rowGroup(item);
    const group = groups.get(key) ?? { first: item, items: [], count: 0, spellings: new Set(), runs: new Set() };
    groups.set(key, group);
    addToGroup(group, item);
  }
  const byName = groupBy(groups.values(), ({ first }) => groupKey(first.name));
  return [...groups.values()].map((group) => legendRow(group, byName)).sort(rowOrder(settings));
}

function isListed(row: LegendSource, { scope, page }: LegendSettings): boolean {
  const isOurs = (row.kind === "freeText" || row.kind === "line") && NOT_LISTED.has(row.subject);
  if (isLegend(row) || isOurs) return false;
  return !row.layerHidden && (scope !== "page" || row.page === page);
}

/** One markup as a legend counts it. */
interface LegendItem extends Pick<LegendRow, "name" | "dimension" | "unit" | "count" | "value"> {
  readonly source: LegendSource;
}

interface Group {
  readonly first: LegendItem;
  readonly items: LegendItem[];
  count: number;
  length?: LegendQuantity;
  area?: LegendQuantity;
  readonly spellings: Set<string>;
  /** The ids of the runs over several sheets that are counted already. */
  readonly runs: Set<string>;
}

/** Null for angles, which can't be added up. */
function legendItem(source: LegendSource): LegendItem | null {
  const { kind, subject, measurement } = source;
  const dimension = measurement ? measureLabelOf(measurement.kind) : "Markup";
  if (dimension === "Angle") return null;
  const name = (shownUnitName(subject) || kindName(kind)).slice(0, MAX_NAME_LENGTH);
  const { value: measured = 0, unit = "" } = measurement ?? {};
  const value = Number.isFinite(measured) ? measured : 0;
  const isCount = dimension === "Count";
  return {
    source,
    name,
    dimension,
    unit,
    count: isCount ? Math.max(1, Math.round(value)) : 1,
    value: isCount ? 0 : value,
  };
}

function kindName(kind: MarkupKind): string {
  return MARKUP_TYPE_NAMES[kind] ?? kind;
}

function addToGroup(group: Group, item: LegendItem): void {
  const { run, measurement: { length, area } = {} } = item.source;
  if (!run || !group.runs.has(run.id)) group.count += item.count;
  if (run) group.runs.add(run.id);
  group.items.push(item);
  if (length) group.length = sumWith(group.length, length.total, unitLabel(length.unit, "length"));
  if (area) group.area = sumWith(group.area, area.total, unitLabel(area.unit, "area"));
  group.spellings.add(spelling(item));
}

function sumWith({ value, unit }: LegendQuantity = { value: 0, unit: "" }, added: number, addedUnit: string) {
  return { value: value + added * (unitRatio(addedUnit, unit) ?? 1), unit: unit || addedUnit };
}

function spelling({ name, unit }: LegendItem): string {
  return `${name}|${unit}`;
}

/** The dimension of every row of a name. */
function legendRow(
  { first, items, count, length, area, spellings }: Group,
  byName: ReadonlyMap<string, Group[]>,
): LegendRow {
  const { source, name, dimension, unit } = first;
  const counted = countedInTotal(items, ({ source }) => source.measurement?.noScale === true);
  const value = counted.reduce((sum, item) => sum + item.value * (unitRatio(item.unit, unit) ?? 1), 0);
  const sameName = byName.get(groupKey(name)) ?? [];
  const isOtherKind = sameName.some((other) => other.first.dimension !== dimension);
  return {
    key: `${name}|${dimension}|${unit}`,
    name,
    colour: legendColour(source),
    glyph: legendGlyph(source, dimension),
    symbol: legendSymbol(source, dimension),
    dimension,
    unit,
    count,
    value,
    ...(length && { length }),
    ...(area && { area }),
    ...(spellings.size > 1 && { joined: spellings.size }),
    ...(sameName.length > 1 && { reason: isOtherKind ? "different kind" : "different unit" }),
  };
}

function rowOrder({ sort }: LegendSettings): (a: LegendRow, b: LegendRow) => number {
  const byName = (a: LegendRow, b: LegendRow) =>
    compareNaturally(a.name, b.name) || compareNaturally(a.dimension, b.dimension) || compareNaturally(a.unit, b.unit);
  return sort === "name" ? byName : (a, b) => totalOf(b) - totalOf(a) || byName(a, b);
}

function totalOf({ dimension, count, value }: LegendRow): number {
  return dimension === "Count" ? count : value;
}
