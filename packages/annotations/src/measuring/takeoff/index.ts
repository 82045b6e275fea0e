export { csvCell, csvLine } from "./csv";
export * from "./measureOverlay";
export * from "./quantityRows";
export * from "./quantitySummaries";
export * from "./takeoffCsv";
