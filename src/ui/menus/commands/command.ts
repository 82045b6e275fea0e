import type { ShortcutGroup } from "@app/model/shortcuts/shortcutCommands";
import type { IconName } from "@app/model/tool-registry/icons";
import type { ContextMenuState } from "@app/state/viewer-store/viewerState";
import type { CommandFacts } from "./facts";
import type { Need } from "./needs";

/**
 * One thing that a person can do with the application or with the drawing in front. It stands once, under an id that
 * never changes: people's stored shortcuts, help and the desktop's own menu know it by that. Each place that offers
 * commands lists their ids in its order, and reads here what it calls them.
 */
export interface Command {
  /** In the menus at the top, where "&" stands before the letter that picks the entry. */
  readonly menu?: string;
  /** In "Document tools". */
  readonly tool?: { readonly label: string; readonly icon: IconName };
  /** In the menus over the sheet, with the command whose key stands at the row's end. */
  readonly sheet?: {
    readonly label: string;
    readonly icon: IconName;
    readonly key?: string;
    /** Destroys something. */
    readonly danger?: true;
  };
  /** In the lists of keyboard shortcuts, with the keys that it has from the start, in normal form. */
  readonly shortcut?: {
    readonly label: string;
    /** In the desktop's window, where it does something else there. */
    readonly inWindow?: string;
    readonly group: ShortcutGroup;
    readonly keys: readonly string[];
  };
  /** All that has to be there. The first that isn't is the reason that people read. */
  readonly needs?: readonly Need[];
  /** Given for commands that switch something on and off. */
  readonly isOn?: (facts: CommandFacts) => boolean;
  /** A tooltip, where it says more than the label. */
  readonly help?: string;
  /** Told the menu over the sheet when it was picked there. */
  readonly run: (menu?: ContextMenuState) => unknown;
}

export interface CommandTable {
  readonly [id: string]: Command;
}
