export { dropUnreachableObjects } from "./objectGraph";
export type { MarkupWriteOptions } from "./options";
export { hasUnlistedMarkupAnnotations, markupsAsUpdate, pdfWithMarkups } from "./saving";
export { writeMarkupAnnotations } from "./writeMarkupAnnotations";
