/*
 * Reads a workbook from its ZIP package into sheets of plain texts with their merged ranges.
 * readXlsx follows the list of sheets to their parts, and a single SheetReader, which holds the
 * shared strings, the format codes and the first day of the calendar, turns each part into rows.
 * Cells are first placed where the file puts them; withoutHidden then takes out hidden rows and
 * columns and moves the merges along. What can't be shown is reported through leftOut, while a
 * file that is no workbook, or has too many cells, throws.
 */
import type { XmlElement } from "@quorvel/core/guardedXml";
import {
  attributeNamed,
  childrenNamed,
  elementsNamed,
  firstNamed,
  packageRelations,
  parseSourceXml,
  relationId,
} from "../source-files/packageXml";
import {
  CreateError,
  FORMAT_CODE_MAX,
  MERGE_LIMIT,
  type NoteLeftOut,
  noteNothing,
  SHEET_LIMITS,
} from "../source-files/sourceFileLimits";
import { ZipPackage } from "../source-files/zipPackage";
import { officePlainText } from "../word-reading/paragraphRuns";
import { BUILTIN_FORMATS, formatCell, hidesTexts, isDateFormat, isElapsedFormat } from "./numberFormats";

/** Rows and columns from 0; the last ones belong to it. */
export interface MergedRange {
  readonly r0: number;
  readonly c0: number;
  readonly r1: number;
  readonly c1: number;
}

export interface SheetModel {
  readonly name: string;
  /** The texts of the cells; rows end with their last one. */
  readonly rows: readonly (readonly string[])[];
  readonly merges: readonly MergedRange[];
}

const MAX_FORMATS = 65_536;
/** Some programs count days from 1904. */
const DAYS_TO_1904 = 1462;
const GENERAL = "General";
const DRAWN = [
  ["pic", "picture"],
  ["graphicFrame", "embedded object"],
  ["sp", "shape"],
] as const;

interface CellRef {
  readonly row: number;
  readonly col: number;
}

/** Reads "B7"; null for anything else. */
function cellRef(text: string): CellRef | null {
  // Without a match the empty array leaves `letters` undefined.
  const [, letters, digits] = /^([A-Z]{1,3})(\d{1,7})$/.exec(text) ?? [];
  // Rows count from 1 in the file, so "A0" is no place.
  if (!letters || Number(digits) === 0) return null;
  // Letters are digits from 1 to 26: "AB" is 1 * 26 + 2 = 28, which is column 27 from 0.
  const col = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
  return { row: Number(digits) - 1, col };
}

/** The sheets of a workbook that its programs show, as texts. */
export function readXlsx(bytes: Uint8Array, leftOut = noteNothing): SheetModel[] {
  const source = ZipPackage.open(bytes);
  const main = source?.read("xl/workbook.xml");
  if (!source || !main) throw new CreateError("The file is not an Excel workbook (no xl/workbook.xml).");
  const workbook = parseSourceXml(main);
  const relations = packageRelations(source, "xl/_rels/workbook.xml.rels", "xl");
  // One reader serves all sheets, so the limit on cells holds for the whole workbook.
  const reader = new SheetReader(source, workbook, leftOut);
  const sheets: SheetModel[] = [];
  const entries = firstNamed(workbook, "sheets");
  for (const [at, entry] of (entries ? childrenNamed(entries, "sheet") : []).entries()) {
    // Also matches "veryHidden". Such sheets are skipped without a note.
    if (/hidden/i.test(attributeNamed(entry, "state") ?? "")) continue;
    const path = relations.get(relationId(entry)) ?? "";
    // `at` counts hidden sheets too. A sheet beyond the limit and one whose part isn't found are
    // both noted.
    const part = at < SHEET_LIMITS.sheets ? source.read(path) : null;
    if (!part) {
      leftOut("sheet");
      continue;
    }
    const name = attributeNamed(entry, "name") ?? `Sheet ${sheets.length + 1}`;
    const sheet = parseSourceXml(part);
    sheets.push({ name, ...reader.read(sheet) });
    noteDrawn(source, path, sheet, leftOut);
  }
  return sheets;
}

/** Tells what lies over the cells of a sheet: only their texts are read. */
function noteDrawn(source: ZipPackage, path: string, sheet: XmlElement, leftOut: NoteLeftOut): void {
  const drawing = firstNamed(sheet, "drawing");
  if (!drawing) return;
  // "xl/worksheets/sheet1.xml" has its relations in "xl/worksheets/_rels/sheet1.xml.rels", so the
  // folder and the name are needed apart.
  const [folder, name] = [path.slice(0, path.lastIndexOf("/")), path.slice(path.lastIndexOf("/") + 1)];
  try {
    const relations = packageRelations(source, `${folder}/_rels/${name}.rels`, folder);
    const part = source.read(relations.get(relationId(drawing)) ?? "");
    const root = part && parseSourceXml(part);
    for (const [element, kind] of DRAWN) {
      const count = root ? [...elementsNamed(root, element)].length : 0;
      if (count > 0) leftOut(kind, count);
    }
  } catch {
    leftOut("embedded object"); // whatever it is, the cells can be read without it
  }
}

/**
 * Keeps what the sheets of a workbook share. The constructor reads it once; `read` may then be
 * called for one sheet after another.
 */
class SheetReader {
  readonly #strings: readonly string[];
  readonly #formats: readonly string[];
  readonly #firstDay: number;
  /**
   * Cells with text so far, over all sheets read.
   */
  #cells = 0;

  constructor(
    source: ZipPackage,
    workbook: XmlElement,
    private readonly leftOut: NoteLeftOut,
  ) {
    const part = (path: string) => {
      const bytes = source.read(path);
      return bytes && parseSourceXml(bytes);
    };
    const strings = part("xl/sharedStrings.xml");
    // The order must stay as it is: cells name a string by its place in the list.
    this.#strings = strings ? childrenNamed(strings, "si").map(stringOf) : [];
    this.#formats = formatsOf(part("xl/styles.xml"));
    const properties = firstNamed(workbook, "workbookPr");
    const is1904 = /^(1|true)$/.test((properties && attributeNamed(properties, "date1904")) ?? "");
    this.#firstDay = is1904 ? DAYS_TO_1904 : 0;
  }

  read(sheet: XmlElement): Omit<SheetModel, "name"> {
    const rows: string[][] = [];
    const hidden = { rows: new Set<number>(), cols: hiddenColumns(sheet) };
    // Starts before the first row, so a first row without a number becomes -1 + 2 - 1 = 0.
    let row = -1;
    for (const element of elementsNamed(sheet, "row")) {
      // Rows and cells may leave out where they stand: then they follow the one before.
      row = (Number(attributeNamed(element, "r")) || row + 2) - 1;
      if (isHidden(element)) hidden.rows.add(row);
      let col = -1;
      for (const cell of childrenNamed(element, "c")) {
        const told = attributeNamed(cell, "r");
        // A cell that names its place is put there, even if its row element says otherwise.
        const place = told === null ? { row, col: col + 1 } : cellRef(told);
        if (!place) continue;
        // Set before the text is looked at, so that an empty cell still moves the next one along.
        col = place.col;
        const text = this.#textOf(cell);
        if (text === "") {
          // The program that wrote the file has left the results to the next one.
          const isOpen = childrenNamed(cell, "v").every((value) => officePlainText(value) === "");
          // A formula of type "str" may rightly have an empty text as its result, so it isn't
          // noted.
          if (isOpen && childrenNamed(cell, "f").length > 0 && attributeNamed(cell, "t") !== "str")
            this.leftOut("formula result");
          continue;
        }
        // Cells outside the limits are noted and left out, while too many cells inside them end
        // the reading.
        if (!(place.row >= 0 && place.row < SHEET_LIMITS.rows) || col >= SHEET_LIMITS.cols) {
          this.leftOut("cell");
          continue;
        }
        if (++this.#cells > SHEET_LIMITS.cells) throw new CreateError("The workbook has more than 200,000 cells.");
        putText(rows, place.row, col, text);
      }
    }
    // Merges still have their places in the file here, as do the rows; both must be moved
    // together.
    return withoutHidden({ rows, merges: mergesOf(sheet) }, hidden);
  }

  #textOf(cell: XmlElement): string {
    const type = attributeNamed(cell, "t") ?? "n";
    const code = this.#formats[Number(attributeNamed(cell, "s") ?? 0)] ?? GENERAL;
    // A code such as ";;;" has an empty fourth section, which hides texts.
    if (["s", "str", "inlineStr"].includes(type) && hidesTexts(code)) return "";
    const [inline] = childrenNamed(cell, "is");
    if (type === "inlineStr") return inline ? stringOf(inline) : "";
    const [element] = childrenNamed(cell, "v");
    const value = element ? officePlainText(element) : "";
    // The value is a place in the shared strings; one that isn't there shows nothing.
    if (type === "s") return this.#strings[Number(value)] ?? "";
    if (type === "b") return value === "1" ? "TRUE" : "FALSE";
    const number = Number(value);
    // Errors and other values that aren't plain numbers are shown as they are written.
    if (type !== "n" || value.trim() === "" || !Number.isFinite(number)) return value;
    // Only dates move with the calendar, not lengths of time. In a workbook that counts from 1904,
    // day 0 becomes 1462, which "dd/mm/yyyy" shows as 01/01/1904.
    const isDate = isDateFormat(code) && !isElapsedFormat(code) && number >= 0;
    return formatCell(isDate ? number + this.#firstDay : number, code);
  }
}

/**
 * Fills the places before the text with empty rows and texts, so there are no holes. A second text
 * for the same place replaces the first.
 */
function putText(rows: string[][], row: number, col: number, text: string): void {
  while (rows.length <= row) rows.push([]);
  const texts = rows[row]!;
  while (texts.length < col) texts.push("");
  texts[col] = text;
}

/** By their places on the sheet. */
interface HiddenCells {
  readonly rows: ReadonlySet<number>;
  readonly cols: ReadonlySet<number>;
}

function isHidden(element: XmlElement): boolean {
  return /^(1|true)$/.test(attributeNamed(element, "hidden") ?? "");
}

function hiddenColumns(sheet: XmlElement): Set<number> {
  const hidden = new Set<number>();
  for (const element of elementsNamed(sheet, "col")) {
    if (!isHidden(element)) continue;
    // Columns count from 1 in the file and `max` belongs to the range: 2 to 3 hides 1 and 2 from
    // 0. The cap keeps a range up to the sheet's edge from running past the limit.
    const last = Math.min(Number(attributeNamed(element, "max")), SHEET_LIMITS.cols);
    for (let col = Math.max(1, Number(attributeNamed(element, "min"))); col <= last; col++) hidden.add(col - 1);
  }
  return hidden;
}

/** The sheet as its programs show and print it: people hide what others aren't to see, such as their rates. */
function withoutHidden({ rows, merges }: Omit<SheetModel, "name">, hidden: HiddenCells): Omit<SheetModel, "name"> {
  if (hidden.rows.size + hidden.cols.size === 0) return { rows, merges };
  // Filtering makes new arrays, so `rows` keeps its old places for looking up the texts of merges
  // below.
  const shown = rows
    .filter((_, row) => !hidden.rows.has(row))
    .map((texts) => texts.filter((_, col) => !hidden.cols.has(col)));
  // Turns old places into new ones. With row 1 hidden the counts are 0, 1, 1, 2, 3, so a range
  // from row 1 to 3 becomes 1 to 3 - 1 = 2.
  const rowsBefore = countShown(hidden.rows, SHEET_LIMITS.rows);
  const colsBefore = countShown(hidden.cols, SHEET_LIMITS.cols);
  const left: MergedRange[] = [];
  for (const { r0, c0, r1, c1 } of merges) {
    const range = {
      ...{ r0: rowsBefore[r0]!, c0: colsBefore[c0]! },
      ...{ r1: rowsBefore[r1 + 1]! - 1, c1: colsBefore[c1 + 1]! - 1 },
    };
    // Happens when all rows or all columns of the range are hidden.
    if (range.r0 > range.r1 || range.c0 > range.c1) continue;
    // What is left of the cells shows the text of the first one.
    const text = rows[r0]?.[c0];
    if (text) putText(shown, range.r0, range.c0, text);
    // A single cell that is left needs no range.
    if (range.r0 < range.r1 || range.c0 < range.c1) left.push(range);
  }
  return { rows: shown, merges: left };
}

/** For each place, and for the end, how many before it are shown. */
function countShown(hidden: ReadonlySet<number>, length: number): number[] {
  // Has one entry more than there are places, because the end of a range looks up the place behind
  // it.
  const counts = [0];
  for (let at = 0; at < length; at++) counts.push(counts[at]! + (hidden.has(at) ? 0 : 1));
  return counts;
}

/** Some strings have parts with looks of their own. How they are pronounced is no part of them. */
function stringOf(element: XmlElement): string {
  // A simple string has its text directly inside, one with several looks has it in its "r" parts.
  const parts = [element, ...childrenNamed(element, "r")];
  return parts
    .flatMap((part) => childrenNamed(part, "t"))
    .map(officePlainText)
    .join("");
}

/** The code of each cell style. */
function formatsOf(styles: XmlElement | null): string[] {
  const cells = styles && firstNamed(styles, "cellXfs");
  if (!styles || !cells) return [];
  // The workbook's own codes, which go before the built-in ones with the same id.
  const own = new Map<number, string>();
  for (const element of elementsNamed(styles, "numFmt")) {
    const code = attributeNamed(element, "formatCode") ?? GENERAL;
    own.set(Number(attributeNamed(element, "numFmtId")), code.length > FORMAT_CODE_MAX ? GENERAL : code);
  }
  // Cells name a style by its place in this list, so an unknown format becomes General and isn't
  // dropped.
  return childrenNamed(cells, "xf")
    .slice(0, MAX_FORMATS)
    .map((format) => {
      const id = Number(attributeNamed(format, "numFmtId"));
      return own.get(id) ?? BUILTIN_FORMATS[id] ?? GENERAL;
    });
}

function mergesOf(sheet: XmlElement): MergedRange[] {
  const merges: MergedRange[] = [];
  let read = 0;
  for (const element of elementsNamed(sheet, "mergeCell")) {
    // Counts entries that turn out unusable too, so the work stays bounded.
    if (++read > MERGE_LIMIT) break;
    // "B2:D5" gives two corners; a reference without a colon has no second one and is skipped.
    const [from, to] = (attributeNamed(element, "ref") ?? "").split(":").map(cellRef);
    if (!from || !to) continue;
    const [r0, c0] = [Math.min(from.row, to.row), Math.min(from.col, to.col)];
    const r1 = Math.min(Math.max(from.row, to.row), SHEET_LIMITS.rows - 1);
    const c1 = Math.min(Math.max(from.col, to.col), SHEET_LIMITS.cols - 1);
    // The corners are in order by now, so r0 > r1 means that the range begins beyond the limit. A
    // range of one cell merges nothing.
    if (r0 <= r1 && c0 <= c1 && (r0 < r1 || c0 < c1)) merges.push({ r0, c0, r1, c1 });
  }
  return merges;
}
