import type { PageIndex } from "@quorvel/core/pageCounting";
import { withPlainHyphens } from "@quorvel/core/plainHyphens";
import { digitsOnlyNumber } from "./titleFields";

/** Sheets as other sheets and people refer to them: "A-101", "5/A-501", "a 101 Ground floor plan". */

/** Limits for those who read every page of a drawing. */
export const TITLE_BLOCK_LIMITS = {
  pages: 2000,
  wordsOfPage: 20_000,
  linesOfPage: 3000,
  /** Characters. */
  line: 160,
  tokensOfLine: 24,
  titleWords: 40,
} as const;

const MAX_NUMBER = 40;

/**
 * Wider than the form that title blocks are searched for, since a reference names a sheet on purpose. Other tests for
 * sheet numbers, in `sheetNumbers` and with drawing sets, serve other texts: they are kept apart.
 */
const LETTERS_FIRST = /^[A-Z]{1,4}[-.]?\d{1,5}(?:[.-]\d{1,4}){0,2}[A-Z]?$/;
const PROJECT_FIRST = /^(?=.*[A-Z])\d{3,6}(?:-[A-Z\d]{1,5}){2,5}$/;

/** The key by which sheet numbers are equal however they are written: "a-001" gives "A1". Null for other texts. */
export function normaliseSheetNumber(text: string): string | null {
  if (text.length > MAX_NUMBER) return null;
  const number = withPlainHyphens(text.toUpperCase()).replace(/\s/g, "");
  if (!LETTERS_FIRST.test(number) && !PROJECT_FIRST.test(number)) return null;
  return number.replace(/^([A-Z]+)[-.](?=\d)/, "$1").replace(/(^|\D)0+(?=\d)/g, "$1");
}

/** As `normaliseSheetNumber`, also for numbers without letters: sheets have them, and those that people type. */
export function sheetKey(text: string): string | null {
  return normaliseSheetNumber(text) ?? digitsOnlyNumber(text);
}

export interface NumberedSheet {
  readonly page: PageIndex;
  /** As written. */
  readonly number: string;
  readonly title: string | null;
}

export interface SheetIndex {
  /** By normalised number. */
  readonly byNumber: ReadonlyMap<string, NumberedSheet>;
  /** In page order. */
  readonly sheets: readonly NumberedSheet[];
}

export interface SheetOfPage {
  readonly number: string | null;
  readonly title: string | null;
  /** Whether the user gave the number. */
  readonly named?: boolean;
}

/** Of pages with one number the first is found, but a number that the user gave comes before those that were read. */
export function buildSheetIndex(pages: readonly (SheetOfPage | null)[]): SheetIndex {
  const byNumber = new Map<string, NumberedSheet>();
  const namedKeys = new Set<string>();
  const sheets: NumberedSheet[] = [];
  for (const [page, sheetOfPage] of pages.entries()) {
    const { number = null, title = null, named = false } = sheetOfPage ?? {};
    const key = number === null ? null : sheetKey(number);
    if (number === null || key === null) continue;
    const sheet = { page, number, title };
    sheets.push(sheet);
    if (!byNumber.has(key) || (named && !namedKeys.has(key))) byNumber.set(key, sheet);
    if (named) namedKeys.add(key);
  }
  return { byNumber, sheets };
}

/** Reads a page label such as "A-101 - Ground floor plan" or "A-101: Ground floor plan". */
export function sheetFromPageLabel(label: string): { readonly number: string; readonly title: string | null } | null {
  const text = label.trim().slice(0, TITLE_BLOCK_LIMITS.line);
  const [number] = text.split(/:?\s|:$/, 1);
  if (normaliseSheetNumber(number) === null) return null;
  const title = text
    .slice(number.length)
    .replace(/^[-\u2010-\u2015\u2212:\s]+/, "")
    .trim();
  return { number, title: title || null };
}

const OPENING_MARKS = /^[([{"'<\u2018\u201c]+/;
const CLOSING_MARKS = /[)\]}"'>,.;:!?\u2019\u201d]+$/;
const DETAIL = /^\d{1,3}$/;

/** "5/A-501" and "A-501/5" both name detail 5 on sheet A-501. */
export function splitSheetReference(word: string): { readonly num: string; readonly detail: string | null } {
  if (word.length > TITLE_BLOCK_LIMITS.line) return { num: word, detail: null };
  const num = word.replace(OPENING_MARKS, "").replace(CLOSING_MARKS, "");
  const slash = num.indexOf("/");
  if (slash < 0) return { num, detail: null };
  const [before, after] = [num.slice(0, slash), num.slice(slash + 1)];
  if (DETAIL.test(after)) return { num: before, detail: after };
  return DETAIL.test(before) ? { num: after, detail: before } : { num, detail: null };
}

/** The sheet that a person typed, by its first word. */
export function findTypedSheet(text: string, { byNumber }: SheetIndex): NumberedSheet | null {
  const [word] = text.trim().split(/\s/, 1);
  return byNumber.get(sheetKey(word) ?? "") ?? null;
}

export function sheetDisplayText(sheet: Pick<NumberedSheet, "number" | "title"> | null | undefined): string {
  return sheet ? [sheet.number, sheet.title].filter(Boolean).join(" ") : "";
}
