export { DraftStorage, draftStorage, type StoredDrafts } from "./draftStorage";
export { DraftTexts, isSameMarkup, type KeptWork, readKeptWork } from "./draftTexts";
export {
  dropLeftCopies,
  forgetKeptFile,
  keepCopyOf,
  keepDrawingCopy,
  keepNoteText,
  listKeptFiles,
  openAsNew,
  openKeptFile,
  PAGES_COPY,
  wantDrafts,
  wasOpenedFromCopy,
} from "./keptFiles";
export { nameForKey } from "./keyNames";
export { documentIdOf, draftKey, endsOfFile, type FileParts, keptFileId } from "./keys";
export { draftNames } from "./localDrafts";
export { MemoryDurableStore } from "./memoryStore";
export { broughtBeside, isSameBeside, mergedBeside, movedBeside, type PageWay, pageWay } from "./pageWays";
export type { ChangedPages, DraftRecord, DurableStore, JournalRecord, KeptFileMeta } from "./records";
