// The React hook stands in ./useSaveState, which brings in the component framework.
export { forgetChangedPages, noteNewDrawing, openNewAgain, openWithChangedPages } from "./changedPages";
export { draftKeyForLibraryFile, draftKeyForOpening, draftKeyOfFormerVersion, keepRedactionMarks } from "./draftPlaces";
export { type AnnounceFile, onSaved, runSave, type SavedFile, type SaveWriter } from "./runSave";
export { type SaveBadge, type SaveBadgeOptions, saveBadge } from "./saveBadge";
export {
  type FileProgress,
  type KeepingProgress,
  type SaveState,
  type SaveTarget,
  saveState,
} from "./saveState";
export {
  discardDraft,
  dropAllDrafts,
  dropDrafts,
  installSaveWatch,
  isDraftOffered,
  keepAllDrafts,
  leaveDrafts,
  refreshSaveTarget,
  restoreDraft,
} from "./saveWatch";
