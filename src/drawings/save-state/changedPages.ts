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
  wantDrafts(changed.key);
  const drawing = await open(copy.bytes, changed.key).catch((error) => {
    console.warn("The changed pages could not be opened:", error);
    return null;
  });
  if (!drawing) return null;
  const [place] = drawing.drafts;
  const { pages, count, isAfresh } = changed;
  const pageIds = Array.from({ length: count }, (_, page) => drawing.pageIds[pages.indexOf(page)] ?? newPageIds(1)[0]);
  drawing.disk = isAfresh ? null : { bytes: file, plain: file, from: file };
  drawing.drafts = [{ key: draftKey, pageIds }, place];
  if (drawing.bytes) keeperOf(drawing).tookUpPages(changed.file, drawing.bytes, place);
  noteChange(drawing);
  showToast(`The changed pages of ${drawing.name} are back. Save to keep them.`);
  return drawing;
}
