/** The time that a PDF date tells. */
export function wholeSeconds(time: number): number {
  return Math.round(time / 1000) * 1000;
}

/** "D:20240102030405+05'30'"; the offset is in minutes east of UTC, by default that of this place at that time. */
export function formatPdfDate(time: number, offsetMinutes = -new Date(time).getTimezoneOffset()): string {
  if (!Number.isFinite(time)) throw new RangeError(`formatPdfDate: not a finite time: ${time}`);
  const offset = Math.round(offsetMinutes);
  const shown = new Date(wholeSeconds(time) + offset * 60_000);
  const fields = [
    shown.getUTCMonth() + 1,
    shown.getUTCDate(),
    shown.getUTCHours(),
    shown.getUTCMinutes(),
    shown.getUTCSeconds(),
  ];
  return `D:${padded(shown.getUTCFullYear(), 4)}${fields.map((field) => padded(field)).join("")}${zoneText(offset)}`;
}

function zoneText(offset: number): string {
  if (offset === 0) return "Z";
  const minutes = Math.abs(offset);
  return `${offset < 0 ? "-" : "+"}${padded(Math.floor(minutes / 60))}'${padded(minutes % 60)}'`;
}

function padded(value: number, length = 2): string {
  return String(Math.abs(value)).padStart(length, "0");
}
