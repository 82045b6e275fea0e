/*
 * Hands view changes to the engine in front; the page layout is also written to the app store,
 * while a rotation goes to the engine alone.
 */
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { ViewMode } from "@quorvel/viewer/layout/viewModes";

export function setPageLayout(layout: ViewMode): void {
  callEngine("Page layout", (adapter) => adapter.setLayout(layout));
  appStore.set({ layout });
}

/** Turns the view, not the pages. */
export function rotateView(degrees: number): void {
  callEngine("Rotating", (adapter) => adapter.rotate(degrees));
}
