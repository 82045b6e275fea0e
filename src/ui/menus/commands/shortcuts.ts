import { type ShortcutOverrides, saveShortcutOverrides, shortcutKeyMap } from "@app/model/shortcuts/overrides";
import type { ShortcutCommand } from "@app/model/shortcuts/shortcutCommands";
import { isMacPlatform, shortcutLabel } from "@app/model/shortcuts/shortcutKeys";
import { toolRegistry } from "@app/model/tool-registry/toolRegistry";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { DesktopInfo } from "@quorvel/core/bridge/shell";
import { useMemo } from "react";
import { type CommandId, commands } from "./commands";

/** `frameKeys.ts` acts on the default keys of these: what they do depends on where the keys are pressed. */
const BUILT_IN: readonly CommandId[] = [
  ...(["open", "save", "saveAs", "search", "undo", "redo", "copy", "paste", "duplicate", "delete"] as const),
  ...(["escape", "zoomIn", "zoomOut", "fitPage", "fitWidth", "prevPage", "nextPage"] as const),
];

const FURTHER: readonly CommandId[] = [
  ...(["rotateCw", "rotateCcw", "marquee", "zoomSelection", "fullScreen", "presentation", "readMode"] as const),
  ...(["hideMarkups", "firstPage", "lastPage", "prevView", "nextView", "autoScroll", "nextTab", "prevTab"] as const),
  ...(["shortcuts", "help", "commandSearch", "print", "arcNext"] as const),
];

/** A dialog keeps the keys of these for itself. */
export const zoomKeyCommands: ReadonlySet<string> = new Set(["zoomIn", "zoomOut", "fitPage", "fitWidth"]);

/** Behind a dialog nobody sees what these change, and a step that is undone there is lost once the dialog does its work. */
export const sheetKeyCommands: ReadonlySet<string> = new Set(["undo", "redo", "duplicate", "paste", "delete"]);

/** Whoever gives these commands while work visits another drawing need not wait for its end. */
export const needsNoDrawing = (id: string): boolean => ["nextTab", "prevTab", "open"].includes(id);

/** What the desktop application tells of where the page runs; null in a browser. */
type ShellFacts = Pick<DesktopInfo, "platform" | "dev"> | null;

/** On a Mac the system's own menu bar has them. */
function shellCommands(shell: ShellFacts): readonly CommandId[] {
  if (shell?.platform === "darwin") return [];
  if (!shell) return ["closeDoc"];
  return shell.dev ? ["closeDoc", "exit", "reload", "devTools"] : ["closeDoc", "exit"];
}

/** The commands that can have keys, as people see them. */
export function shortcutCommands(
  shell: ShellFacts = globalThis.window?.quorvelDesktop?.info ?? null,
): readonly ShortcutCommand[] {
  const rowOf = (id: CommandId): ShortcutCommand => {
    const { label, inWindow = label, group, keys } = commands[id].shortcut!;
    // In a browser that key closes the page.
    const isBrowsers = id === "closeDoc" && !shell;
    return { id, label: shell ? inWindow : label, group, keys: isBrowsers ? [] : keys, builtIn: BUILT_IN.includes(id) };
  };
  const tools = toolRegistry.filter(({ key }) => key !== "");
  return [
    ...[...BUILT_IN, ...FURTHER, ...shellCommands(shell)].map(rowOf),
    ...tools.map(({ id, label, key }): ShortcutCommand => {
      return { id: `tool:${id}`, label, group: "Tools", keys: [key.toUpperCase()], builtIn: true };
    }),
  ];
}

/** The command that has a key from the start, and leaves it to the frame to act on that. */
export function builtInCommandOf(key: string): string | null {
  return shortcutCommands().find(({ builtIn, keys }) => builtIn && keys.includes(key))?.id ?? null;
}

export function setShortcuts(shortcuts: ShortcutOverrides): void {
  viewerStore.set({ shortcuts });
  saveShortcutOverrides(shortcuts);
}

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

function shortcutHints(overrides: ShortcutOverrides): ShortcutHints {
  const isMac = isMacPlatform();
  const keys = shortcutKeyMap(shortcutCommands(), overrides);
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
