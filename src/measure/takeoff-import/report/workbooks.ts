import {
  attributeNamed,
  childrenNamed,
  elementsNamed,
  firstNamed,
  packageRelations,
  parseSourceXml,
  relationId,
} from "@quorvel/convert/create/source-files/packageXml";
import { ZipError, ZipPackage } from "@quorvel/convert/create/source-files/zipPackage";
import { textOf, type XmlElement, XmlError } from "@quorvel/core/guardedXml";
import { MAX_COLUMNS } from "./takeoffColumns";

const MAX_ROWS = 200_000;
const WORKBOOK = "xl/workbook.xml";
const NO_RESULTS =
  "The formulas of that workbook have no stored results. Open it in a spreadsheet program, save it there, and import it again.";

/** Why a report isn't read, as a sentence for the user. */
export class ReportError extends Error {
  override readonly name = "ReportError";
}

/** The cells of a workbook's first sheet. */
export function readXlsxWorkbook(bytes: Uint8Array): string[][] {
  try {
    const source = ZipPackage.open(bytes);
    if (!source) throw new ReportError("That is not an Excel workbook.");
    const workbook = source.read(WORKBOOK);
    if (!workbook) throw new ReportError(`That is not an Excel workbook (no ${WORKBOOK}).`);
    const sheet = source.read(firstSheetPath(source, parseSourceXml(workbook)));
    if (!sheet) throw new ReportError("The workbook has no sheet.");
    return sheetRows(parseSourceXml(sheet), sharedStrings(source));
  } catch (error) {
    if (!(error instanceof ZipError || error instanceof XmlError)) throw error;
    throw new ReportError(`That workbook cannot be read: ${error.message}`);
  }
}

function firstSheetPath(source: ZipPackage, workbook: XmlElement): string {
  const sheet = firstNamed(workbook, "sheet");
  const target = sheet && packageRelations(source, "xl/_rels/workbook.xml.rels", "xl").get(relationId(sheet));
  const { names } = source;
  if (target && names.includes(target)) return target;
  const numberOf = (name: string) => Number(/^xl\/worksheets\/sheet(\d+)\.xml$/.exec(name)?.[1] ?? Number.NaN);
  const sheets = names.filter((name) => !Number.isNaN(numberOf(name)));
  return sheets.sort((a, b) => numberOf(a) - numberOf(b))[0] ?? "";
}

function sharedStrings(source: ZipPackage): readonly string[] {
  const bytes = source.read("xl/sharedStrings.xml");
  return bytes ? Array.from(elementsNamed(parseSourceXml(bytes), "si"), writtenText) : [];
}

/** Without the readings that stand above Japanese words. */
function writtenText(element: XmlElement): string {
  const runs = childrenNamed(element, "r");
  return [element, ...runs].flatMap((part) => childrenNamed(part, "t").map(textOf)).join("");
}

function sheetRows(sheet: XmlElement, strings: readonly string[]): string[][] {
  const rows: string[][] = [];
  let count = 0;
  for (const row of elementsNamed(sheet, "row")) {
    if (count++ === MAX_ROWS) break;
    const cells: string[] = [];
    let next = 0;
    for (const cell of childrenNamed(row, "c")) {
      const reference = attributeNamed(cell, "r");
      const column = reference === null ? next : columnOf(reference);
      if (column === null || column >= MAX_COLUMNS) continue;
      cells[column] = cellText(cell, strings);
      next = column + 1;
    }
    addRow(rows, cells, Number(attributeNamed(row, "r")));
  }
  return rows;
}

/** Gaps become empty cells. Rows keep their numbers, by which people are told of them. */
function addRow(rows: string[][], cells: readonly string[], number: number): void {
  while (rows.length < Math.min(number, MAX_ROWS) - 1) rows.push([]);
  const filled = Array.from(cells, (cell) => cell ?? "");
  if (filled.some((cell) => cell.trim())) rows.push(filled);
}

/** "C7" is 2; null without letters. */
function columnOf(reference: string): number | null {
  const letters = /^[A-Z]{1,3}/i.exec(reference)?.[0].toUpperCase();
  return letters ? [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1 : null;
}

function cellText(cell: XmlElement, strings: readonly string[]): string {
  const [value] = childrenNamed(cell, "v");
  const text = value ? textOf(value) : "";
  const type = attributeNamed(cell, "t");
  // Quantities would be missing from the totals without a word.
  if (text.trim() === "" && type !== "str" && childrenNamed(cell, "f").length > 0) throw new ReportError(NO_RESULTS);
  switch (type) {
    case "s":
      return strings[Number(text)] ?? "";
    case "inlineStr":
      return childrenNamed(cell, "is").map(writtenText).join("");
    case "str":
      return text;
    case "b":
      return text.trim() === "1" ? "TRUE" : "FALSE";
    case "e":
      return "";
    default:
      return numberText(text.trim());
  }
}

/** As many digits as spreadsheets show: files have more, which are rounding. */
const plainNumber = new Intl.NumberFormat("en", { maximumSignificantDigits: 15, useGrouping: false });

/** A number as people write it; any other text as it is. */
function numberText(text: string): string {
  if (!/^[+-]?\d+(\.\d+)?(e[+-]?\d+)?$/i.test(text)) return text;
  const isPlain = !/e/i.test(text) && text.replace(/\D/g, "").length <= 15;
  return isPlain ? text : plainNumber.format(Number(text));
}

/** Excel's older XML form, which other XML files only share the ending with. */
export function isXmlSpreadsheet2003(text: string): boolean {
  return /<(?:[\w.-]+:)?Workbook\b[^>]*urn:schemas-microsoft-com:office:spreadsheet/.test(text.slice(0, 8192));
}

/** The beginning of a row, or all of one without a text; that has an end. */
const ROWS = /<((?:[\w.-]+:)?)Row\b(?:[^<>/]|\/(?!>))*(\/>|>\s*(?:<\1Cell\b[^<>]*\/>\s*)*<\/\1Row>)?/g;

/**
 * Takes out the rows without a text: a parser would take seconds for the million of them that a saved sheet may have. The
 * others get an attribute with their number.
 */
function withoutEmptyRows(text: string): string {
  let line = 0;
  return text.replace(ROWS, (row, _prefix, end?: string) => {
    line = Number(/^[^>]*\bIndex="(\d+)"/.exec(row)?.[1] ?? line + 1);
    return end === undefined ? `${row} Line="${line}"` : "";
  });
}

/** The cells of the first table of an XML Spreadsheet 2003. */
export function readXmlSpreadsheet(text: string): string[][] {
  if (/<!DOCTYPE/i.test(text)) throw new ReportError("An XML file with a doctype is not read.");
  let root: XmlElement;
  try {
    root = parseSourceXml(withoutEmptyRows(text));
  } catch (error) {
    if (!(error instanceof XmlError)) throw error;
    throw new ReportError(`That XML cannot be read: ${error.message}`);
  }
  const table = firstNamed(firstNamed(root, "Worksheet") ?? root, "Table");
  if (!table) throw new ReportError("That XML spreadsheet has no table.");
  const rows: string[][] = [];
  for (const row of childrenNamed(table, "Row").slice(0, MAX_ROWS)) {
    const cells: string[] = [];
    let column = 0;
    for (const cell of childrenNamed(row, "Cell")) {
      const index = Number(attributeNamed(cell, "Index"));
      if (Number.isInteger(index) && index >= 1) column = index - 1;
      if (column >= MAX_COLUMNS) break;
      const [data] = childrenNamed(cell, "Data");
      cells[column++] = data ? dataText(data) : "";
    }
    addRow(rows, cells, Number(attributeNamed(row, "Line")));
  }
  return rows;
}

/** Texts stay as they are: door 007 is no number. */
function dataText(data: XmlElement): string {
  const text = textOf(data);
  return attributeNamed(data, "Type") === "String" ? text : numberText(text.trim());
}
