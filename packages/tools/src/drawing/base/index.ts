export type { DraftingToolOptions } from "./draftingTool";
export type { LabelDisplay } from "./draftLabels";
export * from "./drawingTool";
export type { MarkupShift, MovingMarkups } from "./tool";
export * from "./tool";
