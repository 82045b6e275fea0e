/** Writes a table for spreadsheet programs. */
import { type KeptFile, keepCsv, keepFile } from "@app/drawings/exporting/downloads";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { csvLine } from "@quorvel/annotations/measuring/takeoff/csv";
import {
  contentTypes,
  OFFICE_RELATIONS,
  officePackage,
  relations,
  XML_HEAD,
} from "@quorvel/convert/writers/officePackage";
import { cellName } from "@quorvel/convert/writers/spreadsheet/workbook";
import { escapeXmlText } from "@quorvel/core/guardedXml";
import type { TableRows } from "./tableCells";

const XLSX_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";
const SHEETS = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
/** Codes with leading zeros are no numbers, and a spreadsheet keeps 15 digits of one. */
const NUMBER = /^-?(?:0|[1-9]\d{0,14})(?:\.\d{1,10})?$/;
const MOST_DIGITS = 15;

export function saveTableAsCsv(rows: TableRows, page: number): Promise<KeptFile | null> {
  return keepCsv(tableCsv(rows), `${tableName(page)}.csv`, frontDrawing());
}

export function saveTableAsXlsx(rows: TableRows, header: boolean, page: number): Promise<KeptFile | null> {
  return keepFile(tableToXlsx(rows, header), `${tableName(page)}.xlsx`, XLSX_TYPE, frontDrawing());
}

function tableName(page: number): string {
  const name = appStore.get().doc.name.replace(/\.pdf$/i, "") || "table";
  return `${name} table p${page + 1}`.replace(/[\\/:*?"<>|]+/g, "-");
}

export function tableCsv(rows: TableRows): string {
  return rows.map((row) => `${csvLine(row)}\r\n`).join("");
}

export function tableToXlsx(rows: TableRows, header: boolean): Uint8Array {
  const type = "application/vnd.openxmlformats-officedocument.spreadsheetml";
  return officePackage([
    contentTypes([
      ["xl/workbook.xml", `${type}.sheet.main+xml`],
      ["xl/worksheets/sheet1.xml", `${type}.worksheet+xml`],
      ["xl/styles.xml", `${type}.styles+xml`],
    ]),
    relations("_rels/.rels", [["officeDocument", "xl/workbook.xml"]]),
    [
      "xl/workbook.xml",
      `${XML_HEAD}<workbook xmlns="${SHEETS}" xmlns:r="${OFFICE_RELATIONS}"><sheets><sheet name="Table" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    ],
    relations("xl/_rels/workbook.xml.rels", [
      ["worksheet", "worksheets/sheet1.xml"],
      ["styles", "styles.xml"],
    ]),
    ["xl/styles.xml", STYLES],
    ["xl/worksheets/sheet1.xml", sheetXml(rows, header)],
  ]);
}

/** The second look of a cell is that of the header. */
const STYLES = [
  `${XML_HEAD}<styleSheet xmlns="${SHEETS}">`,
  '<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts>',
  '<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>',
  '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>',
  '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
  '<cellXfs count="2"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/><xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/></cellXfs>',
  "</styleSheet>",
].join("");

function sheetXml(rows: TableRows, header: boolean): string {
  const written = rows.map((cells, row) => {
    const isHeader = header && row === 0;
    return `<row r="${row + 1}">${cells.map((text, column) => cellXml(text, cellName(row, column), isHeader)).join("")}</row>`;
  });
  return `${XML_HEAD}<worksheet xmlns="${SHEETS}"><sheetData>${written.join("")}</sheetData></worksheet>`;
}

function cellXml(text: string, name: string, isHeader: boolean): string {
  if (text === "") return "";
  const isNumber = !isHeader && NUMBER.test(text) && text.replace(/\D/g, "").length <= MOST_DIGITS;
  if (isNumber) return `<c r="${name}"><v>${text}</v></c>`;
  const style = isHeader ? ' s="1"' : "";
  return `<c r="${name}"${style} t="inlineStr"><is><t xml:space="preserve">${escapeXmlText(text)}</t></is></c>`;
}
