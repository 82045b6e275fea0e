import { isPlainObject } from "@quorvel/core/plainObject";
import type { PlainValue } from "../markupRecord";

export type PlainObject = { readonly [key: string]: PlainValue };

/** Records are serialised by functions that call themselves, so what a file holds may not nest without end. */
const MAX_DEPTH = 100;

/** Reads a JSON object that came from outside; raises an error for everything else. */
export function parseJsonObject(text: string): PlainObject {
  const value: PlainValue = JSON.parse(text);
  if (!isPlainObject(value)) throw new Error("not an object");
  const canBeDeep = text.length > 2 * MAX_DEPTH;
  if (canBeDeep && nestsDeeperThan(value, MAX_DEPTH)) throw new Error(`values nest deeper than ${MAX_DEPTH}`);
  return value;
}

function nestsDeeperThan(value: PlainValue, limit: number): boolean {
  let level = [value];
  for (let depth = 0; depth <= limit; depth++) {
    level = level.flatMap((entry) => (typeof entry === "object" && entry !== null ? Object.values(entry) : []));
    if (level.length === 0) return false;
  }
  return true;
}
