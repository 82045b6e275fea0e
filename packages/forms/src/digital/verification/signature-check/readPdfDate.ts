const PDF_DATE =
  /^(?:D:)?(\d{4})(?:(\d{2})(?:(\d{2})(?:(\d{2})(?:(\d{2})(?:(\d{2}))?)?)?)?)?(?:([Zz+-])(?:(\d{2})'?(?:(\d{2})'?)?)?)?/;

/** A date such as "D:20240102120000+02'00'" in milliseconds; null for anything else. What is left out counts as its start. */
export function readSigningDate(text: string | null): number | null {
  const match = PDF_DATE.exec(text?.trim() ?? "");
  if (!match) return null;
  const [, year, month = "1", day = "1", hour = "0", minute = "0", second = "0", zone, hours = "0", minutes = "0"] =
    match;
  const date = new Date(0);
  date.setUTCFullYear(Number(year), Number(month) - 1, Number(day));
  date.setUTCHours(Number(hour), Number(minute), Number(second));
  const offset = (Number(hours) * 60 + Number(minutes)) * 60_000;
  return date.getTime() - (zone === "+" ? offset : zone === "-" ? -offset : 0);
}
