export { newSetFromRequest, requestNewSet, saveMarkupsAsTools } from "./savingMarkups";
export { clickSavedTool, type ToolUse, toolUse } from "./takingTools";
export * from "./toolEdits";
