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

/** A marker whose text has to be written anew. */
export interface NumberChange {
  readonly ids: readonly string[];
  readonly text: string;
}

export interface Renumbered {
  readonly counter: NumberingCounter;
  readonly changes: readonly NumberChange[];
}

const MAX_VALUE = 1_000_000;
const MAX_INCREMENT = 1000;
const MAX_DIGITS = 6;
const MAX_AFFIX_LENGTH = 24;
const MAX_DOC_LENGTH = 200;
const MAX_PAGES = 2000;
const MAX_PAGE = 999_999;
const MAX_PLACED = 2000;
const MAX_IDS = 16;
const MAX_ID_LENGTH = 80;
const MAX_CANDIDATES = 20_000;
const MAX_CANDIDATE_TEXT = 64;
/** Values that one run looks for on the drawing. */
const MAX_RUN = 2000;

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
  return Object.fromEntries(entries.slice(0, MAX_PAGES));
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

function withNext(
  { reset }: NumberingSettings,
  counter: NumberingCounter,
  page: PageIndex,
  next: number,
): NumberingCounter {
  return reset === "Page" ? { ...counter, pages: { ...counter.pages, [page]: next } } : { ...counter, next };
}

function bounded(value: number): number {
  return clamp(value, -MAX_VALUE, MAX_VALUE);
}

function withPlaced(counter: NumberingCounter, placed: readonly PlacedMarker[]): NumberingCounter {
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

/** Forgets the markers that went and closes up the numbers of those that stay. `removed` brings them back again. */
export function renumberAfterRemoval(
  settings: NumberingSettings,
  counter: NumberingCounter,
  removedIds: Iterable<string>,
): Renumbered & { readonly removed: readonly PlacedMarker[] } {
  const ids = new Set(removedIds);
  const stays = (marker: PlacedMarker) => !ids.has(marker.ids[0]);
  const placed = counter.placed ?? [];
  const removed = placed.filter((marker) => !stays(marker));
  if (removed.length === 0) return { counter, changes: [], removed };

  let result: Renumbered = { counter: withPlaced(counter, placed.filter(stays)), changes: [] };
  if (settings.renumber === false) return { ...result, removed };
  for (const page of groupPages(settings, removed)) {
    const before = groupOfPage(settings, placed, page);
    const { counter: closed, changes } = closeUp(settings, result.counter, before.filter(stays), {
      page,
      first: firstValue(settings, counter, before),
    });
    result = { counter: closed, changes: [...result.changes, ...changes] };
  }
  return { ...result, removed };
}

/** Takes markers that came back into their places in the order; the others make room. */
export function renumberAfterInsert(
  settings: NumberingSettings,
  counter: NumberingCounter,
  entries: readonly PlacedMarker[],
): Renumbered {
  const placed = counter.placed ?? [];
  const known = new Set(placed.map(({ ids }) => ids[0]));
  const restored = entries.filter(({ ids }) => ids.length > 0 && !known.has(ids[0]) && known.add(ids[0]));
  if (restored.length === 0) return { counter, changes: [] };

  let result: Renumbered = { counter: { ...counter, placed: [...placed, ...restored] }, changes: [] };
  if (settings.renumber === false) return { counter: withPlaced(counter, [...placed, ...restored]), changes: [] };
  for (const page of groupPages(settings, restored)) {
    const back = groupOfPage(settings, restored, page);
    const group = insertInOrder(settings, counter, groupOfPage(settings, placed, page), back);
    const first = firstValue(settings, counter, group);
    const { counter: closed, changes } = closeUp(settings, result.counter, group, { page, first, restored: back });
    result = { counter: closed, changes: [...result.changes, ...changes] };
  }
  return result;
}

/** As if each came back by itself, the first number first: those before it have moved the others on already. */
function insertInOrder(
  settings: NumberingSettings,
  counter: NumberingCounter,
  others: readonly PlacedMarker[],
  restored: readonly PlacedMarker[],
): PlacedMarker[] {
  const group = [...others];
  for (const [turn, entry] of restored.entries()) {
    const first = turn === 0 ? 0 : firstValue(settings, counter, group);
    const valueAt = (place: number) => (turn === 0 ? group[place].value : first + place * settings.increment);
    const found = group.findIndex((_, place) => compareValues(settings, valueAt(place), entry.value) >= 0);
    group.splice(found < 0 ? group.length : found, 0, entry);
  }
  return group;
}

/** One page for each group of markers that are numbered together. */
function groupPages({ reset }: NumberingSettings, markers: readonly PlacedMarker[]): Iterable<PageIndex> {
  return reset === "Page" ? new Set(markers.map(({ page }) => page)) : [markers[0].page];
}

/** The markers that are numbered together with those of a page, in the order of their numbers. */
function groupOfPage(settings: NumberingSettings, placed: readonly PlacedMarker[], page: PageIndex): PlacedMarker[] {
  return placed
    .filter((marker) => settings.reset === "Document" || marker.page === page)
    .sort((a, b) => compareValues(settings, a.value, b.value));
}

function compareValues({ increment }: NumberingSettings, a: number, b: number): number {
  return increment < 0 ? b - a : a - b;
}

/**
 * The number at which a group begins. A list that was full has dropped its earliest markers, which still stand on the
 * drawing. While it is long the first listed marker therefore keeps its number.
 */
function firstValue(
  { start }: NumberingSettings,
  { placed = [] }: NumberingCounter,
  group: readonly PlacedMarker[],
): number {
  return placed.length > MAX_PLACED / 2 ? group[0].value : start;
}

/** Numbers a group without gaps. The texts of restored markers are written in any case. */
function closeUp(
  settings: NumberingSettings,
  counter: NumberingCounter,
  group: readonly PlacedMarker[],
  { page, first, restored = [] }: { page: PageIndex; first: number; restored?: readonly PlacedMarker[] },
): Renumbered {
  const valueAt = (position: number) => bounded(first + position * settings.increment);
  const values = new Map(group.map((marker, position) => [marker, valueAt(position)]));
  const renumbered = (marker: PlacedMarker) => {
    const value = values.get(marker) ?? marker.value;
    return value === marker.value ? marker : { ...marker, value };
  };
  const isRestored = new Set(restored);
  const changed = group.filter((marker) => isRestored.has(marker) || renumbered(marker) !== marker);
  return {
    counter: withNext(
      settings,
      withPlaced(counter, (counter.placed ?? []).map(renumbered)),
      page,
      valueAt(group.length),
    ),
    changes: changed.map((marker) => ({ ids: marker.ids, text: countNumberText(settings, renumbered(marker).value) })),
  };
}

/** A markup of the drawing that may carry a number. */
export interface LabelledMarkup {
  readonly id: string;
  /** The root of its group; its own id when it stands alone. */
  readonly root: string;
  readonly page: PageIndex;
  readonly text: string;
}

/**
 * Lists the markers that already carry the texts of this numbering, so that they take part when numbers close up.
 * `others` are the numberings of the other tools: whose texts could be either's belongs to nobody.
 */
export function adoptExistingNumbers(
  settings: NumberingSettings,
  counter: NumberingCounter,
  markups: readonly LabelledMarkup[],
  others: readonly NumberingSettings[] = [],
): NumberingCounter {
  const { enabled, style, increment, reset } = settings;
  if (!enabled || style === "None" || increment === 0) return counter;
  if (others.some((other) => looksLike(other, settings))) return counter;

  const placed = counter.placed ?? [];
  const known = new Set(placed.flatMap(({ ids }) => ids));
  const byText = new Map<string, LabelledMarkup | null>();
  const keyOf = (page: PageIndex, text: string) => (reset === "Page" ? `${page} ${text}` : text);
  for (const markup of markups.slice(0, MAX_CANDIDATES)) {
    if (markup.text === "" || markup.text.length > MAX_CANDIDATE_TEXT) continue;
    if (known.has(markup.id) || known.has(markup.root)) continue;
    const key = keyOf(markup.page, markup.text);
    // Two markups with one text: neither can be told to be the numbered one.
    byText.set(key, byText.has(key) ? null : markup);
  }

  const taken = new Set(placed.map(({ page, value }) => keyOf(page, String(value))));
  const runs = reset === "Page" ? Object.entries(counter.pages).slice(0, MAX_PAGES) : [["0", counter.next] as const];
  const adopted = runs.flatMap(([page, next]) =>
    issuedValues(settings, next).flatMap((value): PlacedMarker[] => {
      const markup = byText.get(keyOf(Number(page), countNumberText(settings, value)));
      if (!markup || taken.has(keyOf(markup.page, String(value)))) return [];
      return [{ ids: [...new Set([markup.root, markup.id])], page: markup.page, value }];
    }),
  );
  return adopted.length > 0 ? withPlaced(counter, [...adopted, ...placed]) : counter;
}

function looksLike(a: NumberingSettings, b: NumberingSettings): boolean {
  return a.prefix === b.prefix && a.suffix === b.suffix && a.style === b.style;
}

function issuedValues({ start, increment }: NumberingSettings, next: number): number[] {
  const count = Math.ceil((next - start) / increment);
  return Array.from({ length: clamp(count, 0, MAX_RUN) }, (_, position) => start + position * increment);
}
