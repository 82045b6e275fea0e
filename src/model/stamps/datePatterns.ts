/**
 * Writes the local date and time of a stamp, by a token pattern if there is one and otherwise in
 * the style of a locale. stampDateText and stampTimeText make that choice; formatDatePattern
 * replaces tokens through a table of writers, while localText asks the platform. Names in patterns
 * are English whatever the locale. getMonth and getDay index the two name lists, so January and
 * Sunday have to stay first.
 */
const MONTHS = [
  "January",
  "February",
  "March",
  "April",
  "May",
  "June",
  "July",
  "August",
  "September",
  "October",
  "November",
  "December",
];
const WEEKDAYS = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

/** Longer tokens stand before the shorter ones that they begin with; text in square brackets is copied. */
const TOKENS = /\[([^\]]*)\]|YYYY|YY|MMMM|MMM|MM|M|dddd|ddd|DD|D|HH|H|hh|h|mm|m|A|a/g;

/**
 * Each token in TOKENS needs an entry here: a match without a writer would throw.
 */
const writers: { readonly [token: string]: (time: Date) => string | number } = {
  YYYY: (time) => time.getFullYear(),
  YY: (time) => twoDigits(time.getFullYear() % 100),
  MMMM: (time) => MONTHS[time.getMonth()],
  MMM: (time) => MONTHS[time.getMonth()].slice(0, 3),
  MM: (time) => twoDigits(time.getMonth() + 1),
  M: (time) => time.getMonth() + 1,
  dddd: (time) => WEEKDAYS[time.getDay()],
  ddd: (time) => WEEKDAYS[time.getDay()].slice(0, 3),
  DD: (time) => twoDigits(time.getDate()),
  D: (time) => time.getDate(),
  HH: (time) => twoDigits(time.getHours()),
  H: (time) => time.getHours(),
  hh: (time) => twoDigits(clockHour(time)),
  h: clockHour,
  mm: (time) => twoDigits(time.getMinutes()),
  m: (time) => time.getMinutes(),
  A: (time) => (time.getHours() < 12 ? "AM" : "PM"),
  a: (time) => (time.getHours() < 12 ? "am" : "pm"),
};

/** Writes a local time by a pattern such as "D MMMM YYYY" or "h:mm A". */
export function formatDatePattern(time: Date, pattern: string): string {
  // The group is undefined for a token but "" for "[]", so ?? matters: with || the empty literal
  // would be looked up as a writer and throw. "[at] H" at 13:34 gives "at 13".
  return pattern.replace(TOKENS, (token, literal?: string) => literal ?? String(writers[token](time)));
}

function twoDigits(value: number): string {
  return String(value).padStart(2, "0");
}

function clockHour(time: Date): number {
  // Midnight and noon both leave 0 and become 12; 13 becomes 1.
  return time.getHours() % 12 || 12;
}

export interface PatternChoice {
  readonly label: string;
  /** Empty to follow the system. */
  readonly pattern: string;
}

const followSystem: PatternChoice = { label: "Follow the system", pattern: "" };

/**
 * The labels are fixed examples, not made from the patterns, so the two must be changed together.
 */
export const dateFormatChoices: readonly PatternChoice[] = [
  followSystem,
  { label: "22/11/2026", pattern: "DD/MM/YYYY" },
  { label: "11/22/2026", pattern: "MM/DD/YYYY" },
  { label: "2026-11-22", pattern: "YYYY-MM-DD" },
  { label: "22 Nov 2026", pattern: "D MMM YYYY" },
  { label: "22 November 2026", pattern: "D MMMM YYYY" },
];

export const timeFormatChoices: readonly PatternChoice[] = [
  followSystem,
  { label: "13:34 (24 hour)", pattern: "HH:mm" },
  { label: "1:34 PM (12 hour)", pattern: "h:mm A" },
];

export type StampClock = "auto" | "12" | "24";

export function stampDateText(time: Date, pattern = "", locale?: string): string {
  if (pattern) return formatDatePattern(time, pattern);
  return localText(time, locale, { day: "2-digit", month: "2-digit", year: "numeric" });
}

export function stampTimeText(time: Date, pattern = "", locale?: string, clock: StampClock = "auto"): string {
  if (pattern) return formatDatePattern(time, pattern);
  // "auto" adds nothing and leaves the cycle to the locale; h23 writes midnight as 00, not 24. A
  // pattern overrides the clock.
  const cycle = { auto: {}, "12": { hour12: true }, "24": { hourCycle: "h23" } } as const;
  return localText(time, locale, { hour: "2-digit", minute: "2-digit", ...cycle[clock] });
}

/** Some browsers report languages that are no locales ("en-US@posix"); the system's own then stands in. */
function localText(time: Date, locale: string | undefined, style: Intl.DateTimeFormatOptions): string {
  try {
    return time.toLocaleString(locale, style);
  } catch {
    return time.toLocaleString(undefined, style);
  }
}
