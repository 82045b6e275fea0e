import type { Drawing } from "../drawing/drawing";
import { Store } from "../store";
import { startViewerState, type ViewerState } from "./viewerState";

/** The page's second store: what the interface shows around the drawing. */
export const viewerStore = new Store<ViewerState>(startViewerState());

/** Whether a drawing is still open. */
export function hasTab(drawing: Drawing): boolean {
  return viewerStore.get().tabs.tabs.some((tab) => tab.drawing === drawing);
}
