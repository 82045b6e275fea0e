export type ShortcutGroup = "File" | "Edit" | "View" | "Navigate" | "Tools";

/** A command as the lists of shortcuts know it. */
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
