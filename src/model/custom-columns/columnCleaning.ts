/*
 * Turns an unknown value, such as parsed JSON, into a column store that keeps the limits and
 * naming rules. Nothing is thrown for bad data: a broken entry is dropped, an overlong text is
 * cut, and a missing list becomes empty. Objects are rebuilt field by field, so unknown properties
 * never get through. Columns, constants and filters share the same first step, which caps the list
 * and drops what is no plain object.
 */
import { isPlainObject } from "@quorvel/core/plainObject";
import { unitDimension } from "../measuring/quantity-units/unitRules";
import { cleanOptions, isConstantName, isNameTaken } from "./columnChecks";
import {
  COLUMN_LIMITS,
  type ColumnCondition,
  type ColumnKind,
  type ColumnStore,
  type CustomColumn,
  columnKinds,
  type FormulaConstant,
  type SavedFilter,
} from "./columnTypes";
import { recordByKey } from "./columnValues";
import { isFormulaWord } from "./formula/language";

type Stored = { readonly [key: string]: unknown };

/**
 * Frozen, lists included, because this one object is handed out to different callers.
 */
export const EMPTY_COLUMN_STORE: ColumnStore = Object.freeze({
  columns: Object.freeze([]),
  constants: Object.freeze([]),
  filters: Object.freeze([]),
});

export function isEmptyColumnStore({ columns, constants, filters }: ColumnStore): boolean {
  return columns.length + constants.length + filters.length === 0;
}

/** Rebuilds a stored or imported value; what breaks a rule is left out. */
export function cleanColumnStore(value: unknown): ColumnStore {
  // The columns alone are how older versions stored them.
  if (Array.isArray(value)) return { ...EMPTY_COLUMN_STORE, columns: cleanColumns(value) };
  // Text, numbers and null end here; an object that lacks some lists still goes on and gets empty
  // ones.
  if (!isPlainObject(value)) return EMPTY_COLUMN_STORE;
  return {
    columns: cleanColumns(value.columns),
    constants: cleanConstants(value.constants),
    filters: cleanFilters(value.filters),
  };
}

function cleanColumns(list: unknown): CustomColumn[] {
  const columns: CustomColumn[] = [];
  for (const entry of storedEntries(list)) {
    const column = readColumn(entry);
    // The first of two columns with the same name wins, ignoring case, so the stored order
    // matters.
    if (column && !isNameTaken(columns, column.name)) columns.push(column);
  }
  return columns;
}

function storedEntries(list: unknown): Stored[] {
  // The cut comes before the filter: broken entries among the first 50 use up places, and later
  // ones don't move up.
  return Array.isArray(list) ? list.slice(0, COLUMN_LIMITS.entries).filter(isPlainObject) : [];
}

function readColumn({ id, name: storedName, type, options, formula, measuredIn }: Stored): CustomColumn | null {
  const name = readText(storedName, COLUMN_LIMITS.name);
  // Ids are 1 to 40 word characters or hyphens, so one with a blank loses its column.
  if (typeof id !== "string" || !/^[\w-]{1,40}$/.test(id) || !name || !isColumnKind(type)) return null;
  const column = { id, name, type };
  if (type === "choice") {
    const texts = Array.isArray(options) ? options.filter((option) => typeof option === "string") : [];
    return { ...column, options: cleanOptions(texts) };
  }
  if (type !== "formula") return column;
  const units = readUnits(measuredIn);
  // The formula isn't checked here and may be empty; measuredIn is left out altogether when no
  // usable unit remains.
  return { ...column, formula: readText(formula, COLUMN_LIMITS.formula), ...(units && { measuredIn: units }) };
}

/** Each unit measures something else. */
function readUnits(value: unknown): readonly string[] | null {
  if (!Array.isArray(value)) return null;
  const units = value.filter((unit) => typeof unit === "string" && unitDimension(unit) !== null);
  // Keyed by dimension, so a later unit replaces an earlier one of the same dimension but keeps
  // its place: "m", "ft", "sq m" gives "ft", "sq m".
  return units.length > 0 ? [...new Map(units.map((unit) => [unitDimension(unit)!.dimension, unit])).values()] : null;
}

function isColumnKind(value: unknown): value is ColumnKind {
  // Own keys alone count; with `in`, an inherited name such as "constructor" would pass as a kind.
  return typeof value === "string" && Object.hasOwn(columnKinds, value);
}

/** Empty for what is no text. */
function readText(value: unknown, maxLength: number): string {
  return typeof value === "string" ? value.trim().slice(0, maxLength).trimEnd() : "";
}

function cleanConstants(list: unknown): FormulaConstant[] {
  const constants: FormulaConstant[] = [];
  for (const { name, value } of storedEntries(list)) {
    if (typeof name !== "string" || !isConstantName(name)) continue;
    if (isFormulaWord(name) || isNameTaken(constants, name)) continue;
    // A number in quotes is dropped, not converted: "4" makes no constant.
    if (typeof value === "number" && Number.isFinite(value)) constants.push({ name, value });
  }
  return constants;
}

function cleanFilters(list: unknown): SavedFilter[] {
  return storedEntries(list).flatMap(({ id, name: storedName, query, builtin, custom }) => {
    const name = readText(storedName, COLUMN_LIMITS.name);
    // A filter without a usable id or name is dropped whole; its other fields fall back to empty
    // values.
    if (typeof id !== "string" || !id || id.length > COLUMN_LIMITS.id || !name) return [];
    return {
      id,
      name,
      query: typeof query === "string" ? query.slice(0, COLUMN_LIMITS.text) : "",
      builtin: readConditions(builtin, COLUMN_LIMITS.builtinConditions, readCondition),
      custom: readConditions(custom, COLUMN_LIMITS.customConditions, readColumnCondition),
    };
  });
}

function readConditions<Condition>(
  stored: unknown,
  most: number,
  read: (value: unknown) => Condition | null,
): { readonly [key: string]: Condition } {
  const entries: [string, Condition][] = [];
  for (const [key, value] of Object.entries(isPlainObject(stored) ? stored : {})) {
    // Counts the conditions kept so far, so unusable ones take no places.
    if (entries.length === most) break;
    // JSON.parse can create an own key "__proto__", which is skipped here.
    const condition = key.length <= COLUMN_LIMITS.id && key !== "__proto__" ? read(value) : null;
    if (condition !== null) entries.push([key, condition]);
  }
  return recordByKey(entries);
}

function readCondition(value: unknown): string | null {
  // An empty text means no condition, so it becomes null and the caller drops it.
  return typeof value === "string" && value ? value.slice(0, COLUMN_LIMITS.text) : null;
}

function readColumnCondition(value: unknown): ColumnCondition | null {
  if (!isPlainObject(value)) return null;
  const [text, from, to] = [value.text, value.from, value.to].map(readCondition);
  if (text === null && from === null && to === null) return null;
  // Absent bounds are left out instead of being stored as undefined or null.
  return { ...(text !== null && { text }), ...(from !== null && { from }), ...(to !== null && { to }) };
}
