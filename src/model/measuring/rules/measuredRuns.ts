import type { PageNumber } from "@quorvel/core/pageCounting";
import type { MarkupMeasurement } from "../../markupRow";
import { twoPlaces } from "../quantity-units/quantityTexts";
import { unitRatio } from "../quantity-units/unitRules";
import { convertVolume, type Thickness, volumeUnitOf } from "../quantity-units/volumes";
import { countedInTotal, NO_SCALE_TEXT } from "./noScale";
import type { RunRef } from "./runRef";

/** What runs are collected from: rows of the markup list, or anything else that is measured. */
export interface RunRow {
  readonly id: string;
  readonly page: PageNumber;
  readonly run?: RunRef | null;
  readonly measurement?: Pick<MarkupMeasurement, "value" | "unit" | "scale"> | null;
}

export interface RunPart {
  readonly markupId: string;
  readonly page: PageNumber;
  readonly order: number;
  readonly value: number;
  readonly unit: string;
  readonly scale: string;
}

export interface Run {
  readonly id: string;
  /** At least two. */
  readonly parts: readonly RunPart[];
  /** Of the parts whose unit converts into the run's, without those that still lack a scale. */
  readonly total: number;
  /** The first part's. */
  readonly unit: string;
}

/** By run id. A run with a single part is none. */
export function collectRuns(rows: readonly RunRow[]): Map<string, Run> {
  const partsById = new Map<string, RunPart[]>();
  for (const { id: markupId, page, run, measurement } of rows) {
    if (!run || !measurement) continue;
    const { value, unit, scale } = measurement;
    const part = { markupId, page, order: run.order, value: Number.isFinite(value) ? value : 0, unit, scale };
    const parts = partsById.get(run.id);
    if (parts) parts.push(part);
    else partsById.set(run.id, [part]);
  }
  const runs = new Map<string, Run>();
  for (const [id, parts] of partsById) if (parts.length > 1) runs.set(id, runOf(id, parts));
  return runs;
}

function runOf(id: string, unsorted: readonly RunPart[]): Run {
  const parts = [...unsorted].sort((a, b) => a.order - b.order || a.page - b.page);
  const [{ unit }] = parts;
  const total = countedInTotal(parts, ({ scale }) => scale === NO_SCALE_TEXT).reduce(
    (sum, part) => sum + part.value * (unitRatio(part.unit, unit) ?? 0),
    0,
  );
  return { id, parts, total, unit };
}

export function formatRunValue(value: number): string {
  return twoPlaces(value) || "0";
}

export function runOfTotalText(value: number, total: number, unit: string, totalUnit = unit): string {
  return `${formatRunValue(value)} ${unit} of ${formatRunValue(total)} ${totalUnit}`;
}

/** The parts of each run say what share they have in it. `all` has those, too, that are in groups and have no row. */
export function withRunTotals<Row extends RunRow & { readonly measurement?: { readonly display: string } | null }>(
  rows: readonly Row[],
  all: readonly RunRow[] = rows,
): readonly Row[] {
  const runs = collectRuns(all);
  if (runs.size === 0) return rows;
  return rows.map((row) => {
    const { measurement } = row;
    const run = runs.get(row.run?.id ?? "");
    if (!run || !measurement) return row;
    const display = runOfTotalText(measurement.value, run.total, measurement.unit, run.unit);
    return { ...row, measurement: { ...measurement, display } };
  });
}

export interface MeasuredRow extends RunRow {
  readonly measurement?: MarkupMeasurement | null;
}

/** Each run as one row, that of its first part; `runParts` lists the sheets and values that it was joined from. */
export function mergeRunRows<Row extends MeasuredRow>(
  rows: readonly Row[],
): readonly (Row & { readonly runParts?: string })[] {
  const runs = collectRuns(rows);
  if (runs.size === 0) return rows;
  const measurements = new Map(rows.map(({ id, measurement }) => [id, measurement]));
  return rows.flatMap((row) => {
    const run = runs.get(row.run?.id ?? "");
    if (!run || !row.measurement) return [row];
    if (row.id !== run.parts[0].markupId) return [];
    const all = run.parts.map(({ markupId }) => measurements.get(markupId)).filter((part) => !!part);
    const counted = countedInTotal(all, ({ noScale = false }) => noScale);
    const measurement = {
      ...joinDetails(row.measurement, counted),
      noScale: counted[0]?.noScale,
      value: run.total,
      scale: [...new Set(run.parts.map(({ scale }) => scale))].join(" + "),
    };
    const runParts = run.parts.map(({ page, value }) => `p${page} ${formatRunValue(value)}`).join("; ");
    return [{ ...row, measurement, runParts }];
  });
}

type Rise = NonNullable<MarkupMeasurement["rise"]>;

/** The first part's measurement with the rises and the volumes of all parts that count in the total. */
function joinDetails(first: MarkupMeasurement, measured: readonly MarkupMeasurement[]): MarkupMeasurement {
  const parts = measured.filter(({ unit }) => unitRatio(unit, first.unit) !== null);
  const rises = parts.flatMap(({ rise, unit }) => (rise ? riseTimes(rise, unitRatio(unit, first.unit)!) : []));
  const volumes = parts.flatMap(({ thickness }) => (thickness?.volume === undefined ? [] : thickness));
  return {
    ...first,
    ...(rises.length > 0 && { rise: joinRises(rises) }),
    ...(volumes.length > 0 && { thickness: joinVolumes(volumes) }),
  };
}

function riseTimes({ run, total, segments }: Rise, factor: number): Rise {
  return { run: run * factor, total: total * factor, segments: segments.map((segment) => segment * factor) };
}

function joinRises(rises: readonly Rise[]): Rise {
  return {
    run: rises.reduce((sum, { run }) => sum + run, 0),
    total: rises.reduce((sum, { total }) => sum + total, 0),
    segments: rises.flatMap(({ segments }) => segments),
  };
}

function joinVolumes(volumes: readonly Thickness[]): Thickness {
  const [first] = volumes;
  const unit = volumeUnitOf(first);
  return {
    ...first,
    volume: volumes.reduce((sum, part) => sum + convertVolume(part.volume ?? 0, volumeUnitOf(part), unit), 0),
  };
}
