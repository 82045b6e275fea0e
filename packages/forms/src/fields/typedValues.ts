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

/** For drafts. */
export function typedValuesText(values: TypedValues): string {
  return JSON.stringify(Array.from(values, ([name, { value, display }]) => ({ name, value, display })));
}

/** Leaves out what it can't read. */
export function readTypedValues(text: string): TypedValues {
  const entries = parseJson(text);
  const values = new Map<string, FilledField>();
  for (const entry of Array.isArray(entries) ? entries.slice(0, MAX_FIELDS) : []) {
    if (!isPlainObject(entry)) continue;
    const { name, value, display } = entry as Record<string, unknown>;
    if (typeof name === "string" && isFieldValue(value)) {
      values.set(name, { value, display: typeof display === "string" ? display : "" });
    }
  }
  return values;
}

function isFieldValue(value: unknown): value is FieldValue {
  if (Array.isArray(value)) return value.every((member) => typeof member === "string");
  return value === null || typeof value === "string";
}
