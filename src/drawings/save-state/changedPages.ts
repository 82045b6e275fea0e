import { showToast } from "@app/state/app-store/toasts";
import { noteChange } from "@app/state/drawing/changes";
import { type CopyGuard, type Drawing, newPageIds, type RedactedMarkups } from "@app/state/drawing/drawing";
import { showToastUntilSaved } from "@app/state/drawing/drawingToast";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { NewCopy } from "@app/state/engine-access/pageActions";
import { needsPasswordText } from "@app/state/engine-access/passwordPrompt";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { keptFileId } from "../drafts/draftKeys";
import type { ChangedPages, DraftRecord } from "../drafts/draftRecords";
import { draftStorage } from "../drafts/draftStorage";
import { openAsNew } from "../drafts/keptFiles";
import { comeBackUnasked, wantDrafts } from "../drafts/wantedDrafts";
import { keeperOf } from "./draftKeeper";

/**
 * Opens a drawing as it was when its changed pages were last kept. Null when there are none for its file, whose drafts lie
 * at `draftKey`: then it has to be opened as it is. `open` gets a file that is read by ranges where only what stands behind
 * this one was kept.
 */
export async function openWithChangedPages<Content extends Uint8Array | BlobLike>(
  file: Content,
  draftKey: string,
  isKnownFile: boolean,
  open: (content: Content | Uint8Array, draftKey: string) => Promise<Drawing>,
): Promise<Drawing | null> {
  const durable = await draftStorage().durable;
  const draft = await durable.getDraft(draftKey).catch(() => null); // laying it over the drawing tells why
  const changed = draft?.changedPages;
  const copy = changed && (await durable.getFile(changed.file).catch(() => null));
  if (!copy || !changed) return null;
  // In a browser another file may have the same name and ends. Then the pages open in a tab of their own.
  const isSameFile = () => file instanceof Uint8Array && changed.of === keptFileId(file);
  if (!comeBackUnasked(draftKey, isKnownFile) && !isSameFile()) {
    if (await openAsNew(changed)) await draftStorage().drop(draftKey);
    return null;
  }
  wantDrafts(changed.file);
  const drawing = await openCopy(file, changed, copy.bytes, open).catch((error) => {
    const isGivenUp = error?.name === "AbortError" || error?.message === needsPasswordText;
    if (isGivenUp) throw error; // the copy stays for the next time
    console.warn("The changed pages could not be opened:", error);
    showToast(
      `The changed pages of ${copy.meta.name} could not be opened. The drawing is as it was last saved.`,
      "error",
    );
    return null;
  });
  if (!drawing) return null;
  const [place] = drawing.drafts;
  const { pages, count } = changed;
  const pageIds = Array.from({ length: count }, (_, page) => drawing.pageIds[pages.indexOf(page)] ?? newPageIds(1)[0]);
  drawing.disk = file instanceof Uint8Array && !changed.isAfresh ? await diskOf(file) : null;
  drawing.drafts = [{ key: draftKey, pageIds, ...redactedIn(draft, changed) }, place];
  const keeper = keeperOf(drawing);
  keeper.pages.tookUp(place, changed.behind);
  keeper.tookBack(draft.at);
  showToastUntilSaved(drawing, `The changed pages of ${drawing.name} are back. Save to keep them.`);
  return drawing;
}

async function openCopy<Content extends Uint8Array | BlobLike>(
  file: Content,
  { file: key, behind }: ChangedPages,
  copy: Uint8Array,
  open: (content: Content | Uint8Array, draftKey: string) => Promise<Drawing>,
): Promise<Drawing> {
  if (behind === undefined) return open(copy, key);
  if (file instanceof Uint8Array || file.size !== behind) throw new Error("the file is not as long as it was");
  return open(withAppendedBytes(file, copy) as Content, key);
}

/** The copy of a protected drawing has the same lock as its file. */
async function diskOf(file: Uint8Array): Promise<Drawing["disk"]> {
  const signed = engineInFront().signedBytes();
  const plain = signed ? await signed.unlock(file).catch(() => null) : file;
  return plain && { bytes: file, plain, from: plain };
}

/** The file still holds what was redacted, while the copy doesn't. */
function redactedIn({ unredacted, xfdf }: DraftRecord, { of }: ChangedPages): { readonly redacted?: RedactedMarkups } {
  if (!Array.isArray(unredacted)) return {};
  const ids = new Set<string>(unredacted);
  return { redacted: { ids, marks: readXfdf(xfdf).annotations.filter(({ id }) => ids.has(id)), file: of } };
}

/** Opens a drawing that was made here and never saved, from the copy that was last kept of it. */
export async function openNewAgain(
  { id, guard }: NewCopy,
  open: (draftKey: string) => Promise<Drawing>,
): Promise<Drawing> {
  wantDrafts(id);
  const drawing = await open(id);
  drawing.disk = null;
  const keeper = keeperOf(drawing);
  keeper.pages.madeHere(guard);
  keeper.pages.tookUp(drawing.drafts[0]);
  keeper.tookBack(Date.now());
  showToastUntilSaved(drawing, `${drawing.name} was never saved, and is back. Save to keep it.`);
  return drawing;
}

/** For a drawing that was made here: it is unsaved, so that it can't be closed by mistake, and kept until it is saved. */
export function noteNewDrawing(drawing: Drawing, guard: CopyGuard | null): void {
  drawing.disk = null;
  keeperOf(drawing).pages.madeHere(guard);
  noteChange(drawing);
}

/** After a redaction: deletes copies that hold what was there before. Fails when one can't be deleted. */
export function forgetChangedPages(drawing: Drawing): Promise<void> {
  return keeperOf(drawing).pages.forget();
}
