export type * from "./model";
export { readDocx } from "./readDocx";
export { plainTextOf, USUAL_SIZE } from "./runs";
export { childNamed, numberOf } from "./values";
