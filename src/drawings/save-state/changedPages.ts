import { showToast } from "@app/state/app-store";
import { type Drawing, newPageIds, noteChange } from "@app/state/drawing";
import { draftStorage, keptFileId, wantDrafts, wasOpenedFromCopy } from "../drafts";
import { keeperOf } from "./draftKeeper";

/**
 * Opens a drawing as it was when its changed pages were last kept. Null when there are none for its file, whose drafts lie
 * at `draftKey`: then it has to be opened as it is.
 */
export async function openWithChangedPages(
  file: Uint8Array,
  draftKey: string,
  isKnownFile: boolean,
  open: (bytes: Uint8Array, draftKey: string) => Promise<Drawing>,
): Promise<Drawing | null> {
  const durable = await draftStorage().durable;
  const draft = await durable.getDraft(draftKey).catch(() => null); // laying it over the drawing tells why
  const changed = draft?.changedPages;
  const copy = changed && (await durable.getFile(changed.file).catch(() => null));
  if (!copy || !changed) return null;
  // In a browser another file may have the same name and ends.
  if (!wasOpenedFromCopy(draftKey) && !isKnownFile && changed.of !== keptFileId(file)) return null;
  wantDrafts(changed.file);
  const drawing = await open(copy.bytes, changed.file).catch((error) => {
    console.warn("The changed pages could not be opened:", error);
    showToast(
      `The changed pages of ${copy.meta.name} could not be opened. The drawing is as it was last saved.`,
      "error",
    );
    return null;
  });
  if (!drawing) return null;
  const [place] = drawing.drafts;
  const { pages, count, isAfresh } = changed;
  const pageIds = Array.from({ length: count }, (_, page) => drawing.pageIds[pages.indexOf(page)] ?? newPageIds(1)[0]);
  drawing.disk = isAfresh ? null : { bytes: file, plain: file, from: file };
  drawing.drafts = [{ key: draftKey, pageIds }, place];
  keeperOf(drawing).tookUpPages(place);
  noteChange(drawing);
  showToast(`The changed pages of ${drawing.name} are back. Save to keep them.`);
  return drawing;
}

/** Opens a drawing that was made here and never saved, from the copy that was last kept of it. */
export async function openNewAgain(copy: string, open: (draftKey: string) => Promise<Drawing>): Promise<Drawing> {
  wantDrafts(copy);
  const drawing = await open(copy);
  drawing.disk = null;
  const keeper = keeperOf(drawing);
  keeper.isNew();
  keeper.tookUpPages(drawing.drafts[0]);
  noteChange(drawing);
  showToast(`${drawing.name} was never saved, and is back. Save to keep it.`);
  return drawing;
}

/** For a drawing that was made here: it is unsaved, so that it can't be closed by mistake, and kept until it is saved, if it may be. */
export function noteNewDrawing(drawing: Drawing, mayBeKept: boolean): void {
  drawing.disk = null;
  if (mayBeKept) keeperOf(drawing).isNew();
  noteChange(drawing);
}
