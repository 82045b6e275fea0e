import type { MarkupRow } from "@app/model/markupRow";
import { ownStatusKeys } from "@app/model/review-statuses/filterStatuses";
import { rowsById } from "@app/model/rowsById";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { filterMarkupRows, groupMarkupRows, numberByCreation } from "@quorvel/annotations/markup-list/listModel";
import { latestActivity, type MarkupListRow, type MarkupSortKey } from "@quorvel/annotations/markup-list/markupListRow";
import type { MarkupGroupKey } from "@quorvel/annotations/markup-list/ordering";
import { sortMarkupRows } from "@quorvel/annotations/markup-list/ordering";
import { MARKUP_TYPE_NAMES, REVIEW_STATUS_NAMES } from "@quorvel/annotations/model/markupRecord";
import { isLegend } from "../legend/legendRows";
import type { CommentFilter } from "./commentPanelStore";

/** How markups become the cards of the comments panel, and in which groups they stand. */

const NO_DATE = "(no date)";

const listRows = new WeakMap<MarkupRow, MarkupListRow>();

/** The row as the list's orders and filters read it. */
export function listRowOf(row: MarkupRow): MarkupListRow {
  const known = listRows.get(row);
  if (known) return known;
  const { top, left } = row.place;
  const listed: MarkupListRow = {
    id: row.id,
    page: row.page - 1,
    rect: { x1: left, y1: -top, x2: left, y2: -top },
    type: row.kind,
    author: row.author,
    createdAt: timeOf(row.created),
    modifiedAt: timeOf(row.modified),
    status: row.status,
    ownStatuses: ownStatusKeys(row),
    colour: row.color.toLowerCase(),
    subject: row.subject,
    contents: row.contents,
    groupTexts: row.props?.members?.map(({ contents }) => contents),
    value: row.measurement?.display ?? "",
    replies: row.replies.map(({ id, author, date, text }) => ({ id, author, createdAt: timeOf(date), text })),
  };
  listRows.set(row, listed);
  return listed;
}

const listsByPlace = new WeakMap<readonly MarkupRow[], readonly MarkupListRow[]>();

/** In the order of their places, with which every other order begins. It is the slowest for thousands. */
export function listedByPlace(rows: readonly MarkupRow[]): readonly MarkupListRow[] {
  const listed = listsByPlace.get(rows) ?? sortMarkupRows(rows.map(listRowOf), "position");
  listsByPlace.set(rows, listed);
  return listed;
}

export function timeOf(date: string): number | null {
  const time = Date.parse(date);
  return Number.isNaN(time) ? null : time;
}

export function typeLabel(type: string): string {
  return Object.hasOwn(MARKUP_TYPE_NAMES, type) ? MARKUP_TYPE_NAMES[type as MarkupRow["kind"]] : type;
}

/** The markups that a comment is about: its own, and the other members of its group. */
export function markupsOfComment({ id, props }: MarkupRow): string[] {
  return [id, ...(props?.members ?? []).map((member) => member.id)];
}

/** How many comments and replies the list has among these ids. A group is one, however many markups of it are new. */
export function countNews(rows: readonly MarkupRow[], unread: ReadonlySet<string>): number {
  if (unread.size === 0) return 0;
  return rows.reduce((sum, row) => {
    const replies = row.replies.filter(({ id }) => unread.has(id)).length;
    return sum + replies + (markupsOfComment(row).some((id) => unread.has(id)) ? 1 : 0);
  }, 0);
}

export interface CommentGroup {
  readonly key: string;
  /** Empty for a list without headings. */
  readonly label: string;
  /** The colour that all of them have, where they stand together for that. */
  readonly colour?: string;
  readonly rows: readonly MarkupRow[];
}

interface GroupingOptions {
  readonly now: number;
  /** What a page is called, by its number from 1. */
  readonly labelOf?: (page: number) => string;
  readonly colourName?: (colour: string) => string;
}

/** The markups that pass the filter, sorted, and cut into groups wherever the heading changes. */
export function groupComments(
  rows: readonly MarkupRow[],
  sort: MarkupSortKey,
  filter: CommentFilter,
  { now, labelOf = String, colourName = (colour) => colour }: GroupingOptions,
): CommentGroup[] {
  const byId = rowsById(rows);
  const numbers = sort === "number" ? numberComments(rows) : undefined;
  return groupMarkupRows(passingRows(rows, filter), sort, { typeLabel, numbers, now }).map(({ key, items }, index) => ({
    key: `${index} ${JSON.stringify(key)}`,
    label: groupLabel(key, labelOf, colourName),
    ...(key.kind === "colour" && { colour: key.colour }),
    rows: items.map(({ id }) => byId.get(id)!),
  }));
}

function passingRows(rows: readonly MarkupRow[], filter: CommentFilter): MarkupListRow[] {
  const passing = filterMarkupRows(listedByPlace(rows), filter, typeLabel);
  if (!filter.withReactions) return passing;
  const byId = rowsById(rows);
  return passing.filter(({ id }) => byId.get(id)?.reactions?.length);
}

/** Whether the filter leaves anything out at all. */
function filtersComments({ text, authors, types, colours, statuses, measuredOnly, ...rest }: CommentFilter): boolean {
  const lists = [authors, types, colours, statuses];
  return text.trim() !== "" || lists.some((list) => list.length > 0) || measuredOnly || rest.withReactions;
}

/** The ids of the markups that the filter leaves out. */
export function leftOutByFilter(rows: readonly MarkupRow[], filter: CommentFilter): Set<string> {
  if (!filtersComments(filter)) return new Set();
  const kept = new Set(passingRows(rows, filter).map(({ id }) => id));
  return new Set(rows.filter(({ id }) => !kept.has(id)).map(({ id }) => id));
}

/** Numbers the markups in the order in which they were made. */
export function numberComments(rows: readonly MarkupRow[]): ReadonlyMap<string, number> {
  return numberByCreation(rows.map(listRowOf));
}

function groupLabel(
  key: MarkupGroupKey,
  labelOf: (page: number) => string,
  colourName: (colour: string) => string,
): string {
  switch (key.kind) {
    case "page": {
      const label = labelOf(key.page + 1);
      return /^\d*$/.test(label) ? `Page ${key.page + 1}` : label;
    }
    case "day":
      return dayLabel(key.day);
    case "status":
      return REVIEW_STATUS_NAMES[key.status as MarkupRow["status"]] ?? "None";
    case "author":
      return key.author || "Unknown author";
    case "type":
      return typeLabel(key.type);
    case "colour":
      return key.colour ? colourName(key.colour) : "No colour";
    case "subject":
      return typeLabel(key.subject);
    case "none":
      return "";
  }
}

function dayLabel(day: string): string {
  if (day === "today") return "Today";
  if (day === "yesterday") return "Yesterday";
  return day === "unknown" ? NO_DATE : dateText(new Date(`${day}T12:00`), { ...DAY, year: "numeric" });
}

const DAY: Intl.DateTimeFormatOptions = { day: "numeric", month: "short" };
const CLOCK: Intl.DateTimeFormatOptions = { hour: "2-digit", minute: "2-digit" };
const formats = new Map<string, Intl.DateTimeFormat>();

function dateText(time: Date, style: Intl.DateTimeFormatOptions): string {
  const key = JSON.stringify(style);
  const format = formats.get(key) ?? new Intl.DateTimeFormat(dateLocale(), style);
  formats.set(key, format);
  return format.format(time);
}

/** The time of today, else the day, with its year where that is another one. */
export function shortTime(time: number | null, now: number): string {
  if (time === null) return NO_DATE;
  const [date, today] = [new Date(time), new Date(now)];
  if (date.toDateString() === today.toDateString()) return dateText(date, CLOCK);
  return dateText(date, date.getFullYear() === today.getFullYear() ? DAY : { ...DAY, year: "numeric" });
}

export function fullTime(time: number | null): string {
  return time === null ? NO_DATE : dateText(new Date(time), { ...DAY, year: "numeric", ...CLOCK });
}

export interface CommentCard {
  readonly title: string;
  /** The measured value. */
  readonly value: string;
  readonly text: string;
  readonly author: string;
  readonly when: string;
  readonly whenFull: string;
  readonly replies: number;
}

export function commentCard(row: MarkupRow, now: number): CommentCard {
  const listed = listRowOf(row);
  const label = typeLabel(row.kind);
  const subject = row.subject.trim();
  // A reply tells nothing of when the comment was made that has no date.
  const time = (listed.createdAt ?? listed.modifiedAt) && latestActivity(listed);
  return {
    title: subject || label,
    value: listed.value,
    text: isLegend(row) ? "" : row.contents.trim(), // a legend's words are those of its table
    author: row.author || "Unknown",
    when: shortTime(time, now),
    whenFull: fullTime(time),
    replies: row.replies.length,
  };
}
