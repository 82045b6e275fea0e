import { dateLocale } from "@app/model/stamps/dateLocale";

/** The time of day for today, else the day; empty for what is no date. */
export function whenText(date: string | null, now = new Date()): string {
  const time = new Date(date ?? "");
  if (Number.isNaN(time.getTime())) return "";
  if (time.toDateString() === now.toDateString()) return clockText(time);
  return time.toLocaleDateString(dateLocale(), { day: "numeric", month: "short", year: "numeric" });
}

export function clockText(time: Date): string {
  return time.toLocaleTimeString(dateLocale(), { hour: "2-digit", minute: "2-digit" });
}
