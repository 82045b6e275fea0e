export * from "./caretPlacement";
export * from "./cloudPlusTool";
export * from "./freeTextTool";
export * from "./iconTools";
export * from "./redactTool";
export * from "./stampTool";
export * from "./textMarkupTools";
export type { ToolText } from "./toolText";
