import { openBytes } from "@app/drawings/opening/openBytes";
import { openFile, tellGivenWay } from "@app/drawings/opening/openFiles";
import { isWriting, openTogether } from "@app/drawings/opening/openInTurn";
import { addPendingOpen, CLOSED, endPendingOpen, shellOpens } from "@app/drawings/opening/pendingOpens";
import { activate, closeToMakeRoom, move } from "@app/drawings/tabs/drawingTabs";
import { tabOfFile } from "@app/drawings/tabs/pickedFile";
import { replacedFileNote } from "@app/drawings/tabs/replacedFile";
import { activeDrawing } from "@app/drawings/tabs/showing";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { currentAdapter, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import type { DrawingTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { isDialogBegun, untilNoDialogBegun } from "@app/widgets/dialog-shell/begunDialog";
import type { FileState, OpenedFile, ReturningDrawing } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { fileOnShell } from "./fileOnShell";

let last: Promise<void> = Promise.resolve();

/**
 * Opens one drawing after another, in the order in which the shell sends them. Once the person goes on to something else,
 * those that aren't open yet open behind it.
 */
export function openFromShell(desktop: QuorvelDesktop, file: OpenedFile): Promise<void> {
  const seen = tabOf(file)?.drawing.seen;
  const waiting = new AbortController();
  addPendingOpen(waiting);
  const endGroup = openTogether(waiting.signal);
  last = last
    .then(() => (file.comesBack ? undefined : afterDialog(file.name, waiting.signal)))
    .then(() => {
      if (isWriting()) waiting.abort();
      return openOne(desktop, file, seen ?? null, waiting.signal);
    })
    .finally(() => {
      endGroup();
      endPendingOpen(waiting);
      currentAdapter().dropFirstBytes();
      shellOpens.emit("ended", file.token);
    })
    .catch((error) => reportEngineFailure("Opening the drawing", error)); // the next one opens all the same
  return last;
}

/** What the person has begun in a dialog about the drawing in front stays. */
async function afterDialog(name: string, waiting: AbortSignal): Promise<void> {
  if (!isDialogBegun()) return;
  showToast(`${name} opens when you have closed this dialog.`);
  await untilNoDialogBegun(waiting);
}

/** `seen` is what its drawing knew of the file when the shell sent it. */
async function openOne(
  desktop: QuorvelDesktop,
  file: OpenedFile,
  seen: FileState | null,
  waiting: AbortSignal,
): Promise<void> {
  const open = tabOf(file);
  if (!open) {
    const { comesBack } = file;
    // What comes back takes nobody away from what is there by now.
    const staysBehind = () => waiting.aborted || (comesBack !== undefined && activeDrawing() !== null);
    const drawing = await openSentFile(desktop, file, staysBehind);
    if (drawing && comesBack) putInPlace(drawing, comesBack);
    return;
  }
  if (file.comesBack) return;
  // Within a turn: this is no step of the person, before which those that still wait would give way.
  if (!waiting.aborted) await inTurn((turn) => activate(open.id, turn));
  if (!(await isReplaced(open, file, seen))) return;
  const note = replacedFileNote(file);
  if (note) showToast(note, "error");
  // The drawing of before goes last: if the new file can't be opened, it is all that the person has.
  else if (await openSentFile(desktop, file, () => waiting.aborted && activeDrawing() !== open.drawing)) {
    await closeToMakeRoom(open.id);
  }
}

function putInPlace(drawing: Drawing, { page, behind }: ReturningDrawing): void {
  const shown = Math.min(page, drawing.pageIds.length); // others may have removed some since
  if (drawing === frontDrawing()) goTo(shown);
  else drawing.page = shown;
  const { tabs } = viewerStore.get().tabs;
  const others = tabs.filter(({ id }) => id !== drawing.id);
  const next = behind?.before ? others.findIndex((tab) => tab.drawing.token === behind.before) : -1;
  const place = tabs.findIndex(({ id }) => id === drawing.id);
  move(place, next >= 0 ? next : others.length);
}

const tabOf = ({ token, state }: OpenedFile) => tabOfFile(token, ({ digest }) => digest === state.digest);

/** Whether others have changed the file since it was opened. What a save of ours has written since is newer than `file`. */
async function isReplaced({ drawing }: DrawingTab, { state }: OpenedFile, seen: FileState | null): Promise<boolean> {
  await drawing.writing;
  return seen !== null && drawing.seen === seen && seen.digest !== state.digest;
}

async function openSentFile(
  desktop: QuorvelDesktop,
  file: OpenedFile,
  staysBehind: () => boolean,
): Promise<Drawing | null> {
  const { token, name, bytes, ranged, state, comesBack } = file;
  const request = { token, seen: state, isQueued: true, staysBehind };
  const opening = new AbortController();
  const chosen = staysBehind() ? activeDrawing() : null;
  if (!chosen || ranged) addPendingOpen(opening);
  const drawing = await (ranged
    ? openFile(fileOnShell(desktop, token, state), name, request)
    : openBytes(bytes, name, request));
  endPendingOpen(opening);
  // One with unsaved page changes can't open behind: the person gets back what they had chosen.
  if ((ranged || comesBack) && drawing && chosen) {
    await inTurn(async (turn) => void (activeDrawing() === drawing && (await activate(chosen.id, turn))));
  }
  const hasGivenWay = !drawing && opening.signal.aborted && opening.signal.reason !== CLOSED;
  if (hasGivenWay && !ranged) return openSentFile(desktop, file, () => true);
  if (hasGivenWay) {
    const isIt = (other: Drawing) => other.token === token;
    // Whoever asks for it wants it in front, also one that was to come back behind.
    tellGivenWay(name, isIt, () => void openFromShell(desktop, { ...file, comesBack: undefined }));
  }
  return drawing;
}
