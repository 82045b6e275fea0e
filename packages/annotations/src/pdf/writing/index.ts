export { writeOtherElements } from "./drawingEntries";
export { dropUnreachableObjects } from "./objectGraph";
export type { MarkupWriteOptions } from "./options";
export { pdfWithMarkups } from "./saving";
export { type JoiningFile, joiningFile, prepareToJoin, withBeside } from "./travellingPages";
export { writeMarkupAnnotations } from "./writeMarkupAnnotations";
