import { formatNumber } from "@quorvel/measure/units/format";
import { dateLocale } from "../stamps/dateLocale";

/** At most two decimal places; a number that isn't finite shows nothing. */
export function columnNumberText(value: number): string {
  if (!Number.isFinite(value)) return "";
  return Number.isInteger(value) ? String(value) : formatNumber(value, 2);
}

/** The day as yyyy-mm-dd when the text has that form and names a day of the calendar. */
export function parseIsoDate(value: unknown): string | null {
  if (typeof value !== "string") return null;
  const text = value.trim();
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) return null;
  const date = new Date(`${text}T00:00:00Z`);
  // A day like February 31 either fails to parse or runs on into the next month.
  return Number.isNaN(date.getTime()) || date.toISOString().slice(0, 10) !== text ? null : text;
}

/** A stored day as the locale writes it; empty for what is no day. */
export function formatIsoDate(value: unknown, locale = dateLocale()): string {
  const day = parseIsoDate(value);
  if (!day) return "";
  return dayFormat(locale)?.format(new Date(day)) ?? day;
}

const dayFormats = new Map<string | undefined, Intl.DateTimeFormat | null>();

/** Null for a locale that the platform refuses. Every locale counts the years alike, so that typed days read back. */
export function dayFormat(locale: string | undefined): Intl.DateTimeFormat | null {
  const known = dayFormats.get(locale);
  if (known !== undefined) return known;
  const format = makeDayFormat(locale);
  dayFormats.set(locale, format);
  return format;
}

function makeDayFormat(locale: string | undefined): Intl.DateTimeFormat | null {
  const style = { day: "2-digit", month: "2-digit", year: "numeric" } as const;
  try {
    return new Intl.DateTimeFormat(locale, { ...style, timeZone: "UTC", calendar: "gregory", numberingSystem: "latn" });
  } catch {
    return null;
  }
}
