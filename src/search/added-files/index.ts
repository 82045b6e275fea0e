/** What the searches through many files share: how files are added, told apart, and opened at what was found. */
export { type AddedFile, factsOf, withAdded } from "./addedFiles";
export { FilesForm } from "./FilesForm";
export { openFoundPage } from "./openFoundPage";
export { type SkippedFile, SkippedFiles } from "./SkippedFiles";
export { type FileFacts, fileKey, isPathWithin, isSameFile, readSavedFiles, SAVED_LIMITS } from "./savedFiles";
