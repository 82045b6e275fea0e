import { formatRunValue } from "@app/model/measuring/rules/measuredRuns";
import type { QuantityRow } from "@quorvel/annotations/measuring/takeoff/quantityRows";

/** A run over several sheets, as lists of quantities have it. */
export interface RunTexts {
  /** That of its first part's markup. */
  readonly id: string;
  readonly scaleText: string;
  readonly unit: string;
  readonly total: number;
  readonly parts: readonly { readonly id: string }[];
}

/** Each run as the one row of its first part, with the total. */
export function mergeRunQuantityRows(rows: readonly QuantityRow[], runs: readonly RunTexts[]): QuantityRow[] {
  const runOfPart = new Map(runs.flatMap((run) => run.parts.map((part) => [part.id, run] as const)));
  return rows.flatMap((row) => {
    const run = runOfPart.get(row.id);
    if (!run) return [row];
    if (row.id !== run.id) return [];
    const { total, unit, scaleText } = run;
    const label = `${formatRunValue(total)} ${unit}`;
    return [{ ...row, scaleText, quantity: { ...row.quantity, value: total, label } }];
  });
}
