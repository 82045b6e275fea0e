import { parseLocalDate } from "@app/model/custom-columns/columnDates";
import { parseIsoDate } from "@app/model/custom-columns/columnText";
import { parseTypedNumber } from "@app/model/custom-columns/columnValues";
import { dateLocale } from "../model/stamps/dateLocale";

/**
 * Spreadsheets write what they take for a number, a truth value, an amount, a time or a day in their own way: door 007
 * as 7, 123456789012 as 1.23457E+11, 1/2 as 2-Jan, and 2026-03-05 as 05/03/2026. In older encodings they save a
 * question mark for letters that those lack. The other way round somebody typed it.
 */
export function isRewritten(text: string, present: string): boolean {
  if (/^(TRUE|FALSE)$/.test(text)) return present.toUpperCase() === text;
  if (hasLostLetters(text, present)) return true;
  const number = parseTypedNumber(present);
  if (number !== null && (text === String(number) || isShortened(text, number))) return true;
  const day = parseIsoDate(present);
  if (day !== null) return parseLocalDate(text, dateLocale()) === day;
  return isSameAmount(text, present) || isSameTime(text, present) || isCompletedDay(text, present);
}

function isShortened(text: string, number: number): boolean {
  const power = /^-?\d(?:\.(\d{1,15}))?E[+-]\d+$/.exec(text);
  return power !== null && Number(text) === Number(number.toExponential(power[1]?.length ?? 0));
}

function hasLostLetters(text: string, present: string): boolean {
  if (text === present.replaceAll("\t", "")) return true;
  const isLike = (was: readonly string[], is: readonly string[]) =>
    was.length === is.length && was.every((letter, at) => is[at] === letter || (is[at] === "?" && letter > "\x7f"));
  // Some write one question mark for 💧, some two.
  return text.includes("?") && (isLike([...present], [...text]) || isLike(present.split(""), text.split("")));
}

/** "(5)" and -5, "10%" and "10.00%", "€ 5" and "5.00 €"; also a number with more digits than spreadsheets keep. */
function isSameAmount(text: string, present: string): boolean {
  const [is, was] = [text, present].map((amount) => {
    const sign = /\p{Sc}|%/u.exec(amount)?.[0] ?? "";
    const bare = amount.replace(sign, "").trim();
    const number = parseTypedNumber(bare.replace(/^\((.+)\)$/, "-$1"));
    return number === null ? null : `${sign}${number.toPrecision(15)}`;
  });
  // With zeros in front it isn't a spreadsheet's.
  return is !== null && is === was && !/^\D*0\d/.test(text);
}

const CURRENCY = /\p{Sc}|\?|\b(?:EUR|USD|GBP)\b/u;
const CURRENCY_SIGNS = new Map([
  ...[["EUR", "€"] as const, ["USD", "$"] as const, ["GBP", "£"] as const],
  ["?", ""], // what older encodings make of a sign that they lack
]);

/**
 * "1,234" and 1.234 or 1234, "EUR 5" and "5,00 €" or "5,00 ?": where a decimal comma is usual, spreadsheets take texts for
 * other numbers than their writers did. Nobody can tell that from a small change by hand.
 */
export function maySayTheSame(text: string, present: string): boolean {
  const [is, was] = [amountOf(text), amountOf(present)];
  return (is.sign === "" || is.sign === was.sign) && is.numbers.some((number) => was.numbers.includes(number));
}

interface Amount {
  readonly sign: string;
  readonly numbers: readonly number[];
}

function amountOf(text: string): Amount {
  const sign = CURRENCY.exec(text)?.[0] ?? "";
  return { sign: CURRENCY_SIGNS.get(sign) ?? sign, numbers: numbersIn(text.replace(sign, "").trim()) };
}

/** What a number means with a decimal point, and what with a decimal comma. With zeros in front it is a text. */
function numbersIn(text: string): number[] {
  const swapped = text.replace(/[.,]/g, (mark) => (mark === "." ? "," : "."));
  return [text, swapped].flatMap((number) =>
    /^[-+]?(?:0|[1-9]\d*|[1-9]\d{0,2}(?:,\d{3})+)(?:\.\d+)?$/.test(number) ? Number(number.replaceAll(",", "")) : [],
  );
}

/** "12:30" and "12:30:00 PM". */
function isSameTime(text: string, present: string): boolean {
  const [is, was] = [text, present].map((time) => {
    const [, hour, minute, second = "0", half] =
      /^(\d{1,2}):(\d\d)(?::(\d\d))?(?:\s*([ap])\.?m\.?)?$/i.exec(time) ?? [];
    if (!hour) return null;
    const hours = half ? (Number(hour) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour);
    return (hours * 60 + Number(minute)) * 60 + Number(second);
  });
  return is !== null && is === was;
}

const MONTHS = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];

/** "1/2" and "2-Jan" or "01/02/26", "May 2026" and "May-26". */
function isCompletedDay(text: string, present: string): boolean {
  const was = partsOfDay(present);
  const is = partsOfDay(text);
  if (was?.length !== 2 || !is || (is.length === 2 && !/\p{L}/u.test(text))) return false;
  for (const part of was) {
    const at = is.indexOf(part);
    if (at < 0) return false;
    is.splice(at, 1);
  }
  // Where no year was written, it is taken for this one, and a month for its first day.
  return is.every((added) => added === 1 || added === new Date().getFullYear() % 100);
}

function partsOfDay(text: string): number[] | null {
  const parts = text.toLowerCase().split(/[-/., ]+/);
  const numbers = parts.map((part) => {
    if (/^\d{1,2}$|^20\d\d$/.test(part)) return Number(part) % 100;
    return /^[a-z]{3,9}$/.test(part) ? MONTHS.indexOf(part.slice(0, 3)) + 1 : 0;
  });
  return numbers.length <= 3 && numbers.every((number) => number > 0) ? numbers : null;
}
