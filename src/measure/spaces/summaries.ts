import { summaryHooks } from "@app/drawings/exporting";
import { readSpaces, scaleInfoOf, spaceQuantityRows } from "./analysis";
import { readZoneShares, zoneSummaryCsv, zoneSummaryRows } from "./zones";

/** Adds the spaces, and what lies in each, to the measurement summary. */
export function offerSpaceSummaries(): void {
  summaryHooks.spaceTotals = async (markups) => {
    return spaceQuantityRows(readSpaces(markups).result, scaleInfoOf);
  };
  summaryHooks.zonesCsv = async (markups) => {
    const shares = readZoneShares(markups);
    return shares.zones.length > 0 ? zoneSummaryCsv(zoneSummaryRows(shares)) : "";
  };
}
