import { countText } from "@app/model/wording";
import { roundTo } from "@quorvel/core/geometry/numbers";
import type { PageNumber } from "@quorvel/core/pageCounting";
import {
  IMPORT_MARKER,
  type ImportedDimension,
  type ImportedQuantity,
  type ImportedTotal,
  importedTotals,
  type TakeoffSource,
  takeoffDimensions,
  takeoffSources,
} from "./importedQuantities";
import { NUMBER, type TakeoffFile, type TakeoffMapping, type TakeoffRole } from "./takeoffColumns";
import { type TakeoffTarget, takeoffUnit } from "./takeoffUnits";

/** A row of a report in the units of the drawing. */
export interface TakeoffRow {
  readonly line: number;
  readonly label: string;
  readonly group: string;
  readonly type: ImportedDimension;
  readonly quantity: number;
  readonly unit: string;
  /** As the report has it. */
  readonly original: string;
  /** Null when the report names none that is here. */
  readonly page: PageNumber | null;
  /** Why it has no page. */
  readonly reason?: string;
}

export interface SkippedRow {
  readonly line: number;
  readonly reason: string;
}

export interface TakeoffPlan {
  readonly source: TakeoffSource;
  readonly rows: readonly TakeoffRow[];
  readonly skipped: readonly SkippedRow[];
  /** How many rows the drawing has already. */
  readonly already: number;
  readonly totals: readonly ImportedTotal[];
  readonly message: string;
}

export interface TakeoffChoices {
  readonly source: TakeoffSource;
  readonly mapping: TakeoffMapping;
  readonly pageCount: number;
  readonly target: TakeoffTarget;
  /** The keys of what was imported before, one for each row. */
  readonly existing?: readonly string[];
}

/** Plans what a report brings, and changes nothing itself. */
export function importTakeoffRows(file: TakeoffFile, choices: TakeoffChoices): TakeoffPlan {
  const { source, existing = [] } = choices;
  const read: TakeoffRow[] = [];
  const rows: TakeoffRow[] = [];
  const skipped: SkippedRow[] = [];
  // Rows of the same text are as many things: two doors, two walls of one length.
  const known = new Map<string, number>();
  for (const key of existing) known.set(key, (known.get(key) ?? 0) + 1);
  const quantities = choices.mapping.indexOf("quantity");
  const commas = file.hasSemicolons ? COMMA_BESIDE_SEMICOLONS : DECIMAL_COMMA;
  const hasDecimalCommas = file.rows.some(({ cells }) => commas.test(cells[quantities] ?? ""));
  for (const { line, cells } of file.rows) {
    const row = readRow(line, cells, choices, hasDecimalCommas);
    if (!("type" in row)) skipped.push(row);
    else if (isTotalOf(row, read)) skipped.push({ line, reason: "A total of other rows" });
    else {
      read.push(row);
      const key = duplicateKey(source, row);
      const left = known.get(key) ?? 0;
      if (left > 0) known.set(key, left - 1);
      else rows.push(row);
    }
  }
  const already = read.length - rows.length;
  const placed = rows.filter(({ page }) => page !== null).length;
  const details = [
    `${countText(rows.length, "row")}: ${placed} on a page, ${rows.length - placed} not`,
    ...(skipped.length > 0 ? [`${skipped.length} skipped`] : []),
    ...(already > 0 ? [`${already} already in this drawing`] : []),
  ];
  return { source, rows, skipped, already, totals: importedTotals(rows), message: `${details.join("; ")}.` };
}

/** Beside such numbers "1,234" is little more than one, and "1.234" a thousand. */
const DECIMAL_COMMA = /\d,\d{1,2}(?!\d)|\d,\d{4}|\.\d{3},/;
/** There "86,125" is no count of thousands, either. */
const COMMA_BESIDE_SEMICOLONS = new RegExp(String.raw`${DECIMAL_COMMA.source}|^[\s-]*\d{1,3},\d{3}(?![\d.,])`);
/** What goes on after a number and belongs to it: the end of "12,5", "12' 6", "10 ft 3 in" and "1/2". */
const OTHER_HALF = /^(?:[.,/]|(?:['’′]|ft|feet|foot)?[\s.-]*\d)/i;
/** Spreadsheets write "Subtotal", "Grand total" or "Walls Total" below the rows that they add up. */
const SUM =
  /(?:^|[\s-]|sub)totals?:?$|^total (?:length|area|volume|count|quantity):?$|^(?:sum|(?:zwischen|gesamt)?summe|totaal|totale):?$/i;
/** How far a total may be from the sum of figures that were rounded one by one. */
const ROUNDING = 0.01;
const QUANTITY = new RegExp(`^(${NUMBER})\\s*(.*)$`, "s");

function readRow(
  line: number,
  cells: readonly string[],
  choices: TakeoffChoices,
  hasDecimalCommas: boolean,
): TakeoffRow | SkippedRow {
  const { mapping, target } = choices;
  const cellOf = (role: TakeoffRole) => cells[mapping.indexOf(role)]?.replace(/\s+/g, " ").trim() ?? "";
  const skip = (reason: string): SkippedRow => ({ line, reason });

  if (!mapping.includes("quantity")) return skip("No column is set as Quantity");
  const typed = cellOf("quantity");
  if (!typed) return skip("No quantity");
  const [, digits, rest = ""] = QUANTITY.exec(typed) ?? [];
  const isDoubtful = hasDecimalCommas && /[.,]/.test(digits ?? "");
  if (!digits || isDoubtful || OTHER_HALF.test(rest)) return skip(`"${typed.slice(0, 24)}" is not a number`);
  const value = Number(digits.replace(/[,\s]/g, ""));

  const unitText = cellOf("units") || rest;
  const unit = unitText ? takeoffUnit(unitText) : null;
  if (unitText && !unit) return skip(`Unit "${unitText.slice(0, 20)}" is not one this reader knows`);
  const told = typeNamed(cellOf("type"));
  const type = told ?? unit?.dimension;
  if (!type) return skip("No unit or type, so it cannot be told as a length, area, volume or count");
  if (unit && unit.dimension !== type) {
    const dimension = unit.dimension === "area" ? "an area" : `a ${unit.dimension}`;
    return skip(`Unit "${unitText}" is ${dimension} unit but the row says ${type}`);
  }
  return {
    ...{ line, type, label: cellOf("name") || takeoffDimensions[type], group: cellOf("group") },
    quantity: roundTo(unit ? (value * unit.size) / target[type].size : value, 4),
    unit: target[type].unit,
    original: `${value} ${unitText}`.trim(),
    ...pageNamed(cellOf("page"), choices.pageCount),
  };
}

/** Some things are only named like a total: it also has to come to what stands right above it. */
function isTotalOf({ label, group, type, quantity }: TakeoffRow, above: readonly TakeoffRow[]): boolean {
  const isUnnamed = label === takeoffDimensions[type];
  if (!SUM.test(isUnnamed ? group : label)) return false;
  let sum = 0;
  for (let i = above.length - 1; i >= 0; i--) {
    const row = above[i]!;
    if (row.type !== type) continue;
    sum += row.quantity;
    if (Math.abs(sum - quantity) <= ROUNDING * Math.abs(quantity)) return true;
  }
  return false;
}

/** By how the text begins. */
const TYPES: readonly (readonly [ImportedDimension, RegExp])[] = [
  ["length", /^(length|linear|lineal|line|polyline|distance|lf|perimeter)/],
  ["area", /^(area|polygon|surface|sf|square)/],
  ["volume", /^(vol|cubic|solid|cy)/],
  ["count", /^(count|each|ea|number|item|point)/],
];

function typeNamed(text: string): ImportedDimension | null {
  return TYPES.find(([, pattern]) => pattern.test(text.toLowerCase()))?.[0] ?? null;
}

function pageNamed(text: string, pageCount: number): Pick<TakeoffRow, "page" | "reason"> {
  const number = text.replace(/^page/i, "").replace(/\s/g, "");
  if (!number) return { page: null, reason: "No page" };
  const page = /^\d+(\.0+)?$/.test(number) ? Number(number) : 0;
  if (page < 1) return { page: null, reason: `"${text.slice(0, 20)}" is not a page number` };
  if (page <= pageCount) return { page };
  return { page: null, reason: `Page ${page} is not in this drawing (${countText(pageCount, "page")})` };
}

/** As the report has it: in the drawing's units the quantity is another once those have changed from metres to feet. */
function duplicateKey(
  source: TakeoffSource,
  { label, type, original, page, group }: Pick<TakeoffRow, "label" | "type" | "original" | "page" | "group">,
): string {
  return [source, label.toLowerCase(), type, original, page ?? 0, group.toLowerCase()].join("|");
}

/** What a second import of the same rows is known by. */
export function importedKeys(list: readonly ImportedQuantity[]): readonly string[] {
  return list.map((row) => duplicateKey(row.source, { ...row, page: row.placed ? row.page : null }));
}

/** The text of the note that keeps the row: a sentence for people, then the record. */
export function takeoffNoteText(source: TakeoffSource, row: TakeoffRow): string {
  const { type, quantity, unit, group, page, reason, original } = row;
  const what = `Imported ${takeoffDimensions[type].toLowerCase()} from ${takeoffSources[source]}`;
  const where =
    page === null
      ? `Not on a page (${reason || "no page"}), so shown on page 1 and counted as numbers only.`
      : "Numbers only: nothing is drawn.";
  const record = { v: 1, src: source, type, qty: quantity, unit, group, placed: page !== null, was: original };
  const sentence = `${what}: ${original} = ${quantity} ${unit}${group && ` (${group})`}. ${where}`;
  return `${sentence}\n${IMPORT_MARKER} ${JSON.stringify(record)}`;
}
