/*
 * Tests rows of a markup list against a filter and counts the choices that a filter can offer. The
 * parts of a filter are joined by "and", while one match is enough within a list such as the
 * types. The facets read authors and statuses through the same helpers as the test, so a choice
 * taken from them finds its rows again. Nothing here changes the rows or keeps state between
 * calls.
 */
import {
  coloursLookAlike,
  compareText,
  type MarkupListFilter,
  type MarkupListOptions,
  type MarkupListRow,
  rowSearchText,
  statusKey,
  type TypeLabel,
  typeItself,
} from "./markupListRow";
import { statusPlace } from "./ordering";

/**
 * An empty list has to be skipped, because a search in it finds nothing and would turn away every
 * row. Types ["line"] with statuses ["open", "none"] pass the lines that are open or have no
 * status.
 */
export function matchesMarkupFilter(
  row: MarkupListRow,
  filter: MarkupListFilter,
  typeLabel: TypeLabel = typeItself,
): boolean {
  const { authors, types, colours, statuses } = filter;
  if (filter.measuredOnly && row.value === "") return false;
  if (types.length > 0 && !types.includes(row.type)) return false;
  if (colours.length > 0 && !colours.some((colour) => coloursLookAlike(colour, row.colour))) return false;
  if (statuses.length > 0 && !statuses.some((status) => hasStatus(row, status))) return false;
  // Names are compared exactly, so "ada" doesn't find "Ada".
  if (authors.length > 0 && !authorsOf(row, filter.includeReplies).some((author) => authors.includes(author))) {
    return false;
  }
  // Comes last because it joins all texts of the row into a new string.
  return hasWords(row, filter.text, typeLabel);
}

/**
 * The row's main status is compared without regard to case, and null answers to "none". Own
 * statuses must match as written: "snag" doesn't find "Snag".
 */
function hasStatus({ status, ownStatuses }: MarkupListRow, wanted: string): boolean {
  return wanted.toLowerCase() === statusKey(status) || ownStatuses?.includes(wanted) === true;
}

/**
 * Words may stand in different fields, in any order, and also match inside longer words.
 */
function hasWords(row: MarkupListRow, text: string, typeLabel: TypeLabel): boolean {
  const words = text.trim().toLowerCase();
  if (words === "") return true;
  const searched = rowSearchText(row, typeLabel);
  return words.split(/\s+/).every((word) => searched.includes(word));
}

/** Each author once. */
function authorsOf({ author, replies }: MarkupListRow, includeReplies: boolean): string[] {
  // Without the set, somebody who replied twice would be counted twice for one row.
  return [...new Set([author, ...(includeReplies ? replies.map((reply) => reply.author) : [])])];
}

/** A choice of a filter, with the number of rows that it would pass. */
export interface MarkupFacet {
  readonly value: string;
  readonly count: number;
}

export interface MarkupFilterFacets {
  readonly authors: readonly MarkupFacet[];
  readonly types: readonly MarkupFacet[];
  readonly statuses: readonly MarkupFacet[];
  readonly colours: readonly MarkupFacet[];
  /** The number of measured rows. */
  readonly measured: number;
}

/** What the rows can be filtered by. */
export function markupFilterFacets(
  rows: readonly MarkupListRow[],
  includeReplies = true,
  { typeLabel = typeItself, statusOrder }: Pick<MarkupListOptions, "typeLabel" | "statusOrder"> = {},
): MarkupFilterFacets {
  // Statuses missing from the order share the last place and, as the sort is stable, stay in the
  // order of their first occurrence.
  const place = statusPlace(statusOrder);
  return {
    authors: countValues(rows.flatMap((row) => authorsOf(row, includeReplies))).sort((a, b) =>
      compareText(a.value, b.value),
    ),
    types: countValues(rows.map(({ type }) => type)).sort((a, b) =>
      compareText(typeLabel(a.value), typeLabel(b.value)),
    ),
    statuses: countValues(
      rows.flatMap(({ status, ownStatuses = [] }) => [statusKey(status), ...new Set(ownStatuses)]),
    ).sort((a, b) => place(a.value) - place(b.value)),
    colours: countColours(rows),
    measured: rows.filter(({ value }) => value !== "").length,
  };
}

/** In the order in which the values first occur. */
function countValues(values: readonly string[]): MarkupFacet[] {
  const counts = new Map<string, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].map(([value, count]) => ({ value, count }));
}

/** A colour counts with the first one that looks the same. */
function countColours(rows: readonly MarkupListRow[]): MarkupFacet[] {
  const seen: string[] = [];
  return countValues(
    rows.map(({ colour }) => {
      // Only the first shade of each entry is compared: "#f30c0c" after "#ff0000" is 3 × 12² = 432
      // away, just within the limit, and counts as "#ff0000".
      const known = seen.find((value) => coloursLookAlike(value, colour));
      if (known !== undefined) return known;
      seen.push(colour.toLowerCase());
      return colour.toLowerCase();
    }),
  );
}
