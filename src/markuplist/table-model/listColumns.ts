import { formatIsoDate } from "@app/model/custom-columns/columnText";
import type { MarkupMeasurement, MarkupRow } from "@app/model/markupRow";
import { colourName } from "@app/model/measuring/quantity-units/colourNames";
import { unitDimension } from "@app/model/measuring/quantity-units/unitRules";
import { dayOfRow } from "@quorvel/annotations/markup-list/markupListRow";
import { MARKUP_TYPE_NAMES, statusText } from "@quorvel/annotations/model/markupRecord";

/** The markup list's built-in columns in the order in which they always stand. */
export const MARKUP_LIST_COLUMNS = [
  { id: "kind", heading: "Type", numeric: false },
  { id: "comment", heading: "Comment", numeric: false },
  { id: "subject", heading: "Subject", numeric: false },
  { id: "page", heading: "Page", numeric: true },
  { id: "author", heading: "Author", numeric: false },
  { id: "date", heading: "Date", numeric: false },
  { id: "status", heading: "Status", numeric: false },
  { id: "layer", heading: "Layer", numeric: false },
  { id: "color", heading: "Colour", numeric: false },
  { id: "value", heading: "Measured", numeric: true },
  { id: "replies", heading: "Replies", numeric: true },
  { id: "reactions", heading: "Reactions", numeric: true },
] as const;

export type ListColumn = (typeof MARKUP_LIST_COLUMNS)[number];
export type ListColumnId = ListColumn["id"];

export const ALWAYS_SHOWN_COLUMNS: ReadonlySet<ListColumnId> = new Set(["kind", "status"]);

const columnIds = new Set<unknown>(MARKUP_LIST_COLUMNS.map(({ id }) => id));

export function isListColumnId(value: unknown): value is ListColumnId {
  return columnIds.has(value);
}

const cellTexts: { readonly [column in ListColumnId]: (row: MarkupRow) => string } = {
  kind: ({ kind }) => MARKUP_TYPE_NAMES[kind],
  // What a measured markup says itself stands in a column of its own.
  comment: ({ measurement, contents }) =>
    contents === measurement?.display ? "" : contents.replace(/\s+/g, " ").trim(),
  subject: ({ subject }) => subject,
  page: ({ page }) => String(page),
  author: ({ author }) => author,
  date: ({ created }) => dayOfRow(created),
  status: statusText,
  layer: ({ layer }) => layer,
  color: ({ color }) => colourName(color),
  value: ({ measurement }) => measurement?.display ?? "",
  replies: ({ replies }) => countOrNothing(replies.length),
  reactions: ({ reactions = [] }) => countOrNothing(reactions.length),
};

function countOrNothing(count: number): string {
  return count > 0 ? String(count) : "";
}

export function listCellText(row: MarkupRow, column: ListColumnId): string {
  return cellTexts[column](row);
}

/** A day is written thousands of times, and finding out how takes a while. */
const writtenDays = new Map<string, string>();
const MAX_WRITTEN_DAYS = 5000;

/** The day on which the markup was made, as the page shows dates. */
export function shownDate(row: MarkupRow): string {
  const day = listCellText(row, "date");
  const known = writtenDays.get(day);
  if (known !== undefined) return known;
  const written = formatIsoDate(day) || day;
  if (writtenDays.size >= MAX_WRITTEN_DAYS) writtenDays.clear();
  writtenDays.set(day, written);
  return written;
}

/** What the list is sorted by: numbers among themselves, everything else as text. */
export function listSortKey(row: MarkupRow, column: ListColumnId): number | string {
  switch (column) {
    case "page":
      return row.page;
    case "date":
      return row.created;
    case "value":
      return row.measurement ? sizeOf(row.measurement) : Number.POSITIVE_INFINITY;
    case "replies":
      return row.replies.length;
    case "reactions":
      return row.reactions?.length ?? 0;
    default:
      return listCellText(row, column).toLowerCase();
  }
}

/** In metres, so that 9 feet come before 5 metres. */
function sizeOf({ value, unit }: MarkupMeasurement): number {
  return value * (unitDimension(unit)?.size ?? 1);
}

const searchTexts = new WeakMap<MarkupRow, string>();

/** Everything that a markup and its group say, in lower case: all its cells, the comments and the replies. */
export function searchTextOf(row: MarkupRow): string {
  const known = searchTexts.get(row);
  if (known !== undefined) return known;
  const cells = MARKUP_LIST_COLUMNS.map(({ id }) => listCellText(row, id));
  const others = [
    ...(row.props?.members ?? []).map(({ contents }) => contents),
    ...row.replies.map(({ text }) => text),
  ];
  const text = [...cells, row.contents, ...others].join("\n").toLowerCase();
  searchTexts.set(row, text);
  return text;
}
