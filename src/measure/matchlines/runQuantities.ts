/*
 * Turns measured markups that belong to one run into a single total with its parts, for the
 * quantities list and the CSV files. `runTotals` groups the rows and brings the values to one
 * unit; its result then goes into `totalsWithRuns` and `itemsCsv`, and `totalsCsv` takes the
 * totals made from it. A run goes by the id of its first part throughout, which is how its row is
 * found again.
 */
import { mergeRunQuantityRows } from "@app/adapter/measuring/matchlines/runTexts";
import { unitRatio } from "@app/model/measuring/quantity-units/unitRules";
import { collectRuns, formatRunValue, runOfTotalText } from "@app/model/measuring/rules/measuredRuns";
import type { RunRef } from "@app/model/measuring/rules/runRef";
import type { QuantityRow } from "@quorvel/annotations/measuring/takeoff/quantityRows";
import { type QuantitySummary, summariseQuantities } from "@quorvel/annotations/measuring/takeoff/quantitySummaries";
import { takeoffItemsCsv, takeoffSummaryCsv } from "@quorvel/annotations/measuring/takeoff/takeoffCsv";
import { compareNaturally } from "@quorvel/core/compareNaturally";
import { roundTo } from "@quorvel/core/geometry/numbers";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** Runs that go on over several sheets count once, with their whole length. */

export interface RunTotal {
  /** That of its first part's markup. */
  readonly id: string;
  readonly subject: string;
  readonly unit: string;
  readonly scaleText: string;
  readonly total: number;
  readonly parts: readonly RunTotalPart[];
}

export interface RunTotalPart {
  readonly id: string;
  readonly sheet: PageNumber;
  readonly value: number;
  readonly scale: string;
}

/** A part whose unit doesn't convert into that of the first one stays a quantity of its own. */
export function runTotals(items: readonly QuantityRow[], runOf: (id: string) => RunRef | undefined): RunTotal[] {
  const measured = items.map(({ id, page, quantity, scaleText: scale }) => {
    const { value, unitText: unit } = quantity;
    // Rows count pages from 0, while runs and their parts count sheets from 1. `totalsWithRuns`
    // turns them back.
    return { id, page: page + 1, run: runOf(id), measurement: { value, unit, scale } };
  });
  const subjects = new Map(items.map(({ id, subject }) => [id, subject]));
  return [...collectRuns(measured).values()].flatMap(({ parts: all, total, unit }) => {
    const parts = all.flatMap((part) => {
      const ratio = unitRatio(part.unit, unit);
      return ratio === null ? [] : [{ ...part, value: part.value * ratio }];
    });
    // A run with fewer than two parts that convert is no total of its own; its markups stay
    // ordinary rows.
    if (parts.length < 2) return [];
    const id = parts[0]!.markupId;
    // Equal scales are named once: parts at 1:100, 1:50 and 1:100 give "1:100 + 1:50".
    return {
      ...{ id, unit, total, subject: subjects.get(id) ?? "" },
      scaleText: [...new Set(parts.map(({ scale }) => scale))].join(" + "),
      parts: parts.map(({ markupId, page, value, scale }) => ({ id: markupId, sheet: page, value, scale })),
    };
  });
}

export interface QuantityTotal extends QuantitySummary {
  /** Set on the total of a run. */
  readonly runParts?: readonly RunTotalPart[];
}

/** The totals by subject, each run with a row of its own. */
export function totalsWithRuns(items: readonly QuantityRow[], runs: readonly RunTotal[]): readonly QuantityTotal[] {
  // All parts of a run are kept out of the totals by subject. Otherwise their lengths would count
  // there and again in the run's own row.
  const inRuns = new Set(runs.flatMap(({ parts }) => parts.map(({ id }) => id)));
  const single = summariseQuantities(items.filter(({ id }) => !inRuns.has(id)));
  const ofRuns = runs.flatMap(({ id, total, scaleText, parts }): QuantityTotal[] => {
    // The first part's markup alone is summarised, to get a row with its subject, kinds and
    // dimension. Total, scales and pages are then replaced by those of the whole run. If that
    // markup isn't among the items, the run gets no row.
    const [row] = summariseQuantities(items.filter((item) => item.id === id));
    if (!row) return [];
    // Sorted as numbers, because the default order compares text and would put page 10 before page
    // 9. Two parts on one sheet give its page once.
    const pages = [...new Set(parts.map(({ sheet }) => sheet - 1))].sort((a, b) => a - b);
    return [{ ...row, total, scaleText, pages, runParts: parts }];
  });
  return [...single, ...ofRuns].sort((a, b) => compareNaturally(a.subject, b.subject));
}

/** Every measured markup, a run as its total with its parts under it. */
export function itemsCsv(items: readonly QuantityRow[], runs: readonly RunTotal[]): string {
  const byId = new Map(runs.map((run) => [run.id, run]));
  return takeoffItemsCsv(mergeRunQuantityRows(items, runs), ({ id }) => {
    const run = byId.get(id);
    // A row that doesn't stand for a run gets no lines under it. For a run with the id "a", the
    // parts are listed as "a/part1", "a/part2" and so on.
    return (run?.parts ?? []).map(({ sheet, value, scale }, at) => [
      ...[`${id}/part${at + 1}`, sheet, run!.subject, "Run part", roundTo(value, 6), run!.unit],
      ...[runOfTotalText(value, run!.total, run!.unit), scale],
    ]);
  });
}

/** The totals, that of a run with its parts under it. */
export function totalsCsv(totals: readonly QuantityTotal[], sheetName: (sheet: PageNumber) => string): string {
  // The mark goes on a copy, so the totals that were passed in keep their kinds.
  const marked = totals.map((row) => (row.runParts ? { ...row, kinds: `${row.kinds} (run total)` } : row));
  return takeoffSummaryCsv(marked, ({ runParts = [], subject, dimension, unitText }) =>
    runParts.map(({ sheet, value, scale }, place) => [
      ...[subject, dimension, `Part ${place + 1} of ${runParts.length} on sheet ${sheetName(sheet)}`],
      ...[scale, "", formatRunValue(value), unitText, "", sheet],
    ]),
  );
}
