import type { PageIndex } from "@quorvel/core/pageCounting";
import { withPlainHyphens } from "@quorvel/core/plainHyphens";

export type PageTarget =
  { readonly ok: true; readonly page: PageIndex } | { readonly ok: false; readonly reason: string };

/** The page that a person means by a text: a page's own name, which goes first, or its number. */
export function parsePageTarget(text: string, pageCount: number, labels: readonly string[]): PageTarget {
  const typed = text.trim();
  if (!typed) return { ok: false, reason: "Type a page" };
  const nameOf = (label: string) => withPlainHyphens(label).toLowerCase();
  const named = labels.findIndex((label) => nameOf(label) === nameOf(typed));
  if (named >= 0) return { ok: true, page: named };
  if (!/^\d+$/.test(typed)) return { ok: false, reason: "No page has that name" };
  const number = Number(typed);
  if (number < 1 || number > pageCount) return { ok: false, reason: `Pages run 1 to ${pageCount}` };
  return { ok: true, page: number - 1 };
}

/** What a person would type for a page: its number, or its name where the number is another page's name. */
export function pageTargetText(page: PageIndex, labels: readonly string[]): string {
  const number = String(page + 1);
  const leadsThere = (text: string) => {
    const read = parsePageTarget(text, labels.length, labels);
    return read.ok && read.page === page;
  };
  return [number, labels[page] ?? ""].find(leadsThere) ?? number;
}
