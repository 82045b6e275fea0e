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
  /** 0 without one. */
  readonly headerLine: number;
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
/** How many rows tell what the columns hold, by a heading among them or else by their cells. */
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
  const lines = all.map((cells, index) => ({ line: index + 1, cells: cells.slice(0, MAX_COLUMNS) }));
  const filled = lines.filter(({ cells }) => cells.some((cell) => cell.trim()));
  const columns = lines.reduce((widest, { cells }) => Math.max(widest, cells.length), 0);
  const mapping = Array.from<TakeoffRole>({ length: columns }).fill("ignore");
  const headings = findHeadings(filled);
  for (let column = 0; column < columns; column++) {
    const role = headings ? roleOfHeading(headings.header[column] ?? "") : roleOfCells(filled, column, mapping);
    if (role && !mapping.includes(role)) mapping[column] = role;
  }
  if (!headings) return { header: null, headerLine: 0, rows: filled, columns, mapping };
  // Titles stand above the headings; what has a figure there may be a row like any other.
  const above = filled.slice(0, headings.start);
  const figures = above.filter(({ cells }) => /\d/.test(cells[mapping.indexOf("quantity")] ?? ""));
  const rows = [...figures, ...filled.slice(headings.end)];
  return { header: headings.header, headerLine: filled[headings.end - 1]!.line, rows, columns, mapping };
}

interface Headings {
  readonly header: readonly string[];
  /** Where they stand among the rows. */
  readonly start: number;
  readonly end: number;
}

/** Where cells are merged, two rows name the columns. */
function findHeadings(rows: readonly TakeoffFileRow[]): Headings | null {
  const trimmed = rows.slice(0, MAX_LOOKED_AT + 1).map(({ cells }) => cells.map((cell) => cell.trim()));
  const start = trimmed.findIndex(isHeading);
  if (start < 0) return null;
  const [upper = [], lower = []] = trimmed.slice(start);
  const isMerged = isHeading(lower) && lower.some((text, column) => text && !upper[column]);
  if (!isMerged) return { header: upper, start, end: start + 1 };
  return { header: upper.map((text, column) => lower[column] || text), start, end: start + 2 };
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
