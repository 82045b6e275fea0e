import {
  listShortcutCommands,
  type ShortcutCommand,
  type ShortcutOverrides,
  saveShortcutOverrides,
} from "@app/model/shortcuts";
import { toolRegistry } from "@app/model/tool-registry";
import { browserStorage } from "@app/state/browserStorage";
import { saveViewerSettings, type ViewerSettings, viewerStore } from "@app/state/viewer-store";
import { applyFieldHighlight, refreshLinks, wakePageBar } from "../features";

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
