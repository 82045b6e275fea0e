import { hiddenMarkupIdSet } from "@app/drawings/exporting/hiddenMarkups";
import { summaryHooks } from "@app/drawings/exporting/summaries";
import { readSpaces } from "./analysis/readSpaces";
import { scaleInfoOf, spaceQuantityRows } from "./analysis/spaceTexts";
import { readZoneShares } from "./zones/readZoneShares";
import { zoneSummaryCsv, zoneSummaryRows } from "./zones/zoneSummary";

/** Adds the spaces, and what lies in each, to the measurement summary. Hidden markups are left out of all of it. */
export function offerSpaceSummaries(): void {
  summaryHooks.spaceTotals = async (markups) => {
    return spaceQuantityRows(readSpaces(markups, hiddenMarkupIdSet()).result, scaleInfoOf);
  };
  summaryHooks.zonesCsv = async (markups) => {
    const shares = readZoneShares(markups, hiddenMarkupIdSet());
    return shares.zones.length > 0 ? zoneSummaryCsv(zoneSummaryRows(shares)) : "";
  };
}
