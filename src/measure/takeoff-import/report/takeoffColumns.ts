import { takeoffUnit } from "./takeoffUnits";

/** What a column of a report can hold, in the order of lists. */
export const takeoffRoles = {
  name: "Item or condition name",
  quantity: "Quantity",
  units: "Units",
  page: "Page",
  type: "Type",
  group: "Group",
  ignore: "Not used",
} as const;
export type TakeoffRole = keyof typeof takeoffRoles;

/** One role for each column; only "ignore" stands more than once. */
export type TakeoffMapping = readonly TakeoffRole[];

export interface TakeoffFile {
  /** Null when no row names the columns. */
  readonly header: readonly string[] | null;
  readonly rows: readonly TakeoffFileRow[];
  readonly columns: number;
  /** As guessed. */
  readonly mapping: TakeoffMapping;
  /** Of a CSV whose cells are parted by semicolons, as where commas are decimal signs. */
  readonly hasSemicolons?: boolean;
}

export interface TakeoffFileRow {
  /** From 1. */
  readonly line: number;
  readonly cells: readonly string[];
}

export const MAX_COLUMNS = 256;
/** How many rows tell what the columns of a report without a heading hold. */
const MAX_LOOKED_AT = 50;

const HEADINGS: readonly (readonly [TakeoffRole, RegExp])[] = [
  ["quantity", /^(quantity|qty|total|measurement|result|value|takeoff quantity)$/],
  ["units", /^(units?|uom|unit of measure|u\/m)$/],
  ["page", /^(page|sheet|(page|sheet) (number|no)|page name)$/],
  ["type", /^(type|(measurement|item|takeoff) type|kind|dimension)$/],
  ["group", /^(group|folder|category|assembly|trade|division|section|folder name)$/],
  ["name", /^(name|item|item name|condition|condition name|description|takeoff item|item description|label)$/],
];

function roleOfHeading(text: string): TakeoffRole | null {
  const heading = text.toLowerCase().replace(/[_\s]+/g, " ");
  return HEADINGS.find(([, pattern]) => pattern.test(heading.trim()))?.[0] ?? null;
}

/** Digits, perhaps with commas between thousands. */
export const NUMBER = String.raw`-?\s*(?=\.?\d)(?:\d{1,3}(?:,\d{3})+|\d*)(?:\.\d+)?`;
const NUMBER_CELL = new RegExp(`^${NUMBER}$`);

function isNumberLike(text: string): boolean {
  return NUMBER_CELL.test(text.trim());
}

/** Tells the heading from the rows, and what each column holds. */
export function guessTakeoffColumns(all: readonly (readonly string[])[]): TakeoffFile {
  const records = all.map((cells) => cells.slice(0, MAX_COLUMNS));
  const { header, end } = findHeadings(records);
  const lines = records.map((cells, index) => ({ line: index + 1, cells }));
  const rows = lines.slice(end).filter(({ cells }) => cells.some((cell) => cell.trim()));
  const columns = records.reduce((widest, { length }) => Math.max(widest, length), 0);
  const mapping = Array.from<TakeoffRole>({ length: columns }).fill("ignore");
  for (let column = 0; column < columns; column++) {
    const role = header ? roleOfHeading(header[column] ?? "") : roleOfCells(rows, column, mapping);
    if (role && !mapping.includes(role)) mapping[column] = role;
  }
  return { header, rows, columns, mapping };
}

/** Titles of one or two cells may stand above the headings. Where cells are merged, two rows make them. */
function findHeadings(records: readonly (readonly string[])[]): { header: readonly string[] | null; end: number } {
  const trimmed = (row: number) => (records[row] ?? []).map((cell) => cell.trim());
  const start = records.findIndex(
    (cells, row) => isHeading(trimmed(row)) || cells.filter((cell) => cell.trim()).length > 2,
  );
  const upper = trimmed(start);
  if (!isHeading(upper)) return { header: null, end: 0 };
  const lower = trimmed(start + 1);
  const isMerged = isHeading(lower) && lower.some((text, column) => text && !upper[column]);
  if (!isMerged) return { header: upper, end: start + 1 };
  return { header: upper.map((text, column) => lower[column] || text), end: start + 2 };
}

function isHeading(cells: readonly string[]): boolean {
  return cells.filter(roleOfHeading).length >= 2 && !cells.some(isNumberLike);
}

function roleOfCells(rows: readonly TakeoffFileRow[], column: number, taken: TakeoffMapping): TakeoffRole | null {
  const values = rows
    .slice(0, MAX_LOOKED_AT)
    .map(({ cells }) => cells[column]?.trim() ?? "")
    .filter(Boolean);
  if (values.length === 0) return null;
  const numbers = values.filter(isNumberLike).length;
  if (numbers === values.length && !taken.includes("quantity")) return "quantity";
  if (values.filter(takeoffUnit).length >= 0.6 * values.length && !taken.includes("units")) return "units";
  return numbers === 0 ? "name" : null;
}

/** A role that another column has is taken from it. */
export function withRole(mapping: TakeoffMapping, column: number, role: TakeoffRole): TakeoffMapping {
  return mapping.map((present, index) => {
    if (index === column) return role;
    return present === role ? "ignore" : present;
  });
}
