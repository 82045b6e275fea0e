/** What every command goes through that changes the pages of the drawing in front, or its file. */
import { undo } from "@app/drawings/undo-timeline";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";

export {
  assertPagesUnlocked,
  bytesForEdit,
  bytesWithAllWork,
  currentBytes,
  editBytesInWorker,
  editInWorker,
  pagesLockedNote,
  sess,
  wholeDrawingBytes,
} from "./bytes";
export { measureStep, type OpOptions, onPages, op, pageCount } from "./op";
export { refreshFacts, watchDocument } from "./pageFacts";
export {
  editByAppend,
  movedPageIds,
  type NewPages,
  type PageUpdate,
  reopenWith,
  reopenWithNewPages,
  replaceBytes,
  toIndexes,
} from "./reopening";

/** Takes back the last change of the pages, while the pages panel has one to offer. */
export async function undoPageChange(): Promise<boolean> {
  return pagePanelStore.get().undo.length > 0 && undo();
}
