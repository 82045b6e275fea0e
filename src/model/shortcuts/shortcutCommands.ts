import type { DesktopInfo } from "@quorvel/core/bridge/shell";
import type { ToolInfo } from "../tool-registry/toolRegistry";

export type ShortcutGroup = "File" | "Edit" | "View" | "Navigate" | "Tools";

export interface ShortcutCommand {
  /** Stands in people's stored shortcuts and shortcut files: it never changes. */
  readonly id: string;
  readonly label: string;
  readonly group: ShortcutGroup;
  /** The default key combinations, in normal form. */
  readonly keys: readonly string[];
  /** Whether the page's own key handling acts on the default keys. */
  readonly builtIn: boolean;
}

type CommandRow = readonly [id: string, label: string, group: ShortcutGroup, ...keys: string[]];

const builtInCommands: readonly CommandRow[] = [
  ["open", "Open a PDF", "File", "Ctrl+O"],
  ["save", "Save markups as XFDF", "File", "Ctrl+S"],
  ["saveAs", "Save as", "File", "Ctrl+Shift+S"],
  ["search", "Search text", "Edit", "Ctrl+F"],
  ["undo", "Undo", "Edit", "Ctrl+Z"],
  ["redo", "Redo", "Edit", "Ctrl+Shift+Z", "Ctrl+Y"],
  ["copy", "Copy", "Edit", "Ctrl+C"],
  ["paste", "Paste", "Edit", "Ctrl+V"],
  ["duplicate", "Duplicate", "Edit", "Ctrl+D"],
  ["delete", "Delete", "Edit", "Delete", "Backspace"],
  ["escape", "Close popup, clear selection", "Edit", "Escape"],
  ["zoomIn", "Zoom in", "View", "+", "=", "Ctrl+=", "Ctrl++"],
  ["zoomOut", "Zoom out", "View", "-", "Ctrl+-"],
  ["fitPage", "Fit page", "View", "0", "Ctrl+0"],
  ["fitWidth", "Fit width", "View", "9"],
  ["prevPage", "Previous page", "Navigate", "PageUp", "Ctrl+ArrowUp"],
  ["nextPage", "Next page", "Navigate", "PageDown", "Ctrl+ArrowDown"],
];

const furtherCommands: readonly CommandRow[] = [
  ["rotateCw", "Rotate view clockwise", "View", "Ctrl+Shift+="],
  ["rotateCcw", "Rotate view counterclockwise", "View", "Ctrl+Shift+-"],
  ["marquee", "Marquee zoom", "View", "Z"],
  ["zoomSelection", "Zoom to selection", "View", "Shift+Z"],
  ["fullScreen", "Full screen", "View", "F11"],
  ["presentation", "Presentation", "View", "Ctrl+Enter"],
  ["readMode", "Read mode", "View", "Ctrl+H"],
  ["hideMarkups", "Hide markups", "View"],
  ["firstPage", "First page", "Navigate", "Home"],
  ["lastPage", "Last page", "Navigate", "End"],
  ["prevView", "Previous view", "Navigate", "Alt+ArrowLeft"],
  ["nextView", "Next view", "Navigate", "Alt+ArrowRight"],
  ["autoScroll", "Automatically scroll", "View", "Ctrl+Shift+H"],
  ["nextTab", "Next drawing tab", "Navigate", "Ctrl+Alt+ArrowRight"],
  ["prevTab", "Previous drawing tab", "Navigate", "Ctrl+Alt+ArrowLeft"],
  ["shortcuts", "Show keyboard shortcuts", "View", "?"],
  ["help", "Help", "View", "F1"],
  ["commandSearch", "Find a command", "Edit", "Ctrl+Shift+K"],
  ["print", "Print", "File", "Ctrl+P"],
  ["arcNext", "Next edge: arc (Area, Perimeter, Polylength)", "Tools", "B"],
];

/** What the desktop application tells of where the page runs; null in a browser. */
export type ShellFacts = Pick<DesktopInfo, "platform" | "dev"> | null;

export function listShortcutCommands(
  tools: readonly Pick<ToolInfo, "id" | "label" | "key">[],
  shell: ShellFacts,
): ShortcutCommand[] {
  const toolCommands = tools
    .filter(({ key }) => key !== "")
    .map(({ id, label, key }): CommandRow => [`tool:${id}`, label, "Tools", key.toUpperCase()]);
  return [
    ...builtInCommands.map((row) => commandOf(row, true)),
    ...[...furtherCommands, ...shellCommands(shell)].map((row) => commandOf(row, false)),
    ...toolCommands.map((row) => commandOf(row, true)),
  ];
}

function commandOf([id, label, group, ...keys]: CommandRow, builtIn: boolean): ShortcutCommand {
  return { id, label, group, keys, builtIn };
}

function shellCommands(shell: ShellFacts): CommandRow[] {
  // There the system's own menu bar has them.
  if (shell?.platform === "darwin") return [];
  if (!shell) return [["closeDoc", "Close drawing", "File"]];
  const commands: CommandRow[] = [
    ["closeDoc", "Close drawing", "File", "Ctrl+W"],
    ["exit", "Exit", "File", "Ctrl+Q"],
  ];
  if (!shell.dev) return commands;
  return [
    ...commands,
    ["reload", "Reload (development copy)", "View", "Ctrl+R"],
    ["devTools", "Developer tools (development copy)", "View", "Ctrl+Shift+I"],
  ];
}
