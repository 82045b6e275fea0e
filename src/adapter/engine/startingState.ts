/*
 * Gathers the adapter's first state: nothing is mounted or open, the select tool is chosen, and
 * snap, style and layers come from the app store.
 */
import { appStore } from "@app/state/app-store/appStore";
import { VersionTracker } from "@app/state/app-store/fileReading";
import { StampPictures } from "../markups/stampPictures";
import type { AdapterState } from "./adapter";

/** What the adapter knows when the page starts. */
export function startingState(): AdapterState {
  // These settings are taken over once, at the call, so the store has to hold them before.
  const { snap, style, layers } = appStore.get();
  return {
    host: null,
    viewer: null,
    doc: null,
    preview: null,
    ahead: null,
    versions: new VersionTracker(),
    toolId: "select",
    toolStyle: style,
    toolOptions: { subject: "", layer: "Markups", units: "metric", precision: 2 },
    isToolStale: false,
    finishedShape: null,
    snap,
    lastSnap: null,
    lastHandledKey: null,
    isOneHistoryStep: false,
    background: new Map(),
    layers,
    clipboard: null,
    stampPictures: new StampPictures(),
    recordedHistory: new Set(),
  };
}
