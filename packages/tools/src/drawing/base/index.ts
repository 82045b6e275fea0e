export type { DraftingToolOptions } from "./draftingTool";
export type { LabelDisplay } from "./draftLabels";
export * from "./drawingTool";
export * from "./tool";
