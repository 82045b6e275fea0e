/** Year to second, each only after the one before; then the zone. */
const PDF_DATE_PATTERN =
  /^(?:D:)?(\d{4})(?:(\d\d)(?:(\d\d)(?:(\d\d)(?:(\d\d)(\d\d)?)?)?)?)?(?:[Zz](?:00'?(?:00'?)?)?|([+-])(\d\d)(?:'?:?(\d\d))?'?|')?\s*$/;

const ISO_DATE = /^\d{4}-\d\d-\d\d/;

/** The calendar repeats itself after 400 years; Date.UTC takes the years up to 99 for others. */
const FOUR_CENTURIES = 146_097 * 24 * 3600 * 1000;

/** Reads a PDF date, or an ISO one, into milliseconds since 1970 (UTC); null for anything else. */
export function readPdfDate(text: unknown): number | null {
  if (typeof text !== "string") return null;
  const trimmed = text.trim();
  const match = PDF_DATE_PATTERN.exec(trimmed);
  if (match) return timeOf(match);
  const time = ISO_DATE.test(trimmed) ? Date.parse(trimmed) : Number.NaN;
  return Number.isFinite(time) ? time : null;
}

function timeOf(match: RegExpExecArray): number | null {
  const field = (index: number, missing: number) => (match[index] === undefined ? missing : Number(match[index]));
  const [month, day, hour, minute, second] = [field(2, 1), field(3, 1), field(4, 0), field(5, 0), field(6, 0)];
  const [zoneHours, zoneMinutes] = [field(8, 0), field(9, 0)];
  if (month < 1 || month > 12 || day < 1 || day > 31 || hour > 23 || minute > 59 || second > 59) return null;
  if (zoneHours > 23 || zoneMinutes > 59) return null;
  const time = Date.UTC(field(1, 0) + 400, month - 1, day, hour, minute, second) - FOUR_CENTURIES;
  const offset = (zoneHours * 60 + zoneMinutes) * 60_000;
  return match[7] === "-" ? time + offset : time - offset;
}
