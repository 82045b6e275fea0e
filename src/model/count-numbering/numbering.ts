import { replaceControlCharacters } from "@quorvel/annotations/model/reviewData";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { romanNumber } from "@quorvel/core/romanNumber";

const numberingStyles = ["Number", "LetterBig", "LetterSmall", "RomanBig", "RomanSmall", "None"] as const;
export type NumberingStyle = (typeof numberingStyles)[number];

/** How the markers of a count tool are numbered. It stands in people's tool files as it is. */
export interface NumberingSettings {
  readonly enabled: boolean;
  readonly style: NumberingStyle;
  readonly start: number;
  /** Never 0. */
  readonly increment: number;
  readonly reset: "Document" | "Page";
  /** Plain numbers are padded with zeros to this many digits. */
  readonly digits: number;
  readonly prefix: string;
  readonly suffix: string;
  /** False keeps the numbers of the others when a marker comes or goes. */
  readonly renumber?: false;
}

/** How far a tool has counted in one drawing, stored with the tool. */
export interface NumberingCounter {
  /** The drawing's name. */
  readonly doc: string;
  readonly next: number;
  /** The next value of each page, by its index. */
  readonly pages: { readonly [page: string]: number };
  readonly placed?: readonly PlacedMarker[];
  /** The person wanted it to begin anew, whatever stands on the drawing. */
  readonly isRestarted?: true;
}

/** Whether a text stands on the drawing already, or on one page of it. */
export type StandsThere = (text: string, page: PageIndex | null) => boolean;

export interface PlacedMarker {
  /** The numbered markup's group, its root first. */
  readonly ids: readonly string[];
  readonly page: PageIndex;
  readonly value: number;
}

const MAX_VALUE = 1_000_000;
const MAX_INCREMENT = 1000;
const MAX_DIGITS = 6;
const MAX_AFFIX_LENGTH = 24;
const MAX_DOC_LENGTH = 200;
export const MAX_COUNTED_PAGES = 2000;
const MAX_PAGE = 999_999;
export const MAX_PLACED = 2000;
const MAX_IDS = 16;
const MAX_ID_LENGTH = 80;
/** Values that one run looks for on the drawing. */
export const MAX_RUN = 2000;

export const defaultNumbering: NumberingSettings = Object.freeze({
  enabled: true,
  style: "Number",
  start: 1,
  increment: 1,
  reset: "Document",
  digits: 1,
  prefix: "",
  suffix: "",
});

/** Cleans stored settings; anything but a record gives null. */
export function readNumbering(value: unknown): NumberingSettings | null {
  if (!isPlainObject(value)) return null;
  return {
    enabled: value.enabled !== false,
    style: numberingStyles.find((style) => style === value.style) ?? defaultNumbering.style,
    start: readWhole(value.start, -MAX_VALUE, MAX_VALUE) ?? defaultNumbering.start,
    increment: readWhole(value.increment, -MAX_INCREMENT, MAX_INCREMENT) || defaultNumbering.increment,
    reset: value.reset === "Page" ? "Page" : "Document",
    digits: readWhole(value.digits, 1, MAX_DIGITS) ?? defaultNumbering.digits,
    prefix: readAffix(value.prefix),
    suffix: readAffix(value.suffix),
    ...(value.renumber === false && { renumber: false }),
  };
}

/** Cleans a stored counter; anything but a record gives null. */
export function readCounter(value: unknown): NumberingCounter | null {
  if (!isPlainObject(value)) return null;
  const placed = Array.isArray(value.placed) ? value.placed.slice(-MAX_PLACED).flatMap(readPlaced) : [];
  return {
    doc: typeof value.doc === "string" ? value.doc.slice(0, MAX_DOC_LENGTH) : "",
    next: readValue(value.next) ?? defaultNumbering.start,
    pages: readPages(value.pages),
    ...(placed.length > 0 && { placed }),
    ...(value.isRestarted === true && { isRestarted: true }),
  };
}

function readPages(value: unknown): NumberingCounter["pages"] {
  if (!isPlainObject(value)) return {};
  const entries = Object.entries(value).flatMap(([page, next]): [string, number][] => {
    const read = readValue(next);
    return /^\d{1,6}$/.test(page) && read !== null ? [[page, read]] : [];
  });
  return Object.fromEntries(entries.slice(0, MAX_COUNTED_PAGES));
}

function readPlaced(entry: unknown): PlacedMarker[] {
  if (!isPlainObject(entry) || !Array.isArray(entry.ids)) return [];
  const ids = validIds(entry.ids);
  const value = readValue(entry.value);
  const { page } = entry;
  if (ids.length === 0 || value === null || !isPage(page)) return [];
  return [{ ids, page, value }];
}

function isPage(page: unknown): page is number {
  return typeof page === "number" && Number.isInteger(page) && page >= 0 && page <= MAX_PAGE;
}

function validIds(ids: readonly unknown[]): string[] {
  return ids.filter(isMarkerId).slice(0, MAX_IDS);
}

function isMarkerId(id: unknown): id is string {
  return typeof id === "string" && id.length > 0 && id.length <= MAX_ID_LENGTH && !/\p{Cc}/u.test(id);
}

function readValue(value: unknown): number | null {
  return readWhole(value, -MAX_VALUE, MAX_VALUE);
}

/** Numbers are rounded, and texts of digits read as their number. */
function readWhole(value: unknown, min: number, max: number): number | null {
  const number = typeof value === "string" && /^-?\d+$/.test(value) ? Number(value) : value;
  if (typeof number !== "number" || Number.isNaN(number)) return null;
  // Adding 0 turns a negative zero into a plain one.
  return clamp(Math.round(number), min, max) + 0;
}

function readAffix(value: unknown): string {
  return typeof value === "string" ? replaceControlCharacters(value, "").slice(0, MAX_AFFIX_LENGTH) : "";
}

export function countNumberText(settings: NumberingSettings, value: number): string {
  return settings.prefix + styledNumber(settings, value) + settings.suffix;
}

function styledNumber({ style, digits }: NumberingSettings, value: number): string {
  switch (style) {
    case "Number":
      return (value < 0 ? "-" : "") + String(Math.abs(value)).padStart(digits, "0");
    case "LetterBig":
      return letters(value);
    case "LetterSmall":
      return letters(value).toLowerCase();
    case "RomanBig":
      return roman(value);
    case "RomanSmall":
      return roman(value).toLowerCase();
    case "None":
      return "";
  }
}

/** 1 is A, 26 is Z, 27 is AA, 28 is AB. Page labels differ: they repeat one letter, as PDF files ask. */
function letters(value: number): string {
  if (value <= 0) return String(value);
  let text = "";
  for (let rest = value; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    text = String.fromCharCode(65 + ((rest - 1) % 26)) + text;
  }
  return text;
}

function roman(value: number): string {
  return value < 1 || value > 3999 ? String(value) : romanNumber(value);
}

/** The number of the marker that is placed now, and the counter for the one after it. Numbers that stand there are passed over. */
export function takeNumber(
  settings: NumberingSettings,
  counter: NumberingCounter | null | undefined,
  doc: string,
  page: PageIndex,
  standsThere: StandsThere = () => false,
): { text: string; value: number; counter: NumberingCounter } {
  const current = counterFor(settings, counter, doc);
  const value = freeValue(settings, current, page, standsThere);
  return {
    text: countNumberText(settings, value),
    value,
    counter: withNext(settings, current, page, bounded(value + settings.increment)),
  };
}

export function peekNumberText(
  settings: NumberingSettings,
  counter: NumberingCounter | null | undefined,
  doc: string,
  page: PageIndex,
  standsThere: StandsThere = () => false,
): string {
  return countNumberText(settings, freeValue(settings, counterFor(settings, counter, doc), page, standsThere));
}

/** A counter that begins anew for the drawing of this name. */
export function restartedCounter({ start }: NumberingSettings, doc: string): NumberingCounter {
  return { doc: doc.slice(0, MAX_DOC_LENGTH), next: start, pages: {}, isRestarted: true };
}

/** Whether it counts in the drawing of this name. */
export function isCounterOf(counter: NumberingCounter | null | undefined, doc: string): counter is NumberingCounter {
  // Stored counters keep only the beginning of a long name.
  return counter?.doc === doc.slice(0, MAX_DOC_LENGTH);
}

/** A counter that belongs to another drawing counts for nothing here. */
function counterFor(
  { start }: NumberingSettings,
  counter: NumberingCounter | null | undefined,
  doc: string,
): NumberingCounter {
  return isCounterOf(counter, doc) ? counter : { doc: doc.slice(0, MAX_DOC_LENGTH), next: start, pages: {} };
}

function nextValue({ reset, start }: NumberingSettings, { next, pages }: NumberingCounter, page: PageIndex): number {
  return reset === "Page" ? (pages[page] ?? start) : next;
}

/** The tool may have counted elsewhere meanwhile, or a colleague here. */
function freeValue(
  settings: NumberingSettings,
  counter: NumberingCounter,
  page: PageIndex,
  standsThere: StandsThere,
): number {
  let value = nextValue(settings, counter, page);
  if (counter.isRestarted || settings.style === "None") return value;
  const place = settings.reset === "Page" ? page : null;
  for (let passed = 0; passed < MAX_RUN && standsThere(countNumberText(settings, value), place); passed++) {
    value = bounded(value + settings.increment);
  }
  return value;
}

export function withNext(
  { reset }: NumberingSettings,
  counter: NumberingCounter,
  page: PageIndex,
  next: number,
): NumberingCounter {
  return reset === "Page" ? { ...counter, pages: { ...counter.pages, [page]: next } } : { ...counter, next };
}

export function bounded(value: number): number {
  return clamp(value, -MAX_VALUE, MAX_VALUE);
}

export function withPlaced(counter: NumberingCounter, placed: readonly PlacedMarker[]): NumberingCounter {
  const { placed: _, ...rest } = counter;
  return placed.length > 0 ? { ...rest, placed: placed.slice(-MAX_PLACED) } : rest;
}

export function recordPlaced(
  counter: NumberingCounter,
  ids: readonly string[],
  page: PageIndex,
  value: number,
): NumberingCounter {
  const valid = validIds(ids);
  return valid.length > 0 ? withPlaced(counter, [...(counter.placed ?? []), { ids: valid, page, value }]) : counter;
}

/**
 * The counter after pages were inserted, moved or deleted: `oldToNew` tells where each page now is, null for one that
 * is gone, whose markers are to be taken out before.
 */
export function numberingAfterPageMove(
  counter: NumberingCounter,
  oldToNew: readonly (PageIndex | null)[],
): NumberingCounter {
  const pages = Object.entries(counter.pages).flatMap(([page, next]) => {
    const place = oldToNew[Number(page)] ?? null;
    return place === null ? [] : [[place, next] as const];
  });
  const placed = (counter.placed ?? []).flatMap((marker) => {
    const page = oldToNew[marker.page] ?? null;
    return page === null ? [] : [{ ...marker, page }];
  });
  return withPlaced({ ...counter, pages: Object.fromEntries(pages) }, placed);
}
