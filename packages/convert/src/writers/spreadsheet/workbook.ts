import { escapeXmlText } from "@quorvel/core/guardedXml";
import type { PageReading } from "../../reading/pageRecord";
import { contentTypes, OFFICE_RELATIONS, officePackage, type PackagePart, relations, XML_HEAD } from "../officePackage";
import { CellStyles, SHEET_NAMESPACE } from "./cellStyles";
import type { Grid, SpreadsheetCell } from "./grid";
import { gridCells } from "./pageGrid";

const TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml";
const EMPTY_PAGE: PageReading = { width: 0, height: 0, lines: [] };

const NUMBER = /^-?(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?$/;
const LEADING_ZERO = /^-?0\d/;
/** Where 2,50 is written, 1,135 is no thousand either. */
const DECIMAL_COMMA = /^-?\d+,(?:\d{1,2}|\d{4,})$/;
/** What a spreadsheet keeps of a number. */
const MAX_DIGITS = 15;

/** Writes pages as a workbook with a sheet for each. */
export function toXlsx(pages: readonly PageReading[]): Uint8Array {
  const styles = new CellStyles();
  const grids = (pages.length > 0 ? pages : [EMPTY_PAGE]).map(gridCells);
  const hasDecimalCommas = grids.some(({ rows }) => rows.flat().some(({ text }) => DECIMAL_COMMA.test(text)));
  const sheets = grids.map(
    (grid, index): PackagePart => [`xl/worksheets/sheet${index + 1}.xml`, sheetXml(grid, styles, hasDecimalCommas)],
  );
  const names = sheets.map(
    (_, index) => `<sheet name="Page ${index + 1}" sheetId="${index + 1}" r:id="rId${index + 1}"/>`,
  );
  return officePackage([
    contentTypes([
      ["xl/workbook.xml", `${TYPE}.sheet.main+xml`],
      ["xl/styles.xml", `${TYPE}.styles+xml`],
      ...sheets.map(([path]) => [path, `${TYPE}.worksheet+xml`] as const),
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
    ...sheets,
  ]);
}

function sheetXml({ rows, widths, heights, merges }: Grid, styles: CellStyles, hasDecimalCommas: boolean): string {
  const columns = widths.map(
    (width, index) => `<col min="${index + 1}" max="${index + 1}" width="${width}" customWidth="1"/>`,
  );
  const written = rows.map((cells, row) => {
    const height = heights[row] ? ` ht="${heights[row]}" customHeight="1"` : "";
    const inRow = cells.map((cell, column) => {
      const number = hasDecimalCommas && cell.text.includes(",") ? null : cellNumber(cell.text);
      return cellXml(cell, number, cellName(row, column), styles);
    });
    return `<row r="${row + 1}"${height}>${inRow.join("")}</row>`;
  });
  const ranges = merges.map(({ r1, c1, r2, c2 }) => `<mergeCell ref="${cellName(r1, c1)}:${cellName(r2, c2)}"/>`);
  return [
    `${XML_HEAD}<worksheet xmlns="${SHEET_NAMESPACE}"><cols>${columns.join("")}</cols>`,
    `<sheetData>${written.join("")}</sheetData>`,
    ranges.length > 0 ? `<mergeCells count="${ranges.length}">${ranges.join("")}</mergeCells>` : "",
    "</worksheet>",
  ].join("");
}

function cellXml(cell: SpreadsheetCell, number: string | null, name: string, styles: CellStyles): string {
  const { text, edges, fill } = cell;
  if (text === "" && !edges && !fill) return "";
  const style = styles.of(cell);
  const start = `<c r="${name}"${style > 0 ? ` s="${style}"` : ""}`;
  if (text === "") return `${start}/>`;
  if (number !== null) return `${start}><v>${number}</v></c>`;
  return `${start} t="inlineStr"><is><t xml:space="preserve">${escapeXmlText(text)}</t></is></c>`;
}

/** A text as the number that it means; null for any other, and for codes that a number would shorten. */
export function cellNumber(text: string): string | null {
  if (!NUMBER.test(text) || LEADING_ZERO.test(text) || text.replace(/\D/g, "").length > MAX_DIGITS) return null;
  return text.replaceAll(",", "");
}

/** A1 is the first cell. */
export function cellName(row: number, column: number): string {
  let letters = "";
  for (let rest = column + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  }
  return `${letters}${row + 1}`;
}
