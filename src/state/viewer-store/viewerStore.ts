import { onShortcutsSetElsewhere } from "@app/model/shortcuts/overrides";
import type { Drawing } from "../drawing/drawing";
import { Store } from "../store";
import { tabDisplayNames } from "./tabList";
import { onViewerSettingsSetElsewhere } from "./viewerSettings";
import { startViewerState, type ViewerState } from "./viewerState";

/** The page's second store: what the interface shows around the drawing. */
export const viewerStore = new Store<ViewerState>(startViewerState());

onShortcutsSetElsewhere((shortcuts) => viewerStore.set({ shortcuts }));
onViewerSettingsSetElsewhere((settings) => viewerStore.set({ settings }));

/** What the bar of tabs calls a drawing, so that two of one name are told apart. A new one has no tab yet. */
export function shownName({ id, name }: Pick<Drawing, "id" | "name">): string {
  return tabDisplayNames(viewerStore.get().tabs.tabs).get(id) ?? name;
}

/** Whether a drawing is still open. */
export function hasTab(drawing: Drawing): boolean {
  return viewerStore.get().tabs.tabs.some((tab) => tab.drawing === drawing);
}
