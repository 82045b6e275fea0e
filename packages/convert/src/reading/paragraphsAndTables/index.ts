export { type Cell, cellsOf, isTableLine, recordedLineText } from "./cells";
export { cellsFromColumnStart, columnLefts, columnReach, columnsOfCells, nearestColumn } from "./columns";
export {
  type GroupSpacing,
  type LineGroup,
  medianGap,
  paragraphSpacing,
  paragraphs,
  type Spacing,
  splitTitles,
  tableParagraphs,
} from "./paragraphs";
export {
  isCovered,
  type LooseCell,
  type LooseRow,
  type LooseTableModel,
  looseTableModel,
  spanOf,
  type TableModel,
  tableModel,
} from "./tables";
