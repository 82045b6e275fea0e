import { type ShortcutOverrides, shortcutKeyMap } from "@app/model/shortcuts/overrides";
import { listShortcutCommands } from "@app/model/shortcuts/shortcutCommands";
import { isMacPlatform, shortcutLabel } from "@app/model/shortcuts/shortcutKeys";
import { toolRegistry } from "@app/model/tool-registry/toolRegistry";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { useMemo } from "react";

export interface ShortcutHints {
  /** A command's first key as shown; nothing when it has none. */
  key(commandId: string): string | undefined;
  /** A button's tooltip: its text, with the key where there is one. */
  tip(text: string, commandId: string): string;
}

/** The keys of commands for the buttons that run them, kept up to date with what the user chooses. */
export function useShortcutHints(): ShortcutHints {
  const overrides = useViewerStore(({ shortcuts }) => shortcuts);
  return useMemo(() => shortcutHints(overrides), [overrides]);
}

export function shortcutHints(overrides: ShortcutOverrides, isMac = isMacPlatform()): ShortcutHints {
  const commands = listShortcutCommands(toolRegistry, globalThis.window?.quorvelDesktop?.info ?? null);
  const keys = shortcutKeyMap(commands, overrides);
  const keyOf = (commandId: string) => {
    const [first] = keys.get(commandId) ?? [];
    if (first === undefined) return undefined;
    const label = shortcutLabel(first, isMac);
    return label === "Delete" ? "Del" : label;
  };
  return {
    key: keyOf,
    tip: (text, commandId) => {
      const key = keyOf(commandId);
      return key ? `${text} (${key})` : text;
    },
  };
}
