/*
 * Gathers the shares of all items into rows by zone and subject, and writes them out.
 * zoneSummaryRows adds up and sorts, and zoneSummaryCsv makes a table of its rows. zoneShareText
 * needs neither: it tells in one line how a single item is parted.
 */
import { TOTAL_COLUMNS } from "@app/model/measuring/csvExport";
import { measureLabelNames } from "@app/model/measuring/rules/totals";
import { csvTable } from "@quorvel/annotations/measuring/takeoff/csv";
import { compareNames } from "../compareNames";
import type { ZoneInfo, ZoneShareResult, ZoneShares, ZoneSummaryRow } from "./zoneInfo";

const NO_ZONE = "No zone";
const measureOrder: readonly string[] = measureLabelNames;

/** What each zone holds, subject by subject; last what lies in none. */
export function zoneSummaryRows({ zones, items }: Pick<ZoneShares, "zones" | "items">): readonly ZoneSummaryRow[] {
  const names = new Map(zones.map(({ id, name }) => [id, name]));
  const rows = new Map<string, { -readonly [key in keyof ZoneSummaryRow]: ZoneSummaryRow[key] }>();
  for (const { item, shares, none } of items) {
    const { page, subject, measureLabel, scale, unit } = item;
    if (measureLabel === "Angle") continue;
    // The rest goes through the same steps as the shares, under a null id. If it is zero, the
    // check below keeps it from making a row.
    for (const { zoneId, value } of [...shares, { zoneId: null, value: none }]) {
      if (!value || !Number.isFinite(value)) continue;
      // As JSON the fields can't run into each other, and a null zone differs from one with the id
      // "null".
      const key = JSON.stringify([zoneId, subject, measureLabel, scale, unit]);
      const row = rows.get(key);
      if (row) {
        // An item parted between two zones counts once in each, so the counts of all rows can add
        // up to more than there are items.
        row.count++;
        row.total += value;
      } else {
        const zone = zoneId === null ? NO_ZONE : (names.get(zoneId) ?? "Zone");
        rows.set(key, { zone, zoneId, page, subject, measureLabel, scale, unit, count: 1, total: value });
      }
    }
  }
  return [...rows.values()].sort(compareRows);
}

/**
 * Rows in no zone come last whatever their page. The page is that of the item that opened the row.
 * A label that isn't in measureOrder gets -1 and so comes before the known ones.
 */
function compareRows(a: ZoneSummaryRow, b: ZoneSummaryRow): number {
  const place = ({ measureLabel }: ZoneSummaryRow) => measureOrder.indexOf(measureLabel);
  return (
    Number(a.zoneId === null) - Number(b.zoneId === null) ||
    a.page - b.page ||
    compareNames(a.zone, b.zone) ||
    compareNames(a.subject, b.subject) ||
    place(a) - place(b) ||
    compareNames(a.unit, b.unit)
  );
}

export function zoneSummaryCsv(rows: readonly ZoneSummaryRow[]): string {
  return csvTable([["Zone", ({ zone }) => zone], ...TOTAL_COLUMNS], rows);
}

/** "1 Hall 12.5, No zone 3.0" */
export function zoneShareText(
  { shares, none }: ZoneShareResult,
  zones: readonly ZoneInfo[],
  format: (value: number) => string,
): string {
  const nameOf = (id: string) => zones.find((zone) => zone.id === id)?.name ?? "Zone";
  const texts = shares.map(({ zoneId, value }) => `${nameOf(zoneId)} ${format(value)}`);
  return [...texts, ...(none > 0 ? [`${NO_ZONE} ${format(none)}`] : [])].join(", ");
}
