/*
 * Changes one viewer setting: it copies the record with the new value, puts it in the store and
 * saves it whole.
 */
import { saveViewerSettings, type ViewerSettings } from "@app/state/viewer-store/viewerSettings";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { refreshLinks } from "../../sheet/links/frontLinks";
import { applyFieldHighlight, wakePageBar } from "../../sheet/view-modes/pageBar";

export function setViewerSetting<Key extends keyof ViewerSettings>(key: Key, value: ViewerSettings[Key]): void {
  const settings = { ...viewerStore.get().settings, [key]: value };
  viewerStore.set({ settings });
  saveViewerSettings(settings);
  // The follow-ups come after the store is set, so that what they read there is already new.
  if (key === "showLinks") refreshLinks();
  if (key === "fadePageBar") wakePageBar();
  if (key === "fieldHighlight") applyFieldHighlight();
}
