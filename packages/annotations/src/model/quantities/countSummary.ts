import type { Colour } from "@quorvel/core/geometry/geometry";
import { groupBy } from "@quorvel/core/groupBy";
import { type AreaUnit, convertArea, convertLength, type LengthUnit } from "@quorvel/measure/units/units";
import {
  type CountMarker,
  type CountStyle,
  countedName,
  countStyleOf,
  isCountMarker,
  toMillionths,
} from "../data-records/countStyle";
import type { Annotation } from "../markupRecord";

export interface CountSummary {
  readonly group: string;
  readonly subject: string;
  readonly count: number;
  /** Markers by page index. */
  readonly pages: ReadonlyMap<number, number>;
  readonly colour: Colour;
  readonly style: CountStyle;
  readonly totalLength: number;
  /** Null when no marker stands for a length. */
  readonly lengthUnit: LengthUnit | null;
  readonly totalArea: number;
  readonly areaUnit: AreaUnit | null;
}

export interface CountTotal<Unit> {
  readonly total: number;
  readonly unit: Unit;
  /** What every marker stands for, when it is the same for all. */
  readonly each: number | null;
  /** How many markers stand for something. */
  readonly bearing: number;
}

export interface CountEntry<Unit> {
  readonly value: number;
  readonly unit: Unit;
}

/** Markers are numbered and summed up by subject, whatever its case. */
function groupKey(marker: CountMarker): string {
  return countedName(marker).toLowerCase();
}

/**
 * The order in which markers are numbered: that in which they were made. Copies are made at one time, and follow their ids as
 * plain text: in Danish, for one, "aa" comes after "z", and a colleague would read other numbers there.
 */
export function compareCountOrder(a: Annotation, b: Annotation): number {
  return (a.createdAt ?? 0) - (b.createdAt ?? 0) || Number(a.id > b.id) - Number(a.id < b.id);
}

/** Every page that is painted asks for the numbers of the whole drawing. */
const knownNumbers = new WeakMap<readonly Annotation[], ReadonlyMap<string, number>>();

/** The number of each marker in its group, by id. */
export function countNumbers(markups: readonly Annotation[]): ReadonlyMap<string, number> {
  const known = knownNumbers.get(markups);
  if (known) return known;
  const markers = markups.filter(isCountMarker).sort(compareCountOrder);
  const counts = new Map<string, number>();
  const numbers = new Map(
    markers.map((marker) => {
      const number = (counts.get(groupKey(marker)) ?? 0) + 1;
      counts.set(groupKey(marker), number);
      return [marker.id, number];
    }),
  );
  knownNumbers.set(markups, numbers);
  return numbers;
}

export function countSummary(markups: readonly Annotation[]): CountSummary[] {
  return Array.from(groupBy(markups.filter(isCountMarker), groupKey).values(), summaryOf);
}

function summaryOf(markers: readonly CountMarker[]): CountSummary {
  const [first] = markers;
  const pages = new Map<number, number>();
  for (const { page } of markers) pages.set(page, (pages.get(page) ?? 0) + 1);
  const length = countLengthTotal(markers);
  const area = countAreaTotal(markers);
  return {
    group: first.count.group,
    subject: countedName(first),
    count: markers.length,
    pages,
    colour: first.colour,
    style: countStyleOf(first),
    totalLength: length.total,
    lengthUnit: length.bearing > 0 ? length.unit : null,
    totalArea: area.total,
    areaUnit: area.bearing > 0 ? area.unit : null,
  };
}

export function countLengthTotal(markups: readonly Annotation[]): CountTotal<LengthUnit> {
  return lengthTotal(markups.filter(isCountMarker).map(countStyleOf));
}

export function countAreaTotal(markups: readonly Annotation[]): CountTotal<AreaUnit> {
  return areaTotal(markups.filter(isCountMarker).map(countStyleOf));
}

/** What one counted thing stands for. */
export interface QuantityEach {
  readonly lengthEach?: number;
  readonly lengthUnit?: LengthUnit;
  readonly areaEach?: number;
  readonly areaUnit?: AreaUnit;
}

export function lengthTotal(counted: readonly QuantityEach[]): CountTotal<LengthUnit> {
  const entries = counted.flatMap(({ lengthEach: value, lengthUnit: unit = "m" }) =>
    value === undefined ? [] : [{ value, unit }],
  );
  return countTotal<LengthUnit>(entries, (value, unit) => convertLength(value, unit, "m"), toMillionths, "m");
}

export function areaTotal(counted: readonly QuantityEach[]): CountTotal<AreaUnit> {
  const entries = counted.flatMap(({ areaEach: value, areaUnit: unit = "m" }) =>
    value === undefined ? [] : [{ value, unit }],
  );
  return countTotal<AreaUnit>(entries, (value, unit) => convertArea(value, unit, "m"), toMillionths, "m");
}

/** Sums up in the unit that all entries share, or else converted into the common unit; `finish` rounds the total. */
function countTotal<Unit>(
  entries: readonly CountEntry<Unit>[],
  convert: (value: number, unit: Unit) => number,
  finish: (total: number) => number,
  commonUnit: Unit,
): CountTotal<Unit> {
  if (entries.length === 0) return { total: 0, unit: commonUnit, each: null, bearing: 0 };
  const [first] = entries;
  const sameUnit = entries.every(({ unit }) => unit === first.unit);
  const sameValue = sameUnit && entries.every(({ value }) => value === first.value);
  const total = entries.reduce((sum, { value, unit }) => sum + (sameUnit ? value : convert(value, unit)), 0);
  return {
    total: finish(total),
    unit: sameUnit ? first.unit : commonUnit,
    each: sameValue ? first.value : null,
    bearing: entries.length,
  };
}
