import { formatRunValue } from "@app/model/measuring/rules";
import type { QuantityRow } from "@quorvel/annotations/measuring/takeoff";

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

/** The cells of a line as they are written, quotes included. */
export function splitCsvLine(line: string): string[] {
  const cells = [""];
  let isQuoted = false;
  for (const character of line) {
    if (character === '"') isQuoted = !isQuoted;
    if (character === "," && !isQuoted) cells.push("");
    else cells[cells.length - 1] += character;
  }
  return cells;
}

export function unquoteCsvField(cell: string): string {
  const isQuoted = cell.length >= 2 && cell.startsWith('"') && cell.endsWith('"');
  return isQuoted ? cell.slice(1, -1).replaceAll('""', '"') : cell;
}
