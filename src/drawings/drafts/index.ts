export { DraftStorage, draftStorage, type StoredDrafts } from "./draftStorage";
export { DraftTexts, isSameMarkup, type KeptWork, readKeptWork, withoutWords } from "./draftTexts";
export {
  dropLeftCopies,
  forgetKeptFile,
  keepCopyOf,
  listKeptFiles,
  openAsNew,
  openKeptFile,
  PAGES_COPY,
} from "./keptFiles";
export { nameForKey, nameInKey } from "./keyNames";
export { documentIdOf, draftKey, endsOfFile, type FileParts, keptFileId } from "./keys";
export { draftNames } from "./localDrafts";
export { MemoryDurableStore } from "./memoryStore";
export { letGoOfDraftKey, takeDraftKey, thisPage } from "./openPages";
export {
  besideOnNewSheets,
  broughtBeside,
  isSameBeside,
  mergedBeside,
  movedBeside,
  type PageWay,
  pageWay,
  type SheetWays,
} from "./pageWays";
export type { ChangedPages, DraftRecord, JournalRecord, KeptFileMeta } from "./records";
export { comeBackUnasked, doubtDrafts, wantDrafts } from "./wantedDrafts";
