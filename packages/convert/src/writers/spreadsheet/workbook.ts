/*
 * Writes grids as the parts of an xlsx package, one worksheet for each. All sheets share one
 * `CellStyles` and one reader of numbers: the reader needs the texts of the whole file before the
 * first cell is written, and the styles are written out only after the last cell has asked for its
 * own. Each cell ends up as a number, as text within the sheet, as a mere style, or is left out.
 */
import { escapeXmlText } from "@quorvel/core/guardedXml";
import type { PageReading } from "../../reading/pageRecord";
import { contentTypes, OFFICE_RELATIONS, officePackage, type PackagePart, relations, XML_HEAD } from "../officePackage";
import { CellStyles, SHEET_NAMESPACE } from "./cellStyles";
import type { Grid, SpreadsheetCell } from "./grid";
import { gridCells } from "./pageGrid";
import { numberReader, type WrittenNumber } from "./writtenNumber";

const TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml";
const EMPTY_PAGE: PageReading = { width: 0, height: 0, lines: [] };

export interface Sheet {
  readonly name: string;
  readonly grid: Grid;
}

/** Writes pages as a workbook with a sheet for each. For `numbers` see `WritingRequest`. */
export function toXlsx(pages: readonly PageReading[], numbers?: ReadonlyMap<string, string>): Uint8Array {
  // A workbook needs at least one sheet.
  const read = pages.length > 0 ? pages : [EMPTY_PAGE];
  return writeWorkbook(
    read.map((page, index) => ({ name: `Page ${index + 1}`, grid: gridCells(page) })),
    numbers,
  );
}

export function writeWorkbook(sheets: readonly Sheet[], numbers?: ReadonlyMap<string, string>): Uint8Array {
  const styles = new CellStyles();
  // Taken from all sheets, since one text can settle how the others are read: with 2,50 on any
  // page, 1,135 stays text on every page; without such a sign it becomes 1135, shown as #,##0.
  const texts = sheets.flatMap(({ grid }) => grid.rows.flat().map(({ text }) => text));
  const numberOf = numberReader(texts, numbers);
  // Has to run before `styles.write()` below, because the cells ask for their styles here.
  const parts = sheets.map(
    ({ grid }, index): PackagePart => [`xl/worksheets/sheet${index + 1}.xml`, sheetXml(grid, styles, numberOf)],
  );
  // The ids follow the order of the sheets, which the workbook's relations list first, with the
  // styles behind them.
  const names = sheets.map(
    ({ name }, index) => `<sheet name="${name}" sheetId="${index + 1}" r:id="rId${index + 1}"/>`,
  );
  return officePackage([
    contentTypes([
      ["xl/workbook.xml", `${TYPE}.sheet.main+xml`],
      ["xl/styles.xml", `${TYPE}.styles+xml`],
      ...parts.map(([path]) => [path, `${TYPE}.worksheet+xml`] as const),
    ]),
    relations("_rels/.rels", [["officeDocument", "xl/workbook.xml"]]),
    [
      "xl/workbook.xml",
      `${XML_HEAD}<workbook xmlns="${SHEET_NAMESPACE}" xmlns:r="${OFFICE_RELATIONS}"><sheets>${names.join("")}</sheets></workbook>`,
    ],
    relations("xl/_rels/workbook.xml.rels", [
      ...sheets.map((_, index) => ["worksheet", `worksheets/sheet${index + 1}.xml`] as const),
      ["styles", "styles.xml"],
    ]),
    ["xl/styles.xml", styles.write()],
    ...parts,
  ]);
}

function sheetXml(
  { rows, widths, heights, merges }: Grid,
  styles: CellStyles,
  numberOf: ReturnType<typeof numberReader>,
): string {
  const columns = widths.map(
    (width, index) => `<col min="${index + 1}" max="${index + 1}" width="${width}" customWidth="1"/>`,
  );
  const written = rows.map((cells, row) => {
    // Without a height the program that opens the file finds one that fits the text.
    const height = heights[row] ? ` ht="${heights[row]}" customHeight="1"` : "";
    const inRow = cells.map((cell, column) => {
      const number = cell.isText ? null : numberOf(cell.text);
      return cellXml(cell, number, cellName(row, column), styles);
    });
    return `<row r="${row + 1}"${height}>${inRow.join("")}</row>`;
  });
  const ranges = merges.map(({ r1, c1, r2, c2 }) => `<mergeCell ref="${cellName(r1, c1)}:${cellName(r2, c2)}"/>`);
  // The format asks for this order, and for no `cols` or `mergeCells` element without entries.
  return [
    `${XML_HEAD}<worksheet xmlns="${SHEET_NAMESPACE}">`,
    columns.length > 0 ? `<cols>${columns.join("")}</cols>` : "",
    `<sheetData>${written.join("")}</sheetData>`,
    ranges.length > 0 ? `<mergeCells count="${ranges.length}">${ranges.join("")}</mergeCells>` : "",
    "</worksheet>",
  ].join("");
}

function cellXml(cell: SpreadsheetCell, number: WrittenNumber | null, name: string, styles: CellStyles): string {
  const { text, edges, fill } = cell;
  // Places with nothing to show can be missing, since each written cell names its own place. One
  // with only edges or a fill still has to be there to carry its style.
  if (text === "" && !edges && !fill) return "";
  const style = styles.of(cell, number?.format);
  const start = `<c r="${name}"${style > 0 ? ` s="${style}"` : ""}`;
  if (text === "") return `${start}/>`;
  if (number) return `${start}><v>${number.value}</v></c>`;
  return `${start} t="inlineStr"><is><t xml:space="preserve">${escapeXmlText(text)}</t></is></c>`;
}

/** A1 is the first cell. */
function cellName(row: number, column: number): string {
  let letters = "";
  // There is no letter for zero, hence the - 1 in both steps: column 25 gives Z, and column 26
  // gives A, then 1 is left for another A, so AA.
  for (let rest = column + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  }
  return `${letters}${row + 1}`;
}
