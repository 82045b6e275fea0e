import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { tellOfWait } from "@app/state/drawing/drawingToast";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { inTurnOf, type Turn } from "@app/state/drawing/turns";
import { callEngine, currentAdapter, engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { desktopHooks, libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { keepTyped } from "@app/state/textEditing";
import { shownName } from "@app/state/viewer-store/viewerStore";
import { typedValuesOf } from "@quorvel/forms/fields/typedValues";
import { isSameBeside } from "../drafts/pageWays";
import { keeperOf } from "../save-state/draftKeeper";
import { besideOf } from "../save-state/layingOver";
import { runSave, type SaveWriter } from "../save-state/runSave";
import { activeDrawing, whileInFront } from "../tabs/showing";
import { downloadBlob, drawingBaseName, PDF_TYPE, XFDF_TYPE } from "./downloads";
import { countHiddenMarkups, hiddenLeftOutText, hiddenMarkupIdSet, hideModeOfView } from "./hiddenMarkups";
import { followScales } from "./loadedScales";
import { downloadWithMarkups } from "./pdfCopies";
import { onTheirSheets, withSheetNames } from "./sheetsOfMarkups";
import { agreesToBreak } from "./signatureWarning";

const SAVED_AS_XFDF = "Markups saved as XFDF.";
const NOTHING_NEW = "There is nothing new to save.";

/** The Save command. Without the desktop shell the file itself can't be written: what was drawn on it is downloaded. */
export async function saveMarkups(saveAs = false, within?: Turn): Promise<void> {
  keepTyped(); // it belongs to the markups
  const drawing = activeDrawing();
  if (drawing && !within) tellOfWait(drawing, `${shownName(drawing)} will be saved`);
  // A browser's way to a file of another name is a download.
  if (saveAs) {
    await (desktopHooks.saveAs ?? downloadWithMarkups)();
    return;
  }
  if (within || !drawing || drawing === frontDrawing()) return saveInFront(within);
  // The person has just chosen its tab, and it is still on its way. Without changes it needn't come back once they went on.
  await inTurnOf(drawing, async (turn) => {
    if (frontDrawing() !== drawing && !isUnsaved(drawing)) return;
    await whileInFront(drawing, turn, () => saveInFront(turn));
  });
}

async function saveInFront(within?: Turn): Promise<void> {
  if (desktopHooks.save) {
    await desktopHooks.save(within);
    return;
  }
  const drawing = frontDrawing();
  if (!drawing) return;
  await libraryHooks.coming;
  if (frontDrawing() !== drawing) return; // its tab tells that it is unsaved
  if (libraryHooks.toLibrary) await saveToLibrary(drawing, libraryHooks.toLibrary, within);
  else await saveAsDownload(drawing, within);
}

/** Markups are downloaded as XFDF. When the drawing itself has changed, too, only the whole of it has everything. */
async function saveAsDownload(drawing: Drawing, within?: Turn): Promise<void> {
  if (hasNothing(drawing)) {
    showToast(NOTHING_NEW);
    return;
  }
  let message = SAVED_AS_XFDF;
  const write: SaveWriter = async (picture, announce) => {
    // The turn that took the picture isn't over yet: the drawing is still as the picture has it.
    if (hasFileOf(picture)) {
      const engine = engineFor(drawing);
      const writing = engine.exportXfdfInSlices().then((xfdf) => engine.xfdfForOthers(xfdf));
      engine.trackBackgroundWork(writing, "writing"); // whoever goes on to another drawing waits for as long
      const xfdf = await withSheetNames(writing, drawing, engine, { isSave: true });
      return downloadXfdf(xfdf, drawing) ? { ok: true } : null;
    }
    if (sessionRefuses("saveCopy", drawing)) return null;
    const { bytes, breaks } = await currentAdapter().savePdfReport({ picture, hideMarkups: "all" });
    if (!(await agreesToBreak(breaks, "Download"))) return null;
    await announce([bytes]);
    if (!downloadBlob(bytes, `${drawingBaseName(drawing.name)}.pdf`, PDF_TYPE, drawing)) return null;
    message = "Drawing saved as a PDF in your downloads.";
    return { ok: true };
  };
  if (await runSave(drawing, write, within)) showToast(message);
}

/** Nobody wants a file without any markups of a drawing that is as it was opened, or saved. */
function hasNothing(drawing: Drawing): boolean {
  return drawing.ownMarkups === "read" && drawing.store.size === 0 && !isUnsaved(drawing);
}

/** Whether the person's own file has all of the drawing but its markups: no page was edited, and no field filled in. */
export function hasFileOf({ drawing, bytes }: SavePicture): boolean {
  return bytes instanceof Uint8Array ? drawing.disk?.from === bytes : bytes instanceof Blob;
}

function downloadXfdf(xfdf: string, drawing = frontDrawing()): boolean {
  return downloadBlob(xfdf, `${drawingBaseName(drawing?.name)}.xfdf`, XFDF_TYPE, drawing);
}

async function saveToLibrary(
  drawing: Drawing,
  toLibrary: NonNullable<typeof libraryHooks.toLibrary>,
  within?: Turn,
): Promise<void> {
  const { changes } = drawing;
  const wasUnsaved = isUnsaved(drawing);
  const keeper = keeperOf(drawing);
  const { file: before } = keeper.told;
  // Both begin at once, with the drawing that is in front now: the person may go on to another one.
  const exporting = exportMarkupsXfdf(true, true);
  const saving = toLibrary(within);
  saving.catch(() => {}); // told below
  const xfdf = await exporting;
  const isEmpty = !wasUnsaved && hasNothing(drawing);
  const isDownloaded = xfdf !== null && !isEmpty && downloadXfdf(xfdf, drawing);
  const alsoDownloaded = isDownloaded ? " The markups also downloaded as XFDF." : "";
  try {
    const sentence = await saving;
    const { file } = keeper.told;
    const account = accountInFront();
    if (sentence) showToast(`${sentence}${alsoDownloaded}`);
    else if (file.kind === "error" && file !== before) {
      // It stays unsaved: what lies there is older.
      const cause = file.message.replace(/\.$/, "");
      showToast(`${drawing.name} was not saved: ${cause}.${alsoDownloaded}`, "error");
    } else if (isDownloaded && account)
      showToast(`${SAVED_AS_XFDF} ${account} doesn't have them yet: save the drawing there.`);
    else if (isDownloaded && frontDrawing() === drawing) {
      const write: SaveWriter = async (picture) =>
        picture.changes === changes && hasFileOf(picture) ? { ok: true } : null;
      const isSaved = await runSave(drawing, write, within);
      if (isSaved) showToast(SAVED_AS_XFDF);
    } else if (isEmpty && appStore.get().toast?.kind !== "error") showToast(NOTHING_NEW); // a failure was told
  } catch (error) {
    reportEngineFailure("Saving to My documents", error);
  }
}

/**
 * The name of the account that the drawing in front came from. A download is no save of such a drawing: it lives there, unless
 * it was saved as a file on the disk since.
 */
function accountInFront(): string | null {
  const isElsewhere = frontDrawing()?.token || libraryHooks.fromLibrary?.();
  return isElsewhere ? null : (libraryHooks.savePlace?.() ?? null);
}

/** Saves the drawing in front before it closes. */
export async function saveToClose(within: Turn): Promise<void> {
  if (!accountInFront()) return saveMarkups(false, within);
  try {
    showToast((await libraryHooks.toPlace?.(within)) ?? NOTHING_NEW);
  } catch (error) {
    reportEngineFailure("Saving the drawing", error);
  }
}

/** The markups as XFDF, without the hidden ones unless `all` are wanted; null when that failed, which is shown. */
export async function exportMarkupsXfdf(all: boolean, isSave = false): Promise<string | null> {
  const mode = all ? null : hideModeOfView();
  const drawing = frontDrawing();
  const written = callEngine("Exporting markups", async (engine) => {
    await engine.settleBackgroundWork("reading"); // the file's own markups belong to them, too
    const writing = engine.xfdfForOthers(engine.exportXfdf(mode));
    return withSheetNames(writing, drawing, engine, { isSave, ...(!all && { leftOut: hiddenMarkupIdSet() }) });
  });
  return (await written?.catch(() => null)) ?? null;
}

/** Counts as a save only when everything is in the file. */
export async function saveMarkupsAsXfdf(all: boolean): Promise<void> {
  if (desktopHooks.exportXfdf) return desktopHooks.exportXfdf(all);
  const drawing = frontDrawing();
  if (!drawing) return;
  let left = 0;
  let isDownloaded = false;
  await runSave(drawing, async (picture) => {
    left = all ? 0 : countHiddenMarkups(); // by now the file's own markups are read, and can be hidden, too
    const xfdf = await exportMarkupsXfdf(all);
    isDownloaded = xfdf !== null && downloadXfdf(xfdf, drawing);
    return isDownloaded && left === 0 && hasFileOf(picture) ? { ok: true } : null;
  });
  if (isDownloaded) showToast(left > 0 ? `${SAVED_AS_XFDF} ${hiddenLeftOutText(left)}` : SAVED_AS_XFDF);
}

/** Puts the markups of an XFDF file on the drawing that was in front when the person asked. */
export async function loadXfdfFile(file: File, drawing = frontDrawing()): Promise<void> {
  const typedBefore = typedValuesOf(drawing?.forms);
  let unread = "";
  const tell = (sentences: string) => {
    unread = ` ${sentences}`;
  };
  try {
    const engine = engineFor(drawing);
    const placed = await onTheirSheets(await file.text(), engine.engineHandles()?.backend, drawing);
    const before = drawing && besideOf(drawing);
    const noteScales = drawing && followScales(drawing);
    const count = await engine.importXfdf(placed.xfdf, { undoable: true, tell });
    assertInFront(drawing); // else nothing was put anywhere
    noteScales?.();
    if (drawing && before && (count > 0 || !isSameBeside(before, besideOf(drawing)))) noteChange(drawing);
    const typedNow = [...typedValuesOf(drawing?.forms)];
    const typed = typedNow.filter(([name, { display }]) => typedBefore.get(name)?.display !== display).length;
    const what = `${countText(count, "markup")}${typed > 0 ? ` and ${countText(typed, "form value")}` : ""}`;
    const where = count > 0 && placed.told ? ` ${placed.told}` : "";
    showToast(`Loaded ${what} from ${file.name}.${where}${unread}`, unread || placed.isWorrying ? "error" : "info");
  } catch (error) {
    reportEngineFailure("Loading markups", error);
  }
}
