export * from "./areaTools";
export { type DraftLabelContext, type DraftLabelHook, setDraftLabelHook } from "./labelledDraft";
export * from "./labelledTools";
export * from "./runTools";
