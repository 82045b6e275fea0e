export {
  type DisciplineGroup,
  disciplineOf,
  groupByDiscipline,
  parseDisciplinePrefixes,
  type Sheet,
} from "./disciplines";
export { disciplineFileNames, safeFileName } from "./fileNames";
export { type SheetIndexRow, sheetIndexCsv, sheetIndexRows } from "./sheetIndex";
export { sheetIndexPdf } from "./sheetIndexPdf";
export { readTitleBlock, type TitleBlock } from "./titleBlock";
