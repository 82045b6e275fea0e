export { exportSetAsBtx } from "./exporting";
export { importBtxFile, resolveImportConflict } from "./importing";
