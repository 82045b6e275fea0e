import { type ShortcutOverrides, saveShortcutOverrides } from "@app/model/shortcuts/overrides";
import { listShortcutCommands, type ShortcutCommand } from "@app/model/shortcuts/shortcutCommands";
import { toolRegistry } from "@app/model/tool-registry/toolRegistry";
import { browserStorage } from "@app/state/browserStorage";
import { saveViewerSettings, type ViewerSettings } from "@app/state/viewer-store/viewerSettings";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { refreshLinks } from "../../sheet/links/frontLinks";
import { applyFieldHighlight, wakePageBar } from "../../sheet/view-modes/pageBar";

/** The commands that can have keys, as people see them. */
export function shortcutCommands(): readonly ShortcutCommand[] {
  const shell = globalThis.window?.quorvelDesktop?.info ?? null;
  return listShortcutCommands(toolRegistry, shell);
}

export function setShortcuts(shortcuts: ShortcutOverrides): void {
  viewerStore.set({ shortcuts });
  saveShortcutOverrides(browserStorage(), shortcuts);
}

export function setViewerSetting<Key extends keyof ViewerSettings>(key: Key, value: ViewerSettings[Key]): void {
  const settings = { ...viewerStore.get().settings, [key]: value };
  viewerStore.set({ settings });
  saveViewerSettings(browserStorage(), settings);
  if (key === "showLinks") refreshLinks();
  if (key === "fadePageBar") wakePageBar();
  if (key === "fieldHighlight") applyFieldHighlight();
}
