export { collectGarbage } from "./collectGarbage";
export { savePdf } from "./loadAndSavePdf";
