export { type DraftLabelContext, type DraftLabelHook, setDraftLabelHook } from "../labelledDraft";
export * from "./areaTools";
export * from "./labelledTools";
export * from "./runTools";
