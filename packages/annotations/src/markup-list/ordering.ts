import {
  compareText,
  compareTimes,
  dayKey,
  latestActivity,
  type MarkupListOptions,
  type MarkupListRow,
  type MarkupSortKey,
  markupListPosition,
  STATUS_ORDER,
  statusKey,
  subjectLabel,
  typeItself,
} from "./markupListRow";

type RowComparator = (a: MarkupListRow, b: MarkupListRow) => number;

/** Tells the groups of a sorted list apart. */
export type MarkupGroupKey =
  | { readonly kind: "page"; readonly page: number }
  /** "today", "yesterday", yyyy-mm-dd, or "unknown". */
  | { readonly kind: "day"; readonly day: string }
  | { readonly kind: "status"; readonly status: string }
  | { readonly kind: "author"; readonly author: string }
  | { readonly kind: "type"; readonly type: string }
  | { readonly kind: "colour"; readonly colour: string }
  | { readonly kind: "subject"; readonly subject: string }
  | { readonly kind: "none" };

/**
 * Rows that are equal by the key follow in the order of their places in the document. They are sorted by that first, which
 * takes no time where they stand in it already.
 */
export function sortMarkupRows(
  rows: readonly MarkupListRow[],
  key: MarkupSortKey,
  options: MarkupListOptions = {},
): MarkupListRow[] {
  const sorted = [...rows].sort(key === "number" ? compareCreation : positionComparator(options));
  return key === "position" ? sorted : sorted.sort(keyComparator(key, options));
}

function compareCreation(a: MarkupListRow, b: MarkupListRow): number {
  return compareTimes(a.createdAt, b.createdAt) || compareText(a.id, b.id);
}

function positionComparator({ page }: MarkupListOptions): RowComparator {
  if (!page) return compareUnturned;
  const positions = new Map<MarkupListRow, ReturnType<typeof markupListPosition>>();
  const positionOf = (row: MarkupListRow) => {
    const position = positions.get(row) ?? markupListPosition(row, page?.(row.page));
    positions.set(row, position);
    return position;
  };
  return (a, b) => {
    if (a.page !== b.page) return a.page - b.page;
    const [first, second] = [positionOf(a), positionOf(b)];
    return first.top - second.top || first.left - second.left || compareCreation(a, b);
  };
}

/** Looks nothing up, since long lists are compared a hundred thousand times. */
function compareUnturned(a: MarkupListRow, b: MarkupListRow): number {
  return a.page - b.page || b.rect.y2 - a.rect.y2 || a.rect.x1 - b.rect.x1 || compareCreation(a, b);
}

function keyComparator(key: Exclude<MarkupSortKey, "position">, options: MarkupListOptions): RowComparator {
  const { typeLabel = typeItself, numbers } = options;
  switch (key) {
    case "created":
      return (a, b) => compareTimes(a.createdAt, b.createdAt);
    case "modified":
      return (a, b) => compareTimes(latestActivity(b), latestActivity(a));
    case "status": {
      const place = statusPlace(options.statusOrder);
      return (a, b) => place(statusKey(a.status)) - place(statusKey(b.status));
    }
    case "author":
      return (a, b) => compareText(a.author, b.author);
    case "type":
      return (a, b) => compareText(typeLabel(a.type), typeLabel(b.type));
    case "colour":
      return (a, b) => compareColours(a.colour.toLowerCase(), b.colour.toLowerCase());
    case "subject":
      return (a, b) => compareText(subjectLabel(a, typeLabel), subjectLabel(b, typeLabel));
    case "number": {
      const numberOf = ({ id }: MarkupListRow) => numbers?.get(id) ?? Number.MAX_SAFE_INTEGER;
      return (a, b) => numberOf(a) - numberOf(b);
    }
  }
}

/** Not as texts: "#01a01b" and "#1a001b" hold the same numbers. */
function compareColours(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}

/** The place of a status key in the order; those that it doesn't list come last. */
export function statusPlace(order = STATUS_ORDER): (key: string) => number {
  const keys = order.map((status) => status.toLowerCase());
  return (key) => (keys.includes(key) ? keys.indexOf(key) : keys.length);
}

/** The names of days by quarters of an hour, in which all time zones change the day. */
export type KnownDays = Map<number, string>;
const QUARTER = 15 * 60 * 1000;

export function markupListGroup(
  row: MarkupListRow,
  key: MarkupSortKey,
  now = Date.now(),
  days: KnownDays = new Map(),
): MarkupGroupKey {
  switch (key) {
    case "position":
      return { kind: "page", page: row.page };
    case "created":
      return { kind: "day", day: dayName(row.createdAt, now, days) };
    case "modified":
      return { kind: "day", day: dayName(latestActivity(row), now, days) };
    case "status":
      return { kind: "status", status: statusKey(row.status) };
    case "author":
      return { kind: "author", author: row.author };
    case "type":
      return { kind: "type", type: row.type };
    case "colour":
      return { kind: "colour", colour: row.colour.toLowerCase() };
    case "subject":
      return { kind: "subject", subject: subjectLabel(row) };
    case "number":
      return { kind: "none" };
  }
}

function dayName(time: number | null, now: number, days: KnownDays): string {
  if (time === null || !Number.isFinite(time)) return "unknown";
  const quarter = Math.floor(time / QUARTER);
  const name = days.get(quarter) ?? namedDay(dayKey(time), now);
  days.set(quarter, name);
  return name;
}

function namedDay(day: string, now: number): string {
  if (day === dayKey(now)) return "today";
  const yesterday = new Date(now);
  yesterday.setDate(yesterday.getDate() - 1);
  return day === dayKey(yesterday.getTime()) ? "yesterday" : day;
}
