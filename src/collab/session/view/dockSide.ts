import { hubStore } from "@app/adapter/models/hubStore";
import { appStore } from "@app/state/app-store";
import { isNarrowWindow } from "@app/state/floatingSurfaces";
import { showLeftPanel, showRightPanel } from "@app/state/sidePanels";
import { viewerStore } from "@app/state/viewer-store";

/** Whether a panel stands where the session's does, or a narrow window has no room for both. */
function isPlaceTaken(): boolean {
  const { left, right, notesWide } = appStore.get().panels;
  const areNotesLeft = right === "notes" && !notesWide && viewerStore.get().settings.commentsLeft;
  const isAtLeft = left !== null || areNotesLeft;
  return (right !== null && !areNotesLeft) || (isAtLeft && isNarrowWindow());
}

/** The session's panel takes the place of those that stand there, until one of them is opened again. */
export function takeDockSide(): () => void {
  if (isPlaceTaken()) showRightPanel(null);
  if (isPlaceTaken()) showLeftPanel(null);
  return appStore.subscribe(() => {
    if (isPlaceTaken()) hubStore.set({ sessionPanel: false });
  });
}
