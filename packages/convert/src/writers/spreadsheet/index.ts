export { type Grid, type GridMerge, gridCells, type SpreadsheetCell } from "./grid";
export { cellName, cellNumber, toXlsx } from "./workbook";
