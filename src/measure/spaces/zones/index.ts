export { readZoneShares } from "./readZoneShares";
export type * from "./types";
export { zoneShareText, zoneSummaryCsv, zoneSummaryRows } from "./zoneSummary";
