import type { ColumnValue, CustomColumn } from "@app/model/custom-columns/columnTypes";
import { coerceColumnValue, columnValueIn, parseTypedNumber } from "@app/model/custom-columns/columnValues";
import { columnCellText } from "@app/model/custom-columns/formula/cellText";
import type { FormulaRow } from "@app/model/custom-columns/formula/formulaSources";
import {
  guardFormulas,
  plainCellText,
  trimmedText,
  UNREADABLE,
  unguardCell,
} from "@quorvel/annotations/measuring/takeoff/csv";
import {
  REVIEW_STATUS_NAMES,
  REVIEW_STATUSES,
  type ReviewStatus,
  statusText,
} from "@quorvel/annotations/model/markupRecord";
import { isLegend } from "../markuplist/legend/legendRows";
import type { MarkupRow } from "../model/markupRow";
import {
  type ComparedHeading,
  cellMark,
  cellMarksIn,
  groupTextsOf,
  MARKUP_CSV_HEADINGS,
} from "../model/measuring/csvExport";
import { isRewritten, maySayTheSame } from "./cellTexts";

export type CsvMarkup = FormulaRow &
  Pick<
    MarkupRow,
    | "kind"
    | "subject"
    | "contents"
    | "status"
    | "customStatus"
    | "locked"
    | "notMine"
    | "layer"
    | "color"
    | "author"
    | "props"
    | "measuredMembers"
  >;

export interface MarkupCsvPatch {
  subject?: string;
  contents?: string;
  /** Goes with the words that it dressed. */
  richContents?: null;
  status?: ReviewStatus;
}

/** What one record changes in its markup. */
export interface MarkupChanges {
  readonly patch: MarkupCsvPatch;
  /** By column id; null clears the cell. */
  readonly values: ReadonlyMap<string, ColumnValue | null>;
  readonly badCells: number;
  /** Cells in which somebody typed, but whose markup was given something else since the file was written. */
  readonly newerHere: number;
  /** Columns in which somebody typed, and which aren't read back. */
  readonly unread: readonly string[];
}

/** Headings of the list's own. */
type BuiltIn = "Id" | "Page" | ComparedHeading;

/** The cells of one record that are looked at. */
export interface MarkupCsvCells {
  /** Undefined where the file has no such column. */
  readonly builtIn: (heading: BuiltIn) => string | undefined;
  readonly own: readonly (readonly [column: CustomColumn, cell: string])[];
  /** Those that have the name of a column of the list's own, beside which they stand in the file. */
  readonly unread: readonly (readonly [column: CustomColumn, cell: string])[];
  /** The file comes from where "1,234" may be little more than one. */
  readonly hasDecimalCommas: boolean;
  /** Of what stood in the cells when the file was written; empty where nobody knows. */
  readonly marks: ReadonlySet<string>;
}

/** Null without an Id column. */
export function cellReader(
  headings: readonly string[],
  columns: readonly CustomColumn[],
  hasDecimalCommas = false,
): ((record: readonly string[]) => MarkupCsvCells) | null {
  const names = headings.map(trimmedText);
  if (!names.includes("Id")) return null;
  const readable = columns.filter(({ type, name }) => type !== "formula" && !MARKUP_CSV_HEADINGS.has(name));
  const columnNamed = findByCell(readable, ({ name }) => name);
  const places = new Map<CustomColumn, number>();
  for (const [place, name] of names.entries()) {
    const column = columnNamed(name);
    if (column && !places.has(column)) places.set(column, place);
  }
  const namesakes = columns.flatMap((column): [CustomColumn, number][] => {
    const place = names.lastIndexOf(trimmedText(column.name));
    const isNamesake = column.type !== "formula" && MARKUP_CSV_HEADINGS.has(column.name);
    return isNamesake && place > names.indexOf(trimmedText(column.name)) ? [[column, place]] : [];
  });
  // Some spreadsheets leave out the empty cells at the end of a record.
  const cellAt = (record: readonly string[], place: number) => record[place] ?? "";
  return (record) => ({
    builtIn(heading) {
      const place = names.indexOf(heading);
      return place < 0 ? undefined : cellAt(record, place);
    },
    unread: namesakes.map(([column, place]) => [column, cellAt(record, place)]),
    own: [...places].map(([column, place]) => [column, cellAt(record, place)]),
    hasDecimalCommas,
    marks: cellMarksIn(cellAt(record, names.lastIndexOf("Import check"))),
  });
}

/** Without the cells that nobody touched since the file was written: their markups may say something newer. */
function typedCells(cells: MarkupCsvCells): MarkupCsvCells {
  const isTyped = (heading: string, cell: string) => !cells.marks.has(cellMark(heading, unguardCell(cell)));
  return {
    ...cells,
    builtIn(heading) {
      const cell = cells.builtIn(heading);
      return cell !== undefined && isTyped(heading, cell) ? cell : undefined;
    },
    own: cells.own.filter(([{ name }, cell]) => isTyped(name, cell)),
    unread: cells.unread.filter(([{ name }, cell]) => isTyped(name, cell)),
  };
}

/** Finds what a cell names, guarded or not. What could stand for two things stands for none. */
export function findByCell<Item>(
  items: readonly Item[],
  nameOf: (item: Item) => string,
): (cell: string) => Item | undefined {
  const byText = new Map<string, Item | undefined>();
  for (const item of items) {
    const forms = new Set([nameOf(item), guardFormulas(nameOf(item))].map(trimmedText));
    for (const text of forms) byText.set(text, byText.has(text) ? undefined : item);
  }
  return (cell) => byText.get(trimmedText(cell));
}

/** What a cell says of a value: it is still the same, it has another one, or nobody knows. */
type Reading<Value> = "same" | "unreadable" | { readonly value: Value };

export function changesOf(markup: CsvMarkup, record: MarkupCsvCells): MarkupChanges {
  const cells = typedCells(record);
  const { builtIn, own, hasDecimalCommas, marks } = cells;
  const patch: MarkupCsvPatch = {};
  const values = new Map<string, ColumnValue | null>();
  let badCells = 0;
  let newerHere = 0;
  const isNewer = (heading: string, present: string) =>
    marks.size > 0 && present.trim() !== "" && !marks.has(cellMark(heading, present));
  const take = <Value>(heading: string, present: string, reading: Reading<Value>, change: (value: Value) => void) => {
    if (reading === "unreadable") badCells++;
    else if (reading === "same") return;
    else if (isNewer(heading, present)) newerHere++;
    else change(reading.value);
  };
  take("Subject", markup.subject, readText(builtIn("Subject"), markup.subject), (subject) => {
    if (subject.trim()) patch.subject = subject;
  });
  // A legend's words are those of its table, which may have changed since the file was written.
  if (!isLegend(markup)) {
    take("Comment", markup.contents, readText(builtIn("Comment"), markup.contents), (contents) => {
      patch.contents = contents;
      patch.richContents = null;
    });
  }
  take("Status", statusText(markup), readStatus(builtIn("Status"), markup), (status) => {
    patch.status = status;
  });
  for (const [column, cell] of own) {
    const isForeignNumber = hasDecimalCommas && column.type === "number";
    const isUnclear = isForeignNumber && THOUSANDS_OR_DECIMALS.test(cell.trim());
    const reading = readValue(column, isForeignNumber ? withDecimalPoint(cell) : cell, markup);
    const read = isUnclear && reading !== "same" ? "unreadable" : reading;
    take(column.name, csvCellOf(markup, column), read, (value) => values.set(column.id, value));
  }
  return { patch, values, badCells, newerHere, unread: unreadColumns(markup, cells) };
}

/** As "1.234" and "1,234": in such a file either sign can stand before decimals. */
const THOUSANDS_OR_DECIMALS = /^[-+]?[1-9]\d{0,2}[.,]\d{3}$/;

/** "1.234,50" as 1234.50. */
function withDecimalPoint(cell: string): string {
  const [, whole, decimals] = /^\s*([-+]?(?:\d+|\d{1,3}(?:\.\d{3})+)),(\d+)\s*$/.exec(cell) ?? [];
  return decimals ? `${whole.replaceAll(".", "")}.${decimals}` : cell;
}

/** Where somebody typed in vain. */
function unreadColumns(markup: CsvMarkup, { unread, builtIn, hasDecimalCommas }: MarkupCsvCells): string[] {
  const { layer, color, author, measurement } = markup;
  const measured = builtIn("Measured value") ?? "";
  const isMeasuredAnew = !saysMeasured(hasDecimalCommas ? withDecimalPoint(measured) : measured, measurement?.value);
  const ofList = [
    ["Layer", layer],
    ["Colour", color],
    ["Author", author],
    ["Group texts", groupTextsOf(markup)],
  ] as const;
  return [
    ...ofList.flatMap(([heading, text]) => (readText(builtIn(heading), text, trimmedText) === "same" ? [] : heading)),
    ...(isMeasuredAnew ? ["Measured value"] : []),
    ...unread.flatMap(([column, cell]) => (readValue(column, cell, markup) === "same" ? [] : column.name)),
  ];
}

/** Spreadsheets save a number with the decimals that they show. A cell without one says nothing. */
function saysMeasured(cell: string, value = Number.NaN): boolean {
  const typed = parseTypedNumber(cell);
  const decimals = /\.(\d+)\s*$/.exec(cell)?.[1].length ?? 0;
  return typed === null || Math.abs(typed - value) <= Math.max(0.501 * 10 ** -decimals, 1e-5 * Math.abs(value));
}

function readText(cell: string | undefined, present: string, clean = plainCellText): Reading<string> {
  if (cell === undefined) return "same";
  const text = clean(cell);
  // A present text may itself begin with an apostrophe that looks like a guard.
  if (text === clean(present) || text === clean(guardFormulas(present))) return "same";
  if (isRewritten(text, clean(present))) return "same";
  return text.includes(UNREADABLE) || maySayTheSame(text, clean(present)) ? "unreadable" : { value: unguardCell(text) };
}

function readStatus(cell: string | undefined, markup: CsvMarkup): Reading<ReviewStatus> {
  const typed = readText(cell, statusText(markup), trimmedText);
  if (typeof typed === "string") return typed;
  const status = statusNamed(typed.value);
  if (!status) return "unreadable";
  return status === markup.status ? "same" : { value: status };
}

/** Undefined for no name of a status; case is ignored. */
export function statusNamed(name: string): ReviewStatus | undefined {
  return REVIEW_STATUSES.find((status) => REVIEW_STATUS_NAMES[status].toLowerCase() === name.trim().toLowerCase());
}

const CHECKS = new Map([
  ...["yes", "true", "1", "y"].map((word) => [word, true] as const),
  ...["no", "false", "0", "n"].map((word) => [word, false] as const),
]);

function csvCellOf(markup: CsvMarkup, column: CustomColumn): string {
  return columnCellText(markup, column, [column], { csv: true });
}

function readValue(column: CustomColumn, cell: string, markup: CsvMarkup): Reading<ColumnValue | null> {
  const reading = readText(cell, csvCellOf(markup, column), trimmedText);
  if (typeof reading === "string") return reading;
  const typed = reading.value.trim();
  if (!typed) return { value: null };
  const value = column.type === "checkmark" ? CHECKS.get(typed.toLowerCase()) : coerceColumnValue(column, typed);
  if (value === undefined || value === null) return "unreadable";
  return value === columnValueIn(markup.columns, column.id) ? "same" : { value };
}
