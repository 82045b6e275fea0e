import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { FieldValue } from "./model/formField";
import type { FilledField } from "./writing/fillFields";

/** What people typed into a form since its file was read, by the names of the fields. */
export type TypedValues = ReadonlyMap<string, FilledField>;

const MAX_FIELDS = 100_000;

/** What stands on a drawing is of no known type. */
export function typedValuesOf(forms: unknown): TypedValues {
  return forms instanceof Map ? forms : new Map();
}

/** The same for fields with new names. */
export function renamedValues(values: TypedValues, names: ReadonlyMap<string, string>): TypedValues {
  if (![...names.keys()].some((name) => values.has(name))) return values;
  return new Map(Array.from(values, ([name, filled]) => [names.get(name) ?? name, filled]));
}

/** For drafts. */
export function typedValuesText(values: TypedValues): string {
  return JSON.stringify(Array.from(values, ([name, filled]) => ({ name, ...filled })));
}

/** Leaves out what it can't read. */
export function readTypedValues(text: string): TypedValues {
  const entries = parseJson(text);
  const values = new Map<string, FilledField>();
  for (const entry of Array.isArray(entries) ? entries.slice(0, MAX_FIELDS) : []) {
    if (!isPlainObject(entry)) continue;
    const { name, value, display, isHidden } = entry as Record<string, unknown>;
    if (typeof name === "string" && isFieldValue(value)) {
      const told = { value, display: typeof display === "string" ? display : "" };
      values.set(name, typeof isHidden === "boolean" ? { ...told, isHidden } : told);
    }
  }
  return values;
}

function isFieldValue(value: unknown): value is FieldValue {
  if (Array.isArray(value)) return value.every((member) => typeof member === "string");
  return value === null || typeof value === "string";
}
