export type * from "./model";
export { readDocx } from "./readDocx";
export { officePlainText, USUAL_WORD_SIZE } from "./runs";
export { officeChild, officeNumber } from "./values";
