import { viewerStore } from "@app/state/viewer-store/viewerStore";

/** Ends the comparison that is running. It frees what it holds as soon as its state is gone. */
export function closeCompare(): void {
  if (viewerStore.get().compare) viewerStore.set({ compare: null });
}
