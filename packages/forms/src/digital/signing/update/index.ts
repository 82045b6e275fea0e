export { appendObjects, objectsUpdate, reserveNumbers } from "./objectsUpdate";
export { pdfDate } from "./pdfDate";
export { sheetHash } from "./sheetHash";
