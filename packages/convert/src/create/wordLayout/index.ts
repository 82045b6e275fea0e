export { pdfFromDocx } from "./pdfFromDocx";
export { breakLines, drawLine, splitWords, type Word } from "./words";
