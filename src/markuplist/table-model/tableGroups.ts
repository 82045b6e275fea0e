/*
 * Splits the rows into nested groups, one field for each level, and adds up what each group
 * measures. `groupRows` gathers the rows by label, sorts the labels and calls itself for the next
 * level with the rows of each group, yielding on the way so that a caller can spread the work.
 * `cleanGroupLevels` keeps the levels known, distinct and within the maximum.
 */
import type { MarkupRow } from "@app/model/markupRow";
import { type MeasureLabel, measureLabelNames, measureLabelOf } from "@app/model/measuring/rules/totals";
import { compareNaturally } from "@quorvel/core/compareNaturally";
import { groupBy } from "@quorvel/core/groupBy";
import { listCellText } from "./listColumns";
import { groupInSteps, type Steps, sortInSteps } from "./steps";

/** What the rows can be grouped by, in the order in which it is offered. */
export const GROUP_FIELDS = [
  { id: "page", label: "Page" },
  { id: "subject", label: "Subject" },
  { id: "layer", label: "Layer" },
  { id: "kind", label: "Type" },
  { id: "author", label: "Author" },
  { id: "status", label: "Status" },
  { id: "color", label: "Colour" },
] as const;

export type GroupField = (typeof GROUP_FIELDS)[number]["id"];

export const MAX_GROUP_LEVELS = 3;

export function cleanGroupLevels(levels: readonly unknown[]): GroupField[] {
  const known = levels.flatMap((level) => GROUP_FIELDS.find(({ id }) => id === level)?.id ?? []);
  // Repeats go before the cut, so they use up no place; the first of them stays.
  return [...new Set(known)].slice(0, MAX_GROUP_LEVELS);
}

/** Groups by `field` at this place, or by nothing from there on. Lower levels that are still free stay. */
export function withGroupLevel(levels: readonly GroupField[], place: number, field: GroupField | null): GroupField[] {
  const above = levels.slice(0, place);
  // With `page subject author`, `subject` at place 0 gives `subject subject author`, which is
  // cleaned to `subject author`.
  return field ? cleanGroupLevels([...above, field, ...levels.slice(place + 1)]) : [...above];
}

export interface TableGroup {
  /** Names it among all groups. */
  readonly path: string;
  /** From 0. */
  readonly level: number;
  readonly field: GroupField;
  readonly label: string;
  /** How many markups it holds. */
  readonly count: number;
  readonly totals: readonly GroupTotal[];
  readonly children: readonly TableGroup[];
  /** Of the lowest level alone. */
  readonly rows: readonly MarkupRow[];
}

export interface GroupTotal {
  readonly dimension: Exclude<MeasureLabel, "Angle">;
  readonly unit: string;
  readonly total: number;
  /** Where it tells two totals apart. */
  readonly scale?: string;
}

/**
 * Puts "room 2" before "Room 10". It decides the order alone: labels that differ in case are still
 * groups of their own.
 */
const bucketOrder = new Intl.Collator("en", { numeric: true, sensitivity: "base" });

/** The rows keep their order inside each group. */
export function* groupRows(
  rows: readonly MarkupRow[],
  levels: readonly GroupField[],
  level = 0,
  parentPath = "",
): Steps<TableGroup[]> {
  const field = levels[level];
  if (!field) return [];
  const buckets = yield* groupInSteps(rows, (row) => groupLabel(row, field));
  // A bucket is made with its first row, so there is one to read the page from. Pages compare as
  // numbers; labels that compare as equal keep the order in which they first came up.
  const ordered = yield* sortInSteps([...buckets], ([a, [firstOfA]], [b, [firstOfB]]) =>
    field === "page" ? firstOfA!.page - firstOfB!.page : bucketOrder.compare(a, b),
  );
  const groups: TableGroup[] = [];
  const isLowest = level === levels.length - 1;
  for (const [label, members] of ordered) {
    // Labels may repeat under different parents, so the path carries those above too, as in
    // `/page:Page 2/subject:room 2`.
    const path = `${parentPath}/${field}:${label}`;
    const children = isLowest ? [] : yield* groupRows(members, levels, level + 1, path);
    const totals = groupTotals(members);
    groups.push({ path, level, field, label, count: members.length, totals, children, rows: isLowest ? members : [] });
    // The totals above are worked out in one go, so this lets the work rest between groups.
    yield;
  }
  return groups;
}

export function groupLabel(row: MarkupRow, field: GroupField): string {
  const text = listCellText(row, field);
  switch (field) {
    case "page":
      return `Page ${text}`;
    case "subject":
    case "layer":
    case "author":
      return text.trim() || `No ${field}`;
    default:
      return text;
  }
}

/** What the rows measure together; angles aren't added up. */
function groupTotals(rows: readonly MarkupRow[]): GroupTotal[] {
  const sums = new Map<string, Sum>();
  for (const { measurement } of rows) {
    // A single NaN would spoil the whole sum.
    if (!measurement || !Number.isFinite(measurement.value)) continue;
    const dimension = measureLabelOf(measurement.kind);
    if (dimension === "Angle") continue;
    // Counts of one unit share a sum whatever their scales are.
    const scale = dimension === "Count" ? "" : measurement.scale.trim();
    const quantity = `${dimension}\n${measurement.unit}`;
    const key = `${quantity}\n${scale}`;
    const sum = sums.get(key);
    if (sum) sum.total += measurement.value;
    else sums.set(key, { quantity, dimension, unit: measurement.unit, scale, total: measurement.value });
  }
  const ofQuantity = groupBy(sums.values(), ({ quantity }) => quantity);
  return [...sums.values()].sort(compareSums).map(({ quantity, dimension, unit, scale, total }) => {
    // 2 m at 1:50 and 3.5 m at 1:100 are two sums of one quantity, so both name their scale;
    // either alone would not.
    const needsScale = scale !== "" && ofQuantity.get(quantity)!.length > 1;
    return { dimension, unit, total, ...(needsScale && { scale }) };
  });
}

interface Sum extends Required<GroupTotal> {
  /** What can be added up: the dimension with the unit. */
  readonly quantity: string;
  total: number;
}

/**
 * Dimension first, then unit, then scale: each `||` goes on to the next comparison when the one
 * before gave 0.
 */
function compareSums(a: Sum, b: Sum): number {
  return (
    measureLabelNames.indexOf(a.dimension) - measureLabelNames.indexOf(b.dimension) ||
    a.unit.localeCompare(b.unit) ||
    compareNaturally(a.scale, b.scale)
  );
}
