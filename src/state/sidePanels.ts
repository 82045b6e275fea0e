import type { LeftPanel, PanelState, RightPanel } from "./app-store/appState";
import { appStore } from "./app-store/appStore";
import { isNarrowWindow } from "./floatingSurfaces";
import { viewerStore } from "./viewer-store/viewerStore";

/** Shows a panel on the left, or none. With `toggle` the panel that is shown closes. */
export function showLeftPanel(panel: LeftPanel | null, toggle = false): void {
  const { panels } = appStore.get();
  const left = toggle && panels.left === panel ? null : panel;
  const right = left && isNarrowWindow() ? null : panels.right;
  setPanels({ ...panels, left, right }, "left");
}

/** As `showLeftPanel`, on the right. */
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

/**
 * A window that becomes narrow keeps one of two open panels. The other is back once there is room for it, unless the person
 * has chosen panels meanwhile.
 */
export function followWindowWidth(): () => void {
  let hidden: { readonly left: LeftPanel; readonly others: PanelState } | null = null;
  const follow = () => {
    const { panels } = appStore.get();
    const { left, right } = panels;
    if (isNarrowWindow()) {
      if (!left || !right) return;
      const others = { ...panels, left: null };
      appStore.set({ panels: others });
      hidden = { left, others };
    } else if (hidden) {
      if (panels === hidden.others) appStore.set({ panels: { ...panels, left: hidden.left } });
      hidden = null;
    }
  };
  window.addEventListener("resize", follow);
  return () => window.removeEventListener("resize", follow);
}
