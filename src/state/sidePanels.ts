import { appStore, type LeftPanel, type PanelState, type RightPanel } from "./app-store";
import { isNarrowWindow } from "./floatingSurfaces";
import { viewerStore } from "./viewer-store";

/** Shows a panel on the left, or none. With `toggle` the panel that is shown closes. */
export function showLeftPanel(panel: LeftPanel | null, toggle = false): void {
  const { panels } = appStore.get();
  const left = toggle && panels.left === panel ? null : panel;
  const right = left && isNarrowWindow() ? null : panels.right;
  setPanels({ ...panels, left, right }, "left");
}

/** The same on the right. */
export function showRightPanel(panel: RightPanel | null, toggle = false): void {
  const { panels } = appStore.get();
  const right = toggle && panels.right === panel ? null : panel;
  const left = right && isNarrowWindow() ? null : panels.left;
  setPanels({ ...panels, left, right, notesWide: panels.notesWide && right === "notes" }, "right");
}

function setPanels(panels: PanelState, changed: "left" | "right"): void {
  appStore.set({ panels: commentsGiveWay(panels, changed) });
}

/** Comments that open on the left share that side with its panels: the one shown last stays. */
export function commentsGiveWay(panels: PanelState, changed: "left" | "right"): PanelState {
  const { commentsLeft } = viewerStore.get().settings;
  const areBothLeft = commentsLeft && !panels.notesWide && panels.right === "notes" && panels.left !== null;
  if (!areBothLeft) return panels;
  return changed === "left" ? { ...panels, right: null } : { ...panels, left: null };
}
