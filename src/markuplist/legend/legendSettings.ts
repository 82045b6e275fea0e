import type { PageNumber } from "@quorvel/core/pageCounting";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/** The columns of a legend beside the names, in the order in which they are shown. */
export const legendColumnLabels = { count: "Count", length: "Length", area: "Area", total: "Total" } as const;

export type LegendColumn = keyof typeof legendColumnLabels;

export interface LegendSettings {
  readonly scope: "page" | "file" | "set";
  readonly page: PageNumber;
  readonly columns: readonly LegendColumn[];
  readonly sort: "name" | "total";
  /** The keys of rows that are left out. */
  readonly off: readonly string[];
  /** The hash of what was drawn last; empty before. */
  readonly hash: string;
}

export const DEFAULT_LEGEND_SETTINGS: LegendSettings = Object.freeze({
  scope: "page",
  page: 1,
  columns: Object.freeze(["count", "total"] as const),
  sort: "name",
  off: Object.freeze([]),
  hash: "",
});

const LIMITS = { text: 100_000, page: 100_000, off: 500, rowKey: 120, hash: 20 } as const;

/** Reads what a legend markup keeps; null for a value that holds no settings. */
export function readLegendSettings(stored: unknown): LegendSettings | null {
  const record = typeof stored === "string" ? parseSettings(stored) : stored;
  if (!isPlainObject(record)) return null;
  const { scope, page, columns, sort, off, hash } = record;
  const known = listOf(columns).filter(isLegendColumn);
  return {
    scope: scope === "file" || scope === "set" ? scope : "page",
    page: isPageNumber(page) ? page : DEFAULT_LEGEND_SETTINGS.page,
    columns: known.length > 0 ? [...new Set(known)] : DEFAULT_LEGEND_SETTINGS.columns,
    sort: sort === "total" ? "total" : "name",
    off: listOf(off).filter(isRowKey).slice(0, LIMITS.off),
    hash: typeof hash === "string" ? hash.slice(0, LIMITS.hash) : "",
  };
}

function parseSettings(text: string): unknown {
  return text.length > LIMITS.text ? null : parseJson(text);
}

function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

function isLegendColumn(value: unknown): value is LegendColumn {
  return typeof value === "string" && Object.hasOwn(legendColumnLabels, value);
}

function isRowKey(value: unknown): value is string {
  return typeof value === "string" && value.length <= LIMITS.rowKey;
}

function isPageNumber(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= LIMITS.page;
}

/** The text that a legend markup keeps. More rows that are left out would make it too long to be read again. */
export function writeLegendSettings({ scope, page, columns, sort, off }: LegendSettings, hash: string): string {
  return JSON.stringify({ scope, page, columns, sort, off: off.slice(0, LIMITS.off), hash });
}

export function shownColumns({ columns }: LegendSettings): LegendColumn[] {
  return Object.keys(legendColumnLabels)
    .filter(isLegendColumn)
    .filter((column) => columns.includes(column));
}
