/*
 * Saves the set as a list in a set file, or saves its changed drawings themselves. The drawings
 * are saved one after the other within a single turn, each in front while it is written. The run
 * ends at the first that still has changes afterwards.
 */
import { keepFile } from "@app/drawings/exporting/downloads";
import { saveMarkups } from "@app/drawings/exporting/saveMarkups";
import { whileInFront } from "@app/drawings/tabs/showing";
import { matchingIndexes } from "@app/model/drawing-set/set-file/matchingIndexes";
import { isSetFileTooLarge, setFileName, writeSetFile } from "@app/model/drawing-set/set-file/setFileFormat";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import { inTurn } from "@app/state/drawing/turns";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { activeEntry, beginKeepingSet, drawingSetState, pathOfMember, tabOfMember } from "./openSet";
import { afterOthers, takeInTabs } from "./visiting";

const SET_FILE_TYPE = "application/json";

/** Gives the person the list of the set's drawings and sheets as a file. */
export async function saveSetFile(): Promise<void> {
  const { set, members } = drawingSetState();
  if (!set) return;
  // The size last seen for the member replaces the one in the entry, which a save of the drawing
  // may have outdated.
  const entries = set.entries.map((entry, index) => ({ ...entry, size: members[index]!.size ?? entry.size }));
  const text = writeSetFile({ ...set, entries });
  if (isSetFileTooLarge(text)) {
    showToast("The set was not saved: its file would be over 512 KB, and could not be opened again.", "error");
    return;
  }
  const noteKept = beginKeepingSet(); // its sheets may be read on while the person chooses a place
  // An edit made while this waits isn't in the text, so noteKept then leaves the set marked as
  // edited.
  if (await keepFile(text, setFileName(set), SET_FILE_TYPE, null)) noteKept();
}

/** Saves every drawing of the set that has changes, and gives how many were saved. */
export async function saveSetFiles(): Promise<number> {
  let saved = 0;
  const count = (): void => {
    saved++;
  };
  // A failure is reported rather than thrown, so the count still tells what was saved before it.
  await afterOthers(() => saveChanged(count)).catch((error) => reportEngineFailure("Saving the set's files", error));
  return saved;
}

async function saveChanged(onSaved: () => void): Promise<void> {
  await takeInTabs();
  const { members } = drawingSetState();
  const tabs = members.map(tabOfMember);
  const changed = matchingIndexes(tabs, ({ drawing }) => isUnsaved(drawing), tabs[activeEntry()]);
  if (changed.length === 0) {
    showToast("No file in the set has unsaved changes.");
    return;
  }
  let isWhole = true;
  for (const index of changed) await tabs[index]!.drawing.changing?.ended;
  await inTurn(async (turn) => {
    for (const index of changed) {
      const { drawing } = tabs[index]!;
      await drawing.writing;
      // Asked again, since the write just awaited may have saved the drawing already; it then
      // counts as saved, too.
      if (isUnsaved(drawing)) await whileInFront(drawing, turn, () => saveMarkups(false, turn));
      // Success is judged by the drawing, not by the call. If the third of 4 fails, two are
      // counted and the fourth isn't tried.
      isWhole = !isUnsaved(drawing);
      if (!isWhole) {
        const name = pathOfMember(members[index]!) ?? "A file";
        showToast(`${name} was not saved, so the set's save stopped there.`, "error");
        break;
      }
      onSaved();
    }
  });
  if (isWhole) showToast(`Saved ${countText(changed.length, "file")} of the set.`);
}
