export { markupsAsUpdate } from "../save-update/markupUpdate";
export { dropUnreachableObjects } from "./objectGraph";
export type { MarkupWriteOptions } from "./options";
export { pdfWithMarkups } from "./saving";
export { hasUnlistedMarkupAnnotations } from "./unlisted";
export { writeMarkupAnnotations } from "./writeMarkupAnnotations";
