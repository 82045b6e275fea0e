export { type Grid, type GridCell, type GridMerge, gridCells, gridOf } from "./grid";
export { numberText, toXlsx } from "./workbook";
