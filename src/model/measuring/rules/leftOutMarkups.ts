import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";

/** Markups that are hidden in the view stay out of what leaves the drawing, together with the answers to them. */

export const hideMarkupsNote =
  "Hides markups in the view only. Save keeps your markups. Download with markups, Extract pages and print leave them out.";

/** "leave-out-all" holds while the whole view hides its markups. */
export type HideMode = "leave-out" | "leave-out-all";

type HidableMarkup = Pick<Annotation, "id" | "inReplyTo" | "page"> &
  Partial<Pick<Annotation, "replyType">> & { readonly flags: Pick<Annotation["flags"], "hidden"> };

/** `unseen` are those that a layer or a filter keeps off the sheet. */
export function markupsKept<Markup extends HidableMarkup>(
  markups: readonly Markup[],
  mode: HideMode,
  unseen: ReadonlySet<string> = NONE,
): Markup[] {
  if (mode === "leave-out-all") return [];
  const hidden = hiddenIds(markups, unseen);
  return hidden.size === 0 ? [...markups] : withHeads(markups, hidden);
}

/** What is left of a group whose first member is hidden stays together. */
function withHeads<Markup extends HidableMarkup>(markups: readonly Markup[], hidden: ReadonlySet<string>): Markup[] {
  const heirs = new Map<string, string>();
  return markups.flatMap((markup) => {
    const { id, inReplyTo, replyType } = markup;
    if (hidden.has(id)) return [];
    if (replyType !== "group" || inReplyTo === null || !hidden.has(inReplyTo)) return markup;
    const heir = heirs.get(inReplyTo);
    if (heir !== undefined) return { ...markup, inReplyTo: heir };
    heirs.set(inReplyTo, id);
    return { ...markup, inReplyTo: null, replyType: null };
  });
}

const NONE: ReadonlySet<string> = new Set();

/**
 * The markups that are hidden themselves or answer, over any number of answers, a hidden one. Members of a group can be on
 * other layers than its first: each is hidden by itself.
 */
function hiddenIds(markups: readonly HidableMarkup[], unseen: ReadonlySet<string>): Set<string> {
  // Answers aren't drawn on the sheet, and other programs call each of them hidden.
  const isUnseen = (markup: HidableMarkup) => (markup.flags.hidden && !isCommentReply(markup)) || unseen.has(markup.id);
  const byId = new Map(markups.map((markup) => [markup.id, markup]));
  const known = new Map<string, boolean>();
  for (const { id } of markups) {
    const chain = new Set<string>();
    let next = byId.get(id);
    // Answers in a file may go round in a circle.
    while (next && !isUnseen(next) && !known.has(next.id) && !chain.has(next.id)) {
      chain.add(next.id);
      next = next.replyType === "group" ? undefined : byId.get(next.inReplyTo ?? "");
    }
    const isHidden = next !== undefined && (isUnseen(next) || known.get(next.id) === true);
    if (next && isUnseen(next)) known.set(next.id, true);
    for (const link of chain) known.set(link, isHidden);
  }
  return new Set([...known].filter(([, isHidden]) => isHidden).map(([id]) => id));
}

/** How many stay out, on some pages or on all. */
export function countLeftOut(
  markups: readonly HidableMarkup[],
  allHidden: boolean,
  pages?: Iterable<PageIndex> | null,
  unseen?: ReadonlySet<string>,
): number {
  const leftOut = leftOutIds(markups, allHidden, unseen);
  const counted = pages ? new Set(pages) : null;
  return markups.filter(({ id, page }) => leftOut.has(id) && (!counted || counted.has(page))).length;
}

export function leftOutIds(
  markups: readonly HidableMarkup[],
  allHidden: boolean,
  unseen: ReadonlySet<string> = NONE,
): Set<string> {
  return allHidden ? new Set(markups.map(({ id }) => id)) : hiddenIds(markups, unseen);
}

/**
 * Of the markups that are left out those that stay with the person. Others may have some of them already, and get the answers
 * to these as well: people also answer what is hidden on their sheet.
 */
export function untoldIds(
  markups: readonly HidableMarkup[],
  leftOut: ReadonlySet<string>,
  isShared: (id: string) => boolean,
): Set<string> {
  const byId = new Map(markups.map((markup) => [markup.id, markup]));
  const isTold = (markup: HidableMarkup) => {
    const chain = new Set<string>();
    let next: HidableMarkup | undefined = markup;
    while (next && !isShared(next.id) && !chain.has(next.id)) {
      chain.add(next.id);
      next = isCommentReply(next) ? byId.get(next.inReplyTo!) : undefined;
    }
    return next !== undefined && !chain.has(next.id);
  };
  return new Set(markups.filter((markup) => leftOut.has(markup.id) && !isTold(markup)).map(({ id }) => id));
}

interface RowWithReplies {
  readonly id: string;
  readonly replies: readonly { readonly id: string }[];
}

export function leftOutIdsOrAll(
  ids: ReadonlySet<string>,
  rows: readonly { readonly id: string }[],
  allHidden: boolean,
): ReadonlySet<string> {
  return allHidden ? new Set(rows.map(({ id }) => id)) : ids;
}

/**
 * The rows that are left, each with the replies and the measured members of its group that are left. Members of a group
 * whose first markup is hidden have rows of their own.
 */
export function withoutIds<Row extends RowWithReplies & { readonly measuredMembers?: readonly Row[] }>(
  rows: readonly Row[],
  ids: ReadonlySet<string>,
): Row[] {
  if (ids.size === 0) return [...rows];
  return rows.flatMap((row) => {
    const measuredMembers = row.measuredMembers?.filter(({ id }) => !ids.has(id));
    if (ids.has(row.id)) return measuredMembers ?? [];
    const replies = row.replies.filter(({ id }) => !ids.has(id));
    const isWhole = replies.length === row.replies.length && measuredMembers?.length === row.measuredMembers?.length;
    return isWhole ? row : { ...row, replies, ...(measuredMembers && { measuredMembers }) };
  });
}

export function idsWithReplies(rows: readonly RowWithReplies[]): Set<string> {
  return new Set(rows.flatMap(({ id, replies }) => [id, ...replies.map((reply) => reply.id)]));
}

export function hasAddedMarkups(
  before: readonly { readonly id: string }[],
  after: readonly { readonly id: string }[],
): boolean {
  const known = new Set(before.map(({ id }) => id));
  return after.some(({ id }) => !known.has(id));
}
