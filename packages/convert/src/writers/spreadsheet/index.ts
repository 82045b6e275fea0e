export { type Grid, type GridCell, type GridMerge, gridCells } from "./grid";
export { cellName, numberText, toXlsx } from "./workbook";
