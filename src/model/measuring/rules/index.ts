export { runDataKey } from "@quorvel/annotations/model/dataKeys";
export * from "./hiddenMarkups";
export * from "./matchlines";
export * from "./pageRanges";
export * from "./precision";
export * from "./runRef";
export * from "./runs";
export * from "./totals";
