export * from "./caretPlacement";
export * from "./cloudPlusTool";
export * from "./freeTextTool";
export * from "./iconTools";
export type { PageText } from "./pageText";
export * from "./redactTool";
export * from "./stampTool";
export * from "./textMarkupTools";
