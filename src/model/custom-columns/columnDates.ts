import { dayFormat, parseIsoDate } from "./columnText";

type DayPart = "day" | "month" | "year";

export interface DateOrder {
  readonly parts: readonly DayPart[];
  readonly separator: string;
}

const DEFAULT_ORDER: DateOrder = { parts: ["day", "month", "year"], separator: "/" };
const PATTERNS = { day: "dd", month: "mm", year: "yyyy" } as const;
const MAX_TYPED_LENGTH = 20;
/** Some scripts mark the reading direction beside the separators. */
const DIRECTION_MARKS = /[\u061c\u200e\u200f]/g;
/** A separator may have a blank behind it, and the year a short word: "22. 11. 2026" and "22.11.2026 г." are locales' own forms. */
const TYPED_DAY = /^(\d{1,4})\D\s?(\d{1,4})\D\s?(\d{1,4})(?:\D|\s\p{L}\.)?$/u;

/** How the locale writes a day in figures. */
function dateOrderOf(locale: string | undefined): DateOrder {
  const sample = dayFormat(locale)?.formatToParts(new Date("2026-11-22")) ?? [];
  const parts = sample.map(({ type }) => type).filter((type): type is DayPart => Object.hasOwn(PATTERNS, type));
  if (new Set(parts).size !== 3) return DEFAULT_ORDER;
  const first = sample.findIndex(({ type }) => type === parts[0]);
  const separator = sample[first + 1].value.replace(DIRECTION_MARKS, "");
  return { parts, separator };
}

/** The hint of a date field: "dd/mm/yyyy". */
export function datePatternOf(locale: string | undefined): string {
  const { parts, separator } = dateOrderOf(locale);
  return parts.map((part) => PATTERNS[part]).join(separator);
}

/** Reads yyyy-mm-dd, or a day in the locale's order; gives yyyy-mm-dd. */
export function parseLocalDate(text: string, locale: string | undefined): string | null {
  const typed = text.replace(DIRECTION_MARKS, "").trim();
  if (typed.length > MAX_TYPED_LENGTH) return null;
  const iso = parseIsoDate(typed);
  if (iso) return iso;
  const groups = TYPED_DAY.exec(typed)?.slice(1);
  if (!groups) return null;
  const { parts } = dateOrderOf(locale);
  const [year, month, day] = (["year", "month", "day"] as const).map((part) => groups[parts.indexOf(part)]);
  if (year.length !== 4 || month.length > 2 || day.length > 2) return null;
  return parseIsoDate(`${year}-${month.padStart(2, "0")}-${day.padStart(2, "0")}`);
}
