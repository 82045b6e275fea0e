import { useStore } from "../useStore";
import type { ViewerState } from "./viewerState";
import { viewerStore } from "./viewerStore";

export function useViewerStore<Value>(selector: (state: ViewerState) => Value): Value {
  return useStore(viewerStore, selector);
}
