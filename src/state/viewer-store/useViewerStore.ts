/*
 * Ties components to the viewer's store: a component is drawn again when the value that its
 * selector picks becomes another one.
 */
import { useStore } from "../useStore";
import type { ViewerState } from "./viewerState";
import { viewerStore } from "./viewerStore";

export function useViewerStore<Value>(selector: (state: ViewerState) => Value): Value {
  return useStore(viewerStore, selector);
}

/** Whether a comparison lies over the drawing. */
export function useIsComparing(): boolean {
  return useViewerStore(({ compare }) => compare !== null);
}
