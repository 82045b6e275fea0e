// The hooks stand in ./hooks, which brings in the component framework.
export {
  applyToolColumns,
  currentColumnDefs,
  exportColumnDefs,
  loadColumnDefs,
  offerColumnDefs,
  onColumnDefsSet,
  pendingToolColumnValues,
  setColumnDefs,
  setColumnDefsSource,
} from "./columnDefs";
export * from "./countUnits";
export * from "./measureStore";
export * from "./pagePanelStore";
export * from "./thumbnailSizes";
export { markToolSetsHintDone, showsToolSetsHint } from "./toolSetsHint";
