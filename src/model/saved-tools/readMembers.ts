import { parseHexColour } from "@quorvel/core/geometry/colour";
import { clamp } from "@quorvel/core/geometry/numbers";

/** Readers of single members of a stored record: what breaks its rule is undefined, and left out. */

export function readText(value: unknown, maxLength: number): string | undefined {
  return typeof value === "string" && value !== "" ? value.slice(0, maxLength) : undefined;
}

/** A name reads the same again: neither the text nor its cut form ends in a blank. */
export function readTrimmed(value: unknown, maxLength: number): string | undefined {
  return (typeof value === "string" && value.trim().slice(0, maxLength).trimEnd()) || undefined;
}

export function readNumber(value: unknown, min: number, max: number): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? clamp(value, min, max) : undefined;
}

export function readColour(value: unknown): string | undefined {
  return typeof value === "string" && parseHexColour(value) ? value.toLowerCase() : undefined;
}

export function readChoice<Choice>(value: unknown, choices: readonly Choice[]): Choice | undefined {
  return choices.find((choice) => choice === value);
}

/** The record without the members that are undefined. */
export function definedMembers<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}
