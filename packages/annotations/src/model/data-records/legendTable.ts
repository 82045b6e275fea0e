/*
 * Turns the plain value that a markup's data holds under `LEGEND_TABLE_KEY` into a checked table,
 * and a table back into such a value. `legendTableOf` asks a cache first and otherwise has
 * `readTable` build the table, with `legendSymbolOf` for the symbol of each row. Reading repairs
 * instead of refusing: long lists and texts are cut, numbers clamped, and what can't be used gets
 * a default. Writing applies none of these limits, so a table that exceeds them comes back smaller
 * when it is next read.
 */
import { parseHexColour } from "@quorvel/core/geometry/colour";
import { clamp } from "@quorvel/core/geometry/numbers";
import { isPlainObject } from "@quorvel/core/plainObject";
import { normaliseLineEnding } from "../../geometry/paths/lineEndings";
import type { LineEnding } from "../../geometry/paths/pathOp";
import { LEGEND_TABLE_KEY } from "../dataKeys";
import type { MarkupData, PlainValue } from "../markupRecord";
import { replaceControlCharacters } from "../reviewData";
import { type HatchPattern, isHatchPattern } from "./hatchSettings";

/**
 * Applied on reading, where the surplus is cut off without an error.
 */
export const LEGEND_TABLE_LIMITS = {
  rows: 200,
  columns: 6,
  /** Characters of a title, a cell or the note. */
  cell: 60,
  dashes: 6,
} as const;

const COUNT_SHAPES = ["circle", "square", "diamond", "triangle", "check", "cross"] as const;

/** Colours are "#rrggbb" texts in lower case. */
export type LegendSymbol =
  | { readonly kind: "none" }
  | {
      readonly kind: "line";
      readonly colour: string;
      readonly width: number;
      readonly dashes: readonly number[];
      readonly start: LineEnding;
      readonly end: LineEnding;
    }
  | {
      readonly kind: "area";
      readonly colour: string;
      readonly width: number;
      readonly dashes: readonly number[];
      readonly fill: string | null;
      /** The fill is drawn as lines. */
      readonly hatch?: HatchPattern;
      readonly opacity: number;
    }
  | { readonly kind: "count"; readonly colour: string; readonly shape: (typeof COUNT_SHAPES)[number] };

export interface LegendTable {
  readonly head: readonly string[];
  /** One letter a column: "r" for right, anything else for left. */
  readonly align: readonly string[];
  readonly rows: readonly { readonly symbol: LegendSymbol; readonly cells: readonly string[] }[];
  /** Empty for none. */
  readonly note: string;
  /** Units of the page for each point of the table; by default 1. */
  readonly scale?: number;
}

const NO_SYMBOL: LegendSymbol = Object.freeze({ kind: "none" });
const MAX_ENDING_NAME = 20;
const MIN_WIDTH = 0.25;
const MAX_WIDTH = 40;
const MAX_DASH = 50;
const MIN_SCALE = 1e-4;
const MAX_SCALE = 1e4;

/** The tables read so far, by the stored value: drawing asks again and again, and stored values never change. */
const tablesRead = new WeakMap<object, LegendTable | null>();

/** Null when the data holds no table with at least one column. */
export function legendTableOf(data: MarkupData): LegendTable | null {
  const stored: unknown = data[LEGEND_TABLE_KEY];
  if (!isPlainObject(stored)) return null;
  // Null is a cached answer as well, for data without a usable table, so only undefined means not
  // read yet. Callers with the same stored object share one table.
  const known = tablesRead.get(stored);
  if (known !== undefined) return known;
  const table = readTable(stored);
  tablesRead.set(stored, table);
  return table;
}

function readTable({ head, align, rows, note, scale }: { readonly [key: string]: unknown }): LegendTable | null {
  const titles = readTexts(head);
  if (titles.length === 0) return null;
  const alignments = listOf(align);
  // The titles set the number of columns: three titles with the alignments ["r"] give "r", "l",
  // "l". Rows are cut before those that are no objects drop out, so 201 rows with a bad one among
  // the first 200 leave 199. A row may have fewer cells than there are titles, but not more.
  return {
    head: titles,
    align: titles.map((_, column) => (alignments[column] === "r" ? "r" : "l")),
    rows: listOf(rows)
      .slice(0, LEGEND_TABLE_LIMITS.rows)
      .filter(isPlainObject)
      .map(({ s, t }) => ({ symbol: legendSymbolOf(s), cells: readTexts(t).slice(0, titles.length) })),
    note: cleanText(note, LEGEND_TABLE_LIMITS.cell),
    ...(scale !== undefined && { scale: numberWithin(scale, MIN_SCALE, MAX_SCALE) }),
  };
}

function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

function readTexts(value: unknown): string[] {
  // An entry that is no text stays as an empty one, so that later cells keep their column: ["A",
  // 5, "B"] becomes ["A", "", "B"].
  return listOf(value)
    .slice(0, LEGEND_TABLE_LIMITS.columns)
    .map((text) => cleanText(text, LEGEND_TABLE_LIMITS.cell));
}

/** Empty for what is no text. */
function cleanText(value: unknown, maxLength: number): string {
  if (typeof value !== "string") return "";
  // Replacing comes before trimming, so that characters replaced at the ends leave no spaces
  // there. The cut comes last and bounds the result.
  return replaceControlCharacters(value, " ").replace(/[<>]/g, " ").trim().slice(0, maxLength);
}

/** Reads a stored symbol: its keys are those that `storedSymbol` writes. */
export function legendSymbolOf(stored: unknown): LegendSymbol {
  if (!isPlainObject(stored)) return NO_SYMBOL;
  const colour = readColour(stored.c);
  if (!colour) return NO_SYMBOL;
  // A missing width reads as 1, but a width of 0 is a number and is raised to 0.25.
  const line = () => ({ colour, width: numberWithin(stored.w, MIN_WIDTH, MAX_WIDTH), dashes: readDashes(stored.d) });
  const ending = (value: unknown) => normaliseLineEnding(cleanText(value, MAX_ENDING_NAME));
  // The key `s` depends on the kind: the start ending of a line, but the shape of a count.
  switch (stored.k) {
    case "line":
      return { kind: "line", ...line(), start: ending(stored.s), end: ending(stored.e) };
    case "area": {
      // Spreading false adds nothing, so an unknown pattern leaves `hatch` out.
      const hatch = isHatchPattern(stored.h) && { hatch: stored.h };
      return { kind: "area", ...line(), fill: readColour(stored.f), ...hatch, opacity: numberWithin(stored.o, 0, 1) };
    }
    case "count":
      return { kind: "count", colour, shape: COUNT_SHAPES.find((shape) => shape === stored.s) ?? "circle" };
    default:
      return NO_SYMBOL;
  }
}

function readColour(value: unknown): string | null {
  return typeof value === "string" && parseHexColour(value) ? value.toLowerCase() : null;
}

/** 1 for what is no finite number. */
function numberWithin(value: unknown, min: number, max: number): number {
  return typeof value === "number" && Number.isFinite(value) ? clamp(value, min, max) : 1;
}

function readDashes(value: unknown): number[] {
  // Unusable dashes drop out before the cut and take up no place: [0, 3, 80] gives [3, 50].
  return listOf(value)
    .filter((dash): dash is number => typeof dash === "number" && Number.isFinite(dash) && dash > 0)
    .slice(0, LEGEND_TABLE_LIMITS.dashes)
    .map((dash) => Math.min(dash, MAX_DASH));
}

/** The table as a markup's data keeps it, with short keys. */
export function storedLegendTable({ head, align, rows, note, scale = 1 }: LegendTable): PlainValue {
  const stored = rows.map(({ symbol, cells }) => ({ s: storedSymbol(symbol), t: cells }));
  // A scale of 1 is left out and comes back as an absent one, which means the same.
  return { head, align, rows: stored, note, ...(scale !== 1 && { scale }) };
}

function storedSymbol(symbol: LegendSymbol): PlainValue {
  switch (symbol.kind) {
    case "none":
      return { k: "none" };
    case "line":
      return { k: "line", c: symbol.colour, w: symbol.width, d: symbol.dashes, s: symbol.start, e: symbol.end };
    case "area": {
      const { colour, width, dashes, fill, hatch, opacity } = symbol;
      return { k: "area", c: colour, w: width, d: dashes, f: fill, ...(hatch && { h: hatch }), o: opacity };
    }
    case "count":
      return { k: "count", c: symbol.colour, s: symbol.shape };
  }
}
