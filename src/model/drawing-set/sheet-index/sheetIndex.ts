/*
 * Joins sheets, their groups and the groups' file names into the rows of an index, and writes such
 * rows as CSV. The groups decide which rows there are and in what order; the sheets only supply
 * number, title and revision, looked up by page.
 */
import { type CsvColumn, csvTable } from "@quorvel/annotations/measuring/takeoff/csv";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DisciplineGroup, Sheet } from "./disciplines";

export interface SheetIndexRow {
  readonly number: string;
  readonly title: string;
  readonly discipline: string;
  readonly file: string;
  /** In the discipline's own file. */
  readonly pageInFile: PageNumber;
  /** In the drawing that was split. */
  readonly pageInOriginal: PageNumber;
  readonly revision: string;
}

/** One row a sheet, in the order of the groups' files. */
export function sheetIndexRows(
  sheets: readonly Sheet[],
  groups: readonly DisciplineGroup[],
  fileNames: readonly string[],
): SheetIndexRow[] {
  // Of two sheets with the same page, the later one counts.
  const byPage = new Map(sheets.map((sheet) => [sheet.page, sheet]));
  return groups.flatMap((group, index) =>
    group.pages.map((page, position) => {
      const { number = "", title = "", revision = "" } = byPage.get(page) ?? {};
      // `fileNames` must be in the order of `groups`, since only the position links them. Pages in
      // the file count from 1: a group with pages 4 and 5 gives 1 and 2.
      const place = { file: fileNames[index] ?? "", pageInFile: position + 1, pageInOriginal: page };
      return { number, title, discipline: group.name, ...place, revision };
    }),
  );
}

const columns: readonly CsvColumn<SheetIndexRow>[] = [
  ["Sheet number", ({ number }) => number],
  ["Sheet title", ({ title }) => title],
  ["Discipline", ({ discipline }) => discipline],
  ["File name", ({ file }) => file],
  ["Page in file", ({ pageInFile }) => pageInFile],
  ["Page in original", ({ pageInOriginal }) => pageInOriginal],
  ["Revision", ({ revision }) => revision],
];

export function sheetIndexCsv(rows: readonly SheetIndexRow[]): string {
  return csvTable(columns, rows);
}
