/*
 * Builds the native application menu as plain data and calls nothing on the host itself.
 * `menuTemplate` sorts its items into three sorts: those that send the page a `MenuCommand`
 * through `handlers.command`, those that call a handler of the shell directly, and roles, which
 * carry just a name and no callback. The platform decides where About, the update check and Quit
 * stand. The recent paths are read while the template is built, so a changed list needs a new
 * template.
 */
import type { MenuCommand } from "@quorvel/core/bridge/menuCommands";
import { displayName } from "../../files/access/paths";
import type { NativeMenuItem } from "../../platform/desktopHost";
import { PRODUCT } from "../../product";

/**
 * Several of these are handed to the items detached, as in `handlers.about`, so an implementation
 * must not rely on `this`.
 */
export interface MenuHandlers {
  command(command: MenuCommand): void;
  openDialog(): void;
  openRecent(path: string): void;
  clearRecent(): void;
  quit(): void;
  toggleFullScreen(): void;
  about(): void;
  checkForUpdates(): void;
  /** Only in a development run. */
  toggleDevTools?(): void;
  /**
   * View shows this and `toggleDevTools` together or not at all: with one of them missing, neither
   * item appears.
   */
  reload?(): void;
}

const SEPARATOR: NativeMenuItem = { kind: "separator" };

/**
 * A role that shows a key also says that it doesn't register it; without a key the choice stays
 * undefined.
 */
const role = (name: string, label?: string, accelerator?: string): NativeMenuItem => ({
  kind: "role",
  role: name,
  label,
  accelerator,
  registersKey: accelerator ? false : undefined,
});

/** Such a name in a menu would mark the letter behind it as a key. */
function escapeAmp(text: string): string {
  return text.replaceAll("&", "&&");
}

/** The application menu. "&" marks the letter that chooses an item. */
export function menuTemplate(
  handlers: MenuHandlers,
  recent: readonly string[],
  platform = process.platform,
): NativeMenuItem[] {
  const isMac = platform === "darwin";
  // Leaves `registersKey` unset, unlike `page`, which states it for each item.
  const own = (label: string, choose: () => void, accelerator?: string): NativeMenuItem => ({
    kind: "command",
    label,
    accelerator,
    choose,
  });
  /** The page handles its own keys: the menu only shows them, unless it `registersKey`. */
  const page = (label: string, command: MenuCommand, accelerator?: string, registersKey = false): NativeMenuItem => ({
    kind: "command",
    label,
    accelerator,
    registersKey,
    choose: () => handlers.command(command),
  });

  const app: NativeMenuItem[] = [
    own(`About ${PRODUCT}`, handlers.about),
    own("Check for updates...", handlers.checkForUpdates),
    SEPARATOR,
    page("Settings...", "settings", "Cmd+,", true),
    SEPARATOR,
    role("services"),
    SEPARATOR,
    role("hide"),
    role("hideOthers"),
    role("unhide"),
    SEPARATOR,
    own(`Quit ${PRODUCT}`, handlers.quit, "Cmd+Q"),
  ];
  // Open is written out because it calls the shell and yet must not register its key, which
  // neither `own` nor `page` can express.
  const file: NativeMenuItem[] = [
    {
      kind: "command",
      label: "&Open...",
      accelerator: "CmdOrCtrl+O",
      registersKey: false,
      choose: handlers.openDialog,
    },
    { kind: "submenu", label: "Open &recent", items: recentItems(handlers, recent, platform) },
    SEPARATOR,
    page("&Save", "save", "CmdOrCtrl+S"),
    page("Save &as...", "saveAs", "CmdOrCtrl+Shift+S"),
    page("&Export markups (XFDF)...", "exportXfdf"),
    SEPARATOR,
    page("&Close drawing", "closeTab", "CmdOrCtrl+W", true),
    ...(isMac ? [] : [SEPARATOR, own("E&xit", handlers.quit, "Ctrl+Q")]),
  ];
  const edit: NativeMenuItem[] = [
    page("&Undo", "undo", "CmdOrCtrl+Z"),
    page("&Redo", "redo", isMac ? "CmdOrCtrl+Shift+Z" : "CmdOrCtrl+Y"),
    SEPARATOR,
    role("cut", "Cu&t", "CmdOrCtrl+X"),
    role("copy", "&Copy", "CmdOrCtrl+C"),
    role("paste", "&Paste", "CmdOrCtrl+V"),
    SEPARATOR,
    page("&Find", "search", "CmdOrCtrl+F"),
  ];
  const { reload, toggleDevTools } = handlers;
  // The labels of this menu carry no "&", so no letter is marked in them.
  const view: NativeMenuItem[] = [
    page("Zoom in", "zoomIn", "CmdOrCtrl+="),
    page("Zoom out", "zoomOut", "CmdOrCtrl+-"),
    page("Fit page", "fitPage", "0"),
    page("Fit width", "fitWidth", "9"),
    SEPARATOR,
    page("Next drawing", "nextTab", "Ctrl+Alt+Right"),
    page("Previous drawing", "prevTab", "Ctrl+Alt+Left"),
    SEPARATOR,
    page("Read mode", "readMode", "Ctrl+H"),
    own("Full screen", handlers.toggleFullScreen, isMac ? "Ctrl+Cmd+F" : "F11"),
    ...(reload && toggleDevTools
      ? [SEPARATOR, own("Reload", reload, "CmdOrCtrl+R"), own("Developer tools", toggleDevTools, "CmdOrCtrl+Shift+I")]
      : []),
  ];
  const help: NativeMenuItem[] = [
    page("&Keyboard shortcuts", "shortcuts", "?"),
    ...(isMac
      ? []
      : [SEPARATOR, own("Check for &updates...", handlers.checkForUpdates), own(`&About ${PRODUCT}`, handlers.about)]),
  ];
  const window = [role("minimize"), role("zoom"), SEPARATOR, role("front")];
  const submenu = (label: string, items: NativeMenuItem[]): NativeMenuItem => ({ kind: "submenu", label, items });
  return [
    ...(isMac ? [submenu(PRODUCT, app)] : []),
    submenu("&File", file),
    submenu("&Edit", edit),
    submenu("&View", view),
    ...(isMac ? [submenu("Window", window)] : []),
    submenu("&Help", help),
  ];
}

/** The newest drawing first; the first nine can be chosen by their digit. */
function recentItems(handlers: MenuHandlers, recent: readonly string[], platform: NodeJS.Platform): NativeMenuItem[] {
  // An empty list still gives one item, disabled, so that the submenu isn't blank; its `choose`
  // does nothing because a command needs one.
  if (recent.length === 0) return [{ kind: "command", label: "No recent files", enabled: false, choose: () => {} }];
  const items = recent.map((path, index): NativeMenuItem => {
    // Index 0 gives "&1 " and index 8 gives "&9 "; from index 9 on there is no digit. Just the
    // file name is escaped, since the "&" before the digit has to keep its meaning: "A & B.pdf" in
    // first place becomes "&1 A && B.pdf".
    const label = `${index < 9 ? `&${index + 1} ` : ""}${escapeAmp(displayName(path, platform))}`;
    return { kind: "command", label, sublabel: path, toolTip: path, choose: () => handlers.openRecent(path) };
  });
  return [...items, SEPARATOR, { kind: "command", label: "Clear recent files", choose: handlers.clearRecent }];
}
