/*
 * Decides which values custom columns can hold, both when stored ones are read back and when a
 * person enters one. cleanColumnValues goes by the type and length of each value alone, as it
 * isn't given the columns, while coerceColumnValue reads the input by the column's type.
 */
import { isPlainObject } from "@quorvel/core/plainObject";
import { withoutThousands } from "../measuring/quantity-units/typedNumbers";
import { parseIsoDate } from "./columnText";
import { COLUMN_LIMITS, type ColumnValue, type ColumnValues, type CustomColumn } from "./columnTypes";

/** The usable values of a markup's stored ones; null when it has none. */
export function cleanColumnValues(stored: unknown): ColumnValues | null {
  if (!isPlainObject(stored)) return null;
  const values: [string, ColumnValue][] = [];
  for (const [id, entry] of Object.entries(stored)) {
    // An id that is too long drops its entry, whereas text that is too long is only cut.
    const value = id.length <= COLUMN_LIMITS.id ? cleanValue(entry) : null;
    if (value !== null) values.push([id, value]);
    // Dropped entries don't count towards the limit.
    if (values.length === COLUMN_LIMITS.values) break;
  }
  return values.length > 0 ? recordByKey(values) : null;
}

function cleanValue(value: unknown): ColumnValue | null {
  if (typeof value === "string") return value.slice(0, COLUMN_LIMITS.text);
  return typeof value === "boolean" || (typeof value === "number" && Number.isFinite(value)) ? value : null;
}

/** A record without a prototype: a column's id may be "constructor". */
export function recordByKey<Value>(entries: readonly (readonly [string, Value])[]): { readonly [key: string]: Value } {
  // Without a prototype even "__proto__" becomes a plain key. Of entries with the same key the
  // last holds.
  return Object.assign(Object.create(null), Object.fromEntries(entries));
}

export function columnValueIn(values: ColumnValues | null | undefined, columnId: string): ColumnValue | undefined {
  return values && Object.hasOwn(values, columnId) ? values[columnId] : undefined;
}

/** What a cell stores of what was entered in it; null clears it. */
export function coerceColumnValue(column: CustomColumn, input: unknown): ColumnValue | null {
  // Anything but true becomes false, so a checkmark is never cleared to null.
  if (column.type === "checkmark") return input === true;
  const text = String(input ?? "").trim();
  if (!text) return null;
  switch (column.type) {
    case "number":
      return parseTypedNumber(text.replace(/^\p{Sc}\s*|\s*\p{Sc}$/gu, "")); // people type rates as "$42.50"
    case "date":
      return parseIsoDate(text);
    case "choice":
      return column.options?.includes(text) ? text : null;
    case "formula":
      return null;
    case "text":
      return text.slice(0, COLUMN_LIMITS.text);
  }
}

export function parseTypedNumber(text: string): number | null {
  const digits = withoutThousands(text);
  const number = Number(digits);
  // Number("") is 0, so empty digits have to be ruled out first.
  return digits && Number.isFinite(number) ? number : null;
}
