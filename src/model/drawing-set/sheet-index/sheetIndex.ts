import type { DisciplineGroup, Sheet } from "./disciplines";

export interface SheetIndexRow {
  readonly number: string;
  readonly title: string;
  readonly discipline: string;
  readonly file: string;
  /** Counted from 1 in the discipline's own file. */
  readonly pageInFile: number;
  /** Counted from 1 in the drawing that was split. */
  readonly pageInOriginal: number;
  readonly revision: string;
}

/** One row a sheet, in the order of the groups' files. */
export function sheetIndexRows(
  sheets: readonly Sheet[],
  groups: readonly DisciplineGroup[],
  fileNames: readonly string[],
): SheetIndexRow[] {
  const byPage = new Map(sheets.map((sheet) => [sheet.page, sheet]));
  return groups.flatMap((group, index) =>
    group.pages.map((page, position) => {
      const { number = "", title = "", revision = "" } = byPage.get(page) ?? {};
      const place = { file: fileNames[index] ?? "", pageInFile: position + 1, pageInOriginal: page };
      return { number, title, discipline: group.name, ...place, revision };
    }),
  );
}

const HEADINGS = [
  "Sheet number",
  "Sheet title",
  "Discipline",
  "File name",
  "Page in file",
  "Page in original",
  "Revision",
];

/** `csvLine` writes cells the way every CSV file of the application does, without the line end. */
export function sheetIndexCsv(rows: readonly SheetIndexRow[], csvLine: (cells: (string | number)[]) => string): string {
  const lines = rows.map((row) => [
    row.number,
    row.title,
    row.discipline,
    row.file,
    row.pageInFile,
    row.pageInOriginal,
    row.revision,
  ]);
  return [HEADINGS, ...lines].map((cells) => `${csvLine(cells)}\r\n`).join("");
}
