export { dropUnreachableObjects } from "./objectGraph";
export type { MarkupWriteOptions } from "./options";
export { markupsAsUpdate, pdfWithMarkups } from "./saving";
export { hasUnlistedMarkupAnnotations } from "./unlisted";
export { writeMarkupAnnotations } from "./writeMarkupAnnotations";
