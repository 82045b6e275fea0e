import { normaliseShortcut } from "@app/model/shortcuts/shortcutKeys";
import { commandLabel, commands, isCommandId } from "@app/ui/menus/commands/commands";
import { parseAccelerator } from "@app/ui/menus/menu-bar/menuEntry";
import { expect, test } from "vitest";
import type { NativeMenuItem } from "../desktop/src/platform/desktopHost";
import { menuTemplate } from "../desktop/src/window/menus/menuTemplate";

/** Commands that the system's menu bar knows by other ids. */
const OTHER_IDS: Readonly<Record<string, string>> = { closeTab: "closeDoc", exportXfdf: "saveXfdf" };
/** The system has a word of its own for the first. The second asks where to save them. */
const OTHER_NAMES = ["Quit Quorvel PDF", "Export markups (XFDF)"];

/** What the entries do, as ids of the page's commands. */
function menuOf(platform: NodeJS.Platform) {
  let chosen = "";
  const as = (id: string) => () => {
    chosen = id;
  };
  const handlers = {
    command: (id: string) => as(OTHER_IDS[id] ?? id)(),
    ...{ openDialog: as("open"), openRecent: as(""), clearRecent: as(""), quit: as("exit"), about: as("about") },
    ...{ toggleFullScreen: as("fullScreen"), checkForUpdates: as("checkForUpdates") },
    ...{ toggleDevTools: as("devTools"), reload: as("reload") },
  };
  const entriesOf = (items: readonly NativeMenuItem[]): { id: string; item: NativeMenuItem & { kind: "command" } }[] =>
    items.flatMap((item) => {
      if (item.kind === "submenu") return entriesOf(item.items);
      if (item.kind !== "command" || item.enabled === false) return [];
      item.choose();
      return [{ id: chosen, item }];
    });
  return entriesOf(menuTemplate(handlers, [], platform));
}

// The host can't import the page's commands, and has their names and keys a second time.
test.each(["darwin", "freebsd"] as const)(
  "on %s the system's menu bar names commands and their keys as the page does",
  (platform) => {
    const entries = menuOf(platform);
    expect(entries.length).toBeGreaterThan(15);
    for (const { id, item } of entries) {
      if (!isCommandId(id)) throw new Error(`The page has no command ${id}`);
      const name = parseAccelerator(item.label).text.replace("...", "");
      if (!OTHER_NAMES.includes(name)) expect(name).toBe(commandLabel(commands[id]));
      // The page acts on keys that the system only shows.
      const key = item.registersKey === false && item.accelerator?.replace("CmdOrCtrl", "Ctrl");
      if (key) expect(commands[id].shortcut?.keys, name).toContain(normaliseShortcut(key));
    }
  },
);
