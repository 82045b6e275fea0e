import { clamp } from "@quorvel/core/geometry/numbers";
import type { PageIndex } from "@quorvel/core/pageCounting";
import {
  bounded,
  countNumberText,
  MAX_COUNTED_PAGES,
  MAX_PLACED,
  MAX_RUN,
  type NumberingCounter,
  type NumberingSettings,
  type PlacedMarker,
  withNext,
  withPlaced,
} from "./numbering";

/** A marker whose text has to be written anew. */
export interface NumberChange {
  readonly ids: readonly string[];
  readonly text: string;
}

export interface Renumbered {
  readonly counter: NumberingCounter;
  readonly changes: readonly NumberChange[];
}

const MAX_CANDIDATES = 20_000;
const MAX_CANDIDATE_TEXT = 64;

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
  const runs =
    reset === "Page" ? Object.entries(counter.pages).slice(0, MAX_COUNTED_PAGES) : [["0", counter.next] as const];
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
