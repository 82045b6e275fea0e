export type * from "./model";
export { HEADING_SIZES, readDocx } from "./readDocx";
export { plainTextOf, USUAL_SIZE } from "./runs";
