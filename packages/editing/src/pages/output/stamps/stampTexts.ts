/** Which pages are stamped and what the stamps say. */
import { PagesError } from "../../frame/pagesError";
import { parsePageRange } from "../../sequence/pageRanges";
import { type BatesNumbering, clamped, type StampPages } from "./stampSpec";

export interface MacroContext {
  /** Counted from 1. */
  readonly page: number;
  readonly count: number;
  readonly date: Date;
  readonly bates?: string;
}

const MAX_DIGITS = 15;

/** The numbers, counted from 1, of the pages that are chosen. */
export function stampPageList(
  { range = "", subset = "all" }: StampPages,
  pageCount: number,
  labels: readonly string[] = [],
): number[] {
  const { pages, invalid } = range.trim()
    ? parsePageRange(range, pageCount, labels)
    : { pages: Array.from({ length: pageCount }, (_, index) => index), invalid: [] };
  if (invalid.length > 0) {
    throw new PagesError("range", `These pages are not in the drawing: ${invalid.join(", ")}`);
  }
  const numbers = pages.map((page) => page + 1);
  return subset === "all" ? numbers : numbers.filter((number) => number % 2 === (subset === "odd" ? 1 : 0));
}

/** The number of a chosen page, by its place among these: pages left out leave no gap. */
export function batesNumber({ prefix = "", digits, start, suffix = "" }: BatesNumbering, index: number): string {
  const number = Math.max(0, Math.round(start) || 0) + index;
  return `${prefix}${String(number).padStart(clamped(Math.round(digits), 1, MAX_DIGITS, 1), "0")}${suffix}`;
}

export function expandMacros(text: string, { page, count, date, bates = "" }: MacroContext): string {
  const values: Readonly<Record<string, string>> = {
    "<<1>>": `${page}`,
    "<<n>>": `${count}`,
    "<<date>>": dayText(date),
    "<<bates>>": bates,
  };
  return text.replace(/<<(?:1|n|date|bates)>>/g, (macro) => values[macro]);
}

function dayText(date: Date): string {
  const parts = [date.getDate(), date.getMonth() + 1].map((part) => String(part).padStart(2, "0"));
  return [...parts, date.getFullYear()].join("/");
}
