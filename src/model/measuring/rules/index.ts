export * from "./hiddenMarkups";
export * from "./matchlines";
export * from "./pageRanges";
export * from "./precision";
export * from "./runs";
export * from "./totals";
