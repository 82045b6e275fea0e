/** The comparison that is running, and what people do with it. */
export { closeCompare } from "./closeCompare";
export { changeCompare } from "./comparison";
export { type ChosenIssue, type Issue, isChosenNewer, pairSheets, readIssues } from "./issues";
export * from "./running";
export { saveChangeList } from "./saveChangeList";
export type { SheetFacts } from "./sheetFacts";
