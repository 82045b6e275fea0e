import { normaliseLineBreaks } from "@quorvel/annotations/rich-text/lineBreaks";
import { parseIsoDate, parseLocalDate } from "../model/columns/columnStore";
import { parseTypedNumber } from "../model/columns/columnValues";
import { dateLocale } from "../model/stamps/dateLocale";

/** What stands for a character that was saved in another encoding. */
export const UNREADABLE = "\ufffd";

/** The text as every program keeps it: NULs, line ends and halves of characters don't outlive a file. */
export function plainCellText(text: string): string {
  return normaliseLineBreaks(text.replaceAll("\0", "")).replace(/\p{Cs}/gu, UNREADABLE);
}

export function trimmedText(text: string): string {
  return plainCellText(text).trim();
}

/**
 * Spreadsheets write what they take for a number, a truth value or a day in their own way: door 007 as 7, 123456789012
 * as 1.23457E+11, and 2026-03-05 as 05/03/2026. The other way round somebody typed it.
 */
export function isRewritten(text: string, present: string): boolean {
  if (/^(TRUE|FALSE)$/.test(text)) return present.toUpperCase() === text;
  const number = parseTypedNumber(present);
  if (number !== null) return text === String(number) || isShortened(text, number);
  const day = parseIsoDate(present);
  return day !== null && parseLocalDate(text, dateLocale()) === day;
}

function isShortened(text: string, number: number): boolean {
  const power = /^-?\d(?:\.(\d{1,15}))?E\+\d+$/.exec(text);
  return power !== null && Number(text) === Number(number.toExponential(power[1]?.length ?? 0));
}
