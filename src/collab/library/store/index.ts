export {
  type AddedFiles,
  addFiles,
  downloadItem,
  exportToAccount,
  importFromAccount,
  readItemBlob,
  writeItemBlob,
} from "./files";
export { Library } from "./library";
export {
  type LibraryBackend,
  LibraryError,
  type LibraryErrorCode,
  type LibraryItem,
  type LocalBackend,
  PERSONAL,
} from "./libraryItems";
export { deleteProject, saveAccounts, saveProjects, saveStatusModels, updateProject } from "./lists";
export { markedUpFile } from "./markedUpFile";
export { replaceWithVersion } from "./newVersions";
export { library, localStore } from "./opened";
export { openFromAccount, openFromLibrary } from "./openingDrawings";
export { openLibrary } from "./openLibrary";
export { originOf, recordOrigin } from "./origins";
export { saveBack, saveToLibrary } from "./savingDrawings";
export type { SortKey } from "./sorting";
