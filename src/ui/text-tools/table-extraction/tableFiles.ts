/** Writes a table for spreadsheet programs. */
import { type KeptFile, keepCsv, keepFile } from "@app/drawings/exporting/downloads";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { csvLine } from "@quorvel/annotations/measuring/takeoff/csv";
import { emptyCell, type SpreadsheetCell } from "@quorvel/convert/writers/spreadsheet/grid";
import { writeWorkbook } from "@quorvel/convert/writers/spreadsheet/workbook";
import type { TableRows } from "./tableCells";

/**
 * The package's MIME type for .xlsx files, handed to keepFile along with the bytes.
 */
const XLSX_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";

export function saveTableAsCsv(rows: TableRows, page: number): Promise<KeptFile | null> {
  return keepCsv(tableCsv(rows), `${tableName(page)}.csv`, frontDrawing());
}

export function saveTableAsXlsx(rows: TableRows, header: boolean, page: number): Promise<KeptFile | null> {
  return keepFile(tableToXlsx(rows, header), `${tableName(page)}.xlsx`, XLSX_TYPE, frontDrawing());
}

/**
 * The page counts from 0 and is shown from 1, so "Plan.PDF" on page 0 gives "Plan table p1". A
 * document name that is empty once its ending is cut off becomes "table". A run of characters that
 * file systems refuse turns into one hyphen.
 */
function tableName(page: number): string {
  const name = appStore.get().doc.name.replace(/\.pdf$/i, "") || "table";
  return `${name} table p${page + 1}`.replace(/[\\/:*?"<>|]+/g, "-");
}

export function tableCsv(rows: TableRows): string {
  // The last row ends in a line break too, and no rows give an empty text.
  return rows.map((row) => `${csvLine(row)}\r\n`).join("");
}

export function tableToXlsx(rows: TableRows, header: boolean): Uint8Array {
  const cells = rows.map((row, index) => {
    // Spread last in the cell, so that it wins over what emptyCell sets; only row 0 can get it.
    const look = header && index === 0 ? { bold: true, isText: true } : {};
    return row.map((text): SpreadsheetCell => ({ ...emptyCell(), text, ...look }));
  });
  return writeWorkbook([{ name: "Table", grid: { rows: cells, widths: [], heights: [], merges: [] } }]);
}
