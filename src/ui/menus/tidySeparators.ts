/** Leaves out separators that part nothing: at both ends, and one after another. */
export function tidySeparators<Row>(rows: readonly (Row | "separator")[]): (Row | "separator")[] {
  const tidy: (Row | "separator")[] = [];
  for (const row of rows) {
    if (row !== "separator" || (tidy.length > 0 && tidy.at(-1) !== "separator")) tidy.push(row);
  }
  if (tidy.at(-1) === "separator") tidy.pop();
  return tidy;
}
