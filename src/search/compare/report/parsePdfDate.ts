const PDF_DATE = /^(?:D:)?(\d{4})(\d\d)?(\d\d)?(\d\d)?(\d\d)?(\d\d)?(?:([Zz+-])(?:(\d\d)'?(\d\d)?'?)?)?/;

/** The time of a PDF's date, in milliseconds; null for another text, and for a date that there isn't. */
export function parsePdfDate(text: string): number | null {
  const match = PDF_DATE.exec(text.trim());
  if (!match) return null;
  const [year, month = 1, day = 1, hours = 0, minutes = 0, seconds = 0] = match
    .slice(1, 7)
    .map((part) => (part === undefined ? undefined : Number(part))) as [number, ...(number | undefined)[]];
  const isDate = month >= 1 && month <= 12 && day >= 1 && day <= 31;
  if (!isDate || hours > 23 || minutes > 59 || seconds > 59) return null;
  const offset = 60 * Number(match[8] ?? 0) + Number(match[9] ?? 0);
  const sign = match[7] === "+" ? 1 : match[7] === "-" ? -1 : 0;
  return Date.UTC(year, month - 1, day, hours, minutes, seconds) - sign * offset * 60_000;
}

const SHORT_DATE = new Intl.DateTimeFormat("en-GB", { day: "numeric", month: "short", year: "numeric" });

/** As in "24 Dec 2026". */
export function shortDate(time: number | Date): string {
  return SHORT_DATE.format(time);
}
