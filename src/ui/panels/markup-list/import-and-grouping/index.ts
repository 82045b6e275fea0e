export { CsvAskBar } from "./CsvAskBar";
export { type CsvQuestion, importCsvFile } from "./csvImport";
