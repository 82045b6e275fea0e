export {
  type MeasureChoice,
  newSavedToolId,
  type PresetColumn,
  readSavedTool,
  type SavedTool,
} from "./savedTool";
export * from "./savedToolStorage";
export * from "./toolLinks";
export * from "./toolScales";
export * from "./toolSetFile";
export * from "./toolStyle";
export * from "./toolStyleStorage";
