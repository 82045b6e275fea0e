import { exportMarkupsXfdf } from "@app/drawings/exporting/saveMarkups";
import { runSave } from "@app/drawings/save-state/runSave";
import { keepAllDrafts } from "@app/drawings/save-state/saveWatch";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { activeDrawing } from "@app/drawings/tabs/showing";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn, type Turn } from "@app/state/drawing/turns";
import { currentAdapter, engineInFront, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { reportState } from "../opening/stateReports";
import { orElsewhere } from "./orElsewhere";
import { writeAsNewFile, writeToItsFile } from "./writeToDisk";

/**
 * Saves the drawing of the active tab, as it is at the call, and tells whether it was saved. Within a turn it is the one in
 * front: the person may have marked another tab since.
 */
export async function saveDrawing(desktop: QuorvelDesktop, within?: Turn): Promise<boolean> {
  const drawing = within ? frontDrawing() : activeDrawing();
  if (!drawing) return false;
  const { toLibrary, fromLibrary } = libraryHooks;
  const isOfLibrary = !drawing.token && frontDrawing() === drawing && fromLibrary?.() === true;
  if (toLibrary && isOfLibrary) return saveToLibrary(() => toLibrary(within));
  return runSave(drawing, orElsewhere(desktop, writeToItsFile(desktop)), within);
}

async function saveToLibrary(save: () => Promise<string | null>): Promise<boolean> {
  try {
    const sentence = await save();
    if (sentence) showToast(sentence);
    return sentence !== null;
  } catch (error) {
    reportEngineFailure("Saving the drawing", error);
    return false;
  }
}

export async function saveDrawingAs(desktop: QuorvelDesktop): Promise<boolean> {
  const drawing = activeDrawing();
  return drawing !== null && runSave(drawing, writeAsNewFile(desktop));
}

/** Saves every drawing with changes, the active one first. True only when nothing is unsaved afterwards. */
export async function saveAllDrawings(desktop: QuorvelDesktop): Promise<boolean> {
  for (const { drawing } of viewerStore.get().tabs.tabs) await drawing.changing?.ended;
  return inTurn(async (turn) => {
    for (const { id } of unsavedDrawings()) {
      if (!(await activate(id, turn))) break;
      engineInFront().finishHalfDrawn();
      if (!(await saveDrawing(desktop, turn))) break;
    }
    reportState(desktop); // the shell believes the answer only as far as the report goes
    return unsavedDrawings().length === 0;
  });
}

/** The system ends the application. Shapes are only finished in front, so those behind come last: time may run out. */
export async function keepAllDrawings(): Promise<void> {
  await keepAllDrafts();
  const halfDrawn = viewerStore.get().tabs.tabs.filter(({ drawing }) => currentAdapter().isHalfDrawn(drawing));
  for (const { id } of halfDrawn) {
    if (await activate(id)) await keepAllDrafts();
  }
}

function unsavedDrawings(): Drawing[] {
  const active = activeDrawing();
  const drawings = viewerStore.get().tabs.tabs.map(({ drawing }) => drawing);
  return [...new Set(active ? [active, ...drawings] : drawings)].filter(isUnsaved);
}

/** Writes the markups into a file of their own. The drawing is as unsaved as before. */
export async function exportXfdfToDisk(desktop: QuorvelDesktop, all = false): Promise<void> {
  const drawing = frontDrawing();
  if (!drawing || sessionRefuses("saveCopy", drawing)) return;
  const xfdf = await exportMarkupsXfdf(all);
  if (xfdf === null) return;
  try {
    const saved = await desktop.saveAs(new TextEncoder().encode(xfdf), drawing.name, "xfdf", drawing.token);
    if (saved) showToast(`Markups exported to ${saved.name}.`);
  } catch (error) {
    reportEngineFailure("Exporting markups", error);
  }
}
