import type { PagePlace } from "@quorvel/core/links/linkRecord";
import { isPlainObject } from "@quorvel/core/plainObject";

const DESTINATION_KINDS = ["XYZ", "Fit", "FitH", "FitV", "FitR", "FitB", "FitBH", "FitBV"] as const;

export type DestinationKind = (typeof DESTINATION_KINDS)[number];

export interface GotoAction {
  readonly type: "goto";
  /** Counted from 0. */
  readonly page: number;
  readonly fit: DestinationKind;
  /** Only for kinds that name a place on the page. */
  readonly at?: PagePlace;
}

export interface UnknownAction {
  readonly type: "unknown";
  readonly subtype: string;
}

type Entries = { readonly [key: string]: unknown };

function unknownAction(subtype: unknown): UnknownAction {
  return { type: "unknown", subtype: typeof subtype === "string" ? subtype : "" };
}

/** The first of the entries that has a value. */
function firstOf(entries: Entries, ...keys: readonly string[]): unknown {
  return keys.map((key) => entries[key]).find((value) => value !== undefined && value !== null);
}

/** A text, or the `name` of a record that stands for a PDF name or a field. */
function textOrName(value: unknown): string | null {
  const text = isPlainObject(value) ? value.name : value;
  return typeof text === "string" ? text : null;
}

/** Where a GoTo action leads; its entries may stand by themselves or in a destination list. */
export function gotoActionOf(data: unknown): GotoAction | UnknownAction {
  const entries = isPlainObject(data) ? data : {};
  const destination = firstOf(entries, "D", "dest");
  const [first, second, ...rest]: readonly unknown[] = Array.isArray(destination) ? destination : [];
  const page = numberOf(firstOf(entries, "page", "Page") ?? (typeof first === "number" ? first : null));
  if (page === null || page < 0 || !Number.isInteger(page)) return unknownAction("GoTo");
  const name = textOrName(firstOf(entries, "fit", "Fit") ?? second);
  const fit = DESTINATION_KINDS.find((kind) => kind === name) ?? "Fit";
  const args = entries.args ?? rest;
  const at = placeOf(fit, Array.isArray(args) ? args.map(numberOf) : []);
  return { type: "goto", page, fit, ...(at && { at }) };
}

/** Null for what is neither a finite number nor the text of one. */
function numberOf(value: unknown): number | null {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : null;
}

function placeOf(fit: DestinationKind, args: readonly (number | null)[]): PagePlace | null {
  const [a = null, b = null, c = null, d = null] = args;
  switch (fit) {
    case "XYZ":
      return { x: a, y: b, zoom: c !== null && c > 0 ? c : null };
    case "FitH":
    case "FitBH":
      return { x: null, y: a, zoom: null };
    case "FitV":
    case "FitBV":
      return { x: a, y: null, zoom: null };
    case "FitR":
      return { x: pick(Math.min, a, c), y: pick(Math.max, b, d), zoom: null };
    case "Fit":
    case "FitB":
      return null;
  }
}

function pick(choose: (a: number, b: number) => number, a: number | null, b: number | null): number | null {
  return a === null || b === null ? (a ?? b) : choose(a, b);
}
