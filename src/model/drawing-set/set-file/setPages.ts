import { clamp } from "@quorvel/core/geometry/numbers";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { SetEntry, SetFile, SetPage } from "./setFile";
import { fileNameOf } from "./setPaths";

/** The first and last page of the drawing that belong to the set. A drawing whose pages were not counted has one. */
function setPageRange({ pages, from, to }: SetEntry): { readonly first: number; readonly last: number } {
  const count = Math.max(1, pages);
  const first = clamp(from ?? 1, 1, count);
  return { first, last: clamp(to ?? count, first, count) };
}

/** The whole set as one sequence of sheets; `missing` holds the indexes of entries without a file. */
export function pagesOfSet(set: SetFile, missing: ReadonlySet<number> = new Set()): SetPage[] {
  const rows: SetPage[] = [];
  set.entries.forEach((entry, index) => {
    const { first, last } = setPageRange(entry);
    const sheets = new Map(entry.sheets?.map((sheet) => [sheet.page, sheet]));
    const drawing = fileNameOf(entry.path).replace(/\.pdf$/i, "");
    const needsPage = last > 1;
    for (let page = first; page <= last; page++) {
      const sheet = sheets.get(page);
      rows.push({
        setPage: rows.length + 1,
        entry: index,
        page,
        number: sheet?.number ?? "",
        name: sheet?.name ?? (needsPage ? `${drawing} p${page}` : drawing),
        missing: missing.has(index),
      });
    }
  });
  return rows;
}

/** The row nearest to a position in the set. */
export function setPageAt(rows: readonly SetPage[], position: number): SetPage | null {
  if (rows.length === 0) return null;
  return rows[clamp(Math.round(position) || 1, 1, rows.length) - 1];
}

export function setPageOf(rows: readonly SetPage[], entry: number, page: PageNumber): PageNumber | null {
  return rows.find((row) => row.entry === entry && row.page === page)?.setPage ?? null;
}

/** The sheet that a typed text means: an equal number wins over an equal name, then a beginning, then any part. */
export function findSheet(rows: readonly SetPage[], text: string): SetPage | null {
  const wanted = text.trim().toLowerCase();
  if (wanted === "") return null;
  const tests: ((number: string, name: string) => boolean)[] = [
    (number) => number === wanted,
    (_number, name) => name === wanted,
    (number, name) => number.startsWith(wanted) || name.startsWith(wanted),
    (number, name) => number.includes(wanted) || name.includes(wanted),
  ];
  for (const test of tests) {
    const found = rows.find((row) => test(row.number.toLowerCase(), row.name.toLowerCase()));
    if (found) return found;
  }
  return null;
}
