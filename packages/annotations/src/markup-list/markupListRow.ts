import { parseHexColour } from "@quorvel/core/geometry/colour";
import type { PageView, Rect } from "@quorvel/core/geometry/geometry";
import { pageToViewMatrix } from "@quorvel/core/geometry/page";
import { transformRect } from "@quorvel/core/geometry/rect";

/** A markup in a list that can be searched, filtered, sorted and grouped. */
export interface MarkupListRow {
  readonly id: string;
  /** Counted from 0. */
  readonly page: number;
  /** In page space. */
  readonly rect: Rect;
  readonly type: string;
  readonly author: string;
  /** Milliseconds since 1970 (UTC). */
  readonly createdAt: number | null;
  readonly modifiedAt: number | null;
  readonly status: string | null;
  /** Those beside it, from people's own sets. */
  readonly ownStatuses?: readonly string[];
  /** "#rrggbb" in lower case; any other text is only equal to itself. */
  readonly colour: string;
  readonly subject: string;
  readonly contents: string;
  /** What the others of its group say, as the text in a numbered tag does. */
  readonly groupTexts?: readonly string[];
  /** The measurement as it is shown; empty for markups that measure nothing. */
  readonly value: string;
  readonly replies: readonly MarkupListReply[];
}

export interface MarkupListReply {
  readonly id: string;
  readonly author: string;
  readonly createdAt: number | null;
  readonly text: string;
}

/** A row passes when all parts hold; an empty part holds for every row. */
export interface MarkupListFilter {
  /** Words that must all occur. */
  readonly text: string;
  readonly authors: readonly string[];
  /** An author also passes the rows that they replied to. */
  readonly includeReplies: boolean;
  readonly types: readonly string[];
  readonly colours: readonly string[];
  readonly statuses: readonly string[];
  readonly measuredOnly: boolean;
}

export type MarkupSortKey =
  "position" | "created" | "modified" | "status" | "author" | "type" | "colour" | "subject" | "number";

/** Gives the shown name of a markup kind. */
export type TypeLabel = (type: string) => string;

export interface MarkupListOptions {
  readonly statusOrder?: readonly string[];
  readonly typeLabel?: TypeLabel;
  /** How a page is shown, so that rotated pages sort as they are read. */
  readonly page?: (page: number) => ListedPage | null | undefined;
  /** The number of each markup, by id. */
  readonly numbers?: ReadonlyMap<string, number>;
  /** The current time. */
  readonly now?: number;
}

export type ListedPage = Pick<PageView, "box" | "rotation">;

export const EMPTY_MARKUP_FILTER: MarkupListFilter = Object.freeze({
  text: "",
  authors: Object.freeze([]),
  includeReplies: true,
  types: Object.freeze([]),
  colours: Object.freeze([]),
  statuses: Object.freeze([]),
  measuredOnly: false,
});

export const STATUS_ORDER: readonly string[] = Object.freeze([
  "none",
  "open",
  "accepted",
  "rejected",
  "cancelled",
  "completed",
]);

/** The largest squared distance of two colours, in steps of red, green and blue, that pass as the same. */
const COLOUR_MATCH_DISTANCE = 432;

export function typeItself(type: string): string {
  return type;
}

/** When anything last happened to the markup; null when no time is known. */
export function latestActivity({ createdAt, modifiedAt, replies }: MarkupListRow): number | null {
  const times = [createdAt, modifiedAt, ...replies.map((reply) => reply.createdAt)];
  const known = times.filter((time) => time !== null && Number.isFinite(time)) as number[];
  return known.length > 0 ? known.reduce((latest, time) => Math.max(latest, time)) : null;
}

/** Where a row stands on its page, the topmost and leftmost first; without the page's view, as if it weren't turned. */
export function markupListPosition(
  { rect }: Pick<MarkupListRow, "rect">,
  page?: ListedPage | null,
): { readonly top: number; readonly left: number } {
  if (!page) return { top: -rect.y2, left: rect.x1 };
  const { box, rotation } = page;
  const shown = transformRect(pageToViewMatrix({ box, rotation, zoom: 1, offsetX: 0, offsetY: 0 }), rect);
  return { top: shown.y1, left: shown.x1 };
}

let collator: Intl.Collator | undefined;

/** By the user's language, without regard to case and accents; item 2 comes before item 10. */
export function compareText(a: string, b: string): number {
  collator ??= new Intl.Collator(undefined, { sensitivity: "base", numeric: true });
  return collator.compare(a, b);
}

/** A missing time comes before all others. */
export function compareTimes(a: number | null, b: number | null): number {
  if (a === b) return 0;
  return (a ?? Number.NEGATIVE_INFINITY) - (b ?? Number.NEGATIVE_INFINITY);
}

export function subjectLabel({ subject, type }: MarkupListRow, typeLabel: TypeLabel = typeItself): string {
  return subject.trim() || typeLabel(type);
}

export function statusKey(status: string | null): string {
  return status ? status.toLowerCase() : "none";
}

/** The local calendar day, as yyyy-mm-dd. */
export function dayKey(time: number): string {
  const date = new Date(time);
  const [month, day] = [date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, "0"));
  return `${date.getFullYear()}-${month}-${day}`;
}

/** The local calendar day of a time as rows write it; empty without one. */
export function dayOfRow(written: string): string {
  const time = Date.parse(written);
  return Number.isNaN(time) ? "" : dayKey(time);
}

/** True when nobody would tell the two colours apart in a list. */
export function coloursLookAlike(a: string | null | undefined, b: string | null | undefined): boolean {
  if (!a || !b) return a === b;
  const [first, second] = [parseHexColour(a), parseHexColour(b)];
  if (!first || !second) return a.toLowerCase() === b.toLowerCase();
  const distance = (first.r - second.r) ** 2 + (first.g - second.g) ** 2 + (first.b - second.b) ** 2;
  return distance <= COLOUR_MATCH_DISTANCE;
}

/** What the words of a filter are looked up in. */
export function rowSearchText(row: MarkupListRow, typeLabel: TypeLabel = typeItself): string {
  const { subject, contents, groupTexts = [], value, author, type, replies } = row;
  const replyTexts = replies.flatMap((reply) => [reply.text, reply.author]);
  return [subject, contents, ...groupTexts, value, author, typeLabel(type), ...replyTexts].join("\n").toLowerCase();
}
