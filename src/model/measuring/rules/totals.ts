import { compareNaturally } from "@quorvel/core/compareNaturally";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { type AreaUnit, convertArea, convertLength } from "@quorvel/measure/units/units";
import type { MarkupMeasurement, MeasurementKind } from "../../markupRow";
import { twoPlaces } from "../quantity-units/quantityTexts";
import { groupKey, shownUnitName, unitGroupKey, unitRatio } from "../quantity-units/unitRules";
import { convertVolume, type VolumeUnit, volumeUnitOf } from "../quantity-units/volumes";
import { type MeasuredRow, mergeRunRows } from "./measuredRuns";
import { countedInTotal } from "./noScale";

export const measureLabelNames = ["Length", "Area", "Volume", "Count", "Angle"] as const;
export type MeasureLabel = (typeof measureLabelNames)[number];

const LABEL_OF_KIND: Readonly<Record<MeasurementKind, MeasureLabel>> = {
  length: "Length",
  polylength: "Length",
  perimeter: "Length",
  radius: "Length",
  diameter: "Length",
  area: "Area",
  wallArea: "Area",
  count: "Count",
  volume: "Volume",
  angle: "Angle",
};

export function measureLabelOf(kind: MeasurementKind): MeasureLabel {
  return LABEL_OF_KIND[kind];
}

/** The quantities of one subject that can be added up. */
export interface MeasurementTotalRow {
  readonly subject: string;
  readonly measureLabel: string;
  readonly scale: string;
  readonly unit: string;
  /** How many markups. */
  readonly count: number;
  /** NaN for angles, which aren't added up. */
  readonly total: number;
  readonly length?: number;
  readonly lengthUnit?: string;
  readonly area?: number;
  readonly areaUnit?: AreaUnit;
  readonly volume?: number;
  /** Left out as in `Thickness`. */
  readonly volumeUnit?: VolumeUnit;
  readonly run?: number;
  readonly rise?: number;
  /** A text for each markup that climbs. */
  readonly segments?: readonly string[];
  /** A text for each run that goes over several sheets. */
  readonly runParts?: readonly string[];
  /** Present when the total was made from several scales or units. */
  readonly parts?: readonly TotalPart[];
  /** Why the subject has more rows than this one. */
  readonly reason?: "different kind" | "different unit";
}

export interface TotalPart {
  readonly scale: string;
  readonly unit: string;
  readonly count: number;
  /** In the part's own unit. */
  readonly total: number;
  /** In the unit of the row. */
  readonly converted: number;
  /** Of the row's total; NaN where there is none. */
  readonly share: number;
}

export interface TotalledRow extends MeasuredRow {
  readonly subject: string;
  readonly measuredMembers?: readonly TotalledRow[];
}

/** The measurements of one subject that can be added up. */
interface Group {
  readonly subject: string;
  readonly subjectKey: string;
  readonly measureLabel: MeasureLabel | "";
  readonly measurements: MarkupMeasurement[];
  readonly runParts: string[];
}

export function measurementTotalsBySubject(rows: readonly TotalledRow[]): MeasurementTotalRow[] {
  const groups = groupRows(rows);
  const ofSubjects = groupBy(groups, ({ subjectKey }) => subjectKey);
  return groups
    .map((group) => totalRow(group, reasonOf(group, ofSubjects.get(group.subjectKey) ?? [])))
    .sort(compareRows);
}

function groupRows(rows: readonly TotalledRow[]): Group[] {
  const groups = new Map<string, Group>();
  // Thousands of rows are written alike: only the first of them is looked at closely.
  const asWritten = new Map<string, Group>();
  for (const { subject, measurement, runParts } of mergeRunRows(inSheetOrder(withMeasuredMembers(rows)))) {
    if (!measurement || !Number.isFinite(measurement.value)) continue;
    const written = `${measurement.kind}\n${measurement.unit}\n${subject}`;
    const group = asWritten.get(written) ?? groupOf(groups, subject, measurement);
    asWritten.set(written, group);
    group.measurements.push(measurement);
    if (runParts) group.runParts.push(runParts);
  }
  return [...groups.values()];
}

/** A group has one row, though several of its markups may be measured. */
export function withMeasuredMembers<Row extends { readonly measuredMembers?: readonly Row[] }>(
  rows: readonly Row[],
): readonly Row[] {
  return rows.some(({ measuredMembers }) => measuredMembers)
    ? rows.flatMap((row) => [row, ...(row.measuredMembers ?? [])])
    : rows;
}

/**
 * The rows of a drawing sheet by sheet, as its file has them. The first row of a total gives its name and unit, and in the
 * order in which they were drawn, another row would be the first once the drawing is opened again.
 */
export function inSheetOrder<Row extends { readonly page: PageNumber | PageIndex }>(
  rows: readonly Row[],
): readonly Row[] {
  return rows.toSorted((a, b) => a.page - b.page);
}

function groupOf(groups: Map<string, Group>, subject: string, { kind, unit }: MarkupMeasurement): Group {
  const subjectKey = groupKey(subject);
  const measureLabel = measureLabelOf(kind);
  const key = JSON.stringify([subjectKey, measureLabel, unitGroupKey(unit)]);
  const group = groups.get(key) ?? {
    ...{ subject: shownUnitName(subject), subjectKey, measureLabel, measurements: [], runParts: [] },
  };
  groups.set(key, group);
  return group;
}

/** Everything is told in the units of the group's first measurement. */
function totalRow({ subject, measureLabel, measurements, runParts }: Group, reason: MeasurementTotalRow["reason"]) {
  const [{ scale, unit }] = measurements;
  const counted = countedInTotal(measurements, ({ noScale = false }) => noScale);
  const total = measureLabel === "Angle" ? Number.NaN : sum(counted, (each) => each.value * factorTo(unit, each));
  const parts = partsOf(measurements, unit, total, new Set(counted));
  const scales = new Set(parts.map((part) => part.scale).filter(Boolean));
  return {
    subject: subject || "(no subject)",
    measureLabel,
    scale: parts.length > 1 ? [...scales].join(", ") : scale,
    unit,
    // All markers of a count are one markup to people, but as many items.
    count: measureLabel === "Count" ? Math.round(total) : measurements.length,
    total,
    ...lengthAndArea(measurements),
    ...volumeOf(counted, unit),
    ...riseOf(counted, unit),
    ...(runParts.length > 0 && { runParts }),
    ...(parts.length > 1 && { parts }),
    ...(reason && { reason }),
  };
}

function sum<Item>(items: readonly Item[], numberOf: (item: Item) => number): number {
  return items.reduce((total, item) => total + numberOf(item), 0);
}

function factorTo(unit: string, measurement: MarkupMeasurement): number {
  return unitRatio(measurement.unit, unit) ?? 1;
}

/** What count markers stand for. */
function lengthAndArea(measurements: readonly MarkupMeasurement[]): Partial<MeasurementTotalRow> {
  const lengths = measurements.flatMap(({ length }) => length ?? []);
  const areas = measurements.flatMap(({ area }) => area ?? []);
  const [lengthUnit, areaUnit] = [lengths[0]?.unit, areas[0]?.unit];
  return {
    ...(lengthUnit && {
      length: sum(lengths, ({ total, unit }) => convertLength(total, unit, lengthUnit)),
      lengthUnit,
    }),
    ...(areaUnit && { area: sum(areas, ({ total, unit }) => convertArea(total, unit, areaUnit)), areaUnit }),
  };
}

function volumeOf(measurements: readonly MarkupMeasurement[], unit: string): Partial<MeasurementTotalRow> {
  const volumes = measurements.flatMap(({ thickness }) => (thickness?.volume === undefined ? [] : thickness));
  if (volumes.length === 0) return {};
  const [{ volumeUnit }] = volumes;
  const target = volumeUnitOf({ unit: unit === "ft" ? "ft" : "m", volumeUnit });
  const volume = sum(volumes, (part) => convertVolume(part.volume ?? 0, volumeUnitOf(part), target));
  return { volume, ...(volumeUnit && { volumeUnit }) };
}

function riseOf(measurements: readonly MarkupMeasurement[], unit: string): Partial<MeasurementTotalRow> {
  const rises = measurements.flatMap(({ rise, ...measurement }) => {
    return rise ? [{ ...rise, factor: factorTo(unit, measurement) }] : [];
  });
  if (rises.length === 0) return {};
  return {
    run: sum(rises, ({ run, factor }) => run * factor),
    rise: sum(rises, ({ total, factor }) => total * factor),
    segments: rises.map(({ segments, factor }) => segments.map((rise) => twoPlaces(rise * factor)).join("; ")),
  };
}

/** One for each scale and unit that the measurements were made in. */
function partsOf(
  measurements: readonly MarkupMeasurement[],
  unit: string,
  total: number,
  counted: ReadonlySet<MarkupMeasurement>,
): TotalPart[] {
  const sources = groupBy(measurements, ({ scale, unit: own }) => `${scale}\n${own}`);
  const parts = [...sources.values()].map((source) => {
    const ownTotal = sum(source, ({ value }) => value);
    const converted = counted.has(source[0]) ? ownTotal * factorTo(unit, source[0]) : 0;
    const share = total === 0 ? Number.NaN : converted / total;
    return { scale: source[0].scale, unit: source[0].unit, count: source.length, total: ownTotal, converted, share };
  });
  return parts.sort((a, b) => compareNaturally(a.scale, b.scale) || compareNaturally(a.unit, b.unit));
}

function reasonOf({ measureLabel }: Group, ofSubject: readonly Group[]): MeasurementTotalRow["reason"] {
  if (ofSubject.length < 2) return undefined;
  return ofSubject.some((other) => other.measureLabel !== measureLabel) ? "different kind" : "different unit";
}

function compareRows(a: MeasurementTotalRow, b: MeasurementTotalRow): number {
  return (
    compareNaturally(a.subject, b.subject) ||
    labelRank(a) - labelRank(b) ||
    compareNaturally(a.scale, b.scale) ||
    compareNaturally(a.unit, b.unit)
  );
}

/** Kinds without a label come last. */
function labelRank({ measureLabel }: MeasurementTotalRow): number {
  const rank = measureLabelNames.indexOf(measureLabel as MeasureLabel);
  return rank < 0 ? measureLabelNames.length : rank;
}

export function fromGroupsText({ parts }: Pick<MeasurementTotalRow, "parts">): string {
  return parts ? `from ${parts.length} groups` : "";
}
