export { appendSummaryPages } from "./appendSummary";
export { exportMarkupsXml } from "./markupsXml";
