import type { MarkupRow } from "./markupRow";

const known = new WeakMap<readonly MarkupRow[], ReadonlyMap<string, MarkupRow>>();

/** The rows of a published list by their ids. Many views look for some of thousands, again and again. */
export function rowsById(rows: readonly MarkupRow[]): ReadonlyMap<string, MarkupRow> {
  const found = known.get(rows) ?? new Map(rows.map((row) => [row.id, row]));
  known.set(rows, found);
  return found;
}
