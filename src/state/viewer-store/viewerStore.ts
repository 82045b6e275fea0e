import { Store } from "../store";
import { startViewerState, type ViewerState } from "./viewerState";

/** The page's second store: what the interface shows around the drawing. */
export const viewerStore = new Store<ViewerState>(startViewerState());
