export { type Grid, type GridCell, type GridMerge, gridCells, gridOf } from "./grid";
export { cellName, numberText, toXlsx } from "./workbook";
