export { looseTableParts, type TableParts, tableParts } from "./tables";
export { toDocx } from "./writeDocument";
