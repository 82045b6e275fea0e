/** A row of a menu. In its label "&" stands before the letter that picks it, and "&&" for a plain "&". */
export interface MenuEntry {
  /** Help points at the row by it. */
  readonly id: string;
  readonly label: string;
  /** The key as shown. */
  readonly hint?: string;
  /** A tooltip. */
  readonly title?: string;
  readonly disabled?: boolean;
  /** Why it is disabled, where that isn't plain. */
  readonly why?: string;
  /** Given for rows of which one is chosen. */
  readonly checked?: boolean;
  /** Has no submenus of its own. */
  readonly submenu?: readonly MenuBarRow[];
  readonly run?: () => unknown;
}

export type MenuBarRow = MenuEntry | "separator";

export interface AppMenu {
  readonly label: string;
  readonly items: readonly MenuBarRow[];
}

export interface Accelerator {
  /** The label without its marks. */
  readonly text: string;
  /** In lower case. */
  readonly key: string | null;
  /** Where that letter stands in the text; -1 without one. */
  readonly index: number;
}

export function parseAccelerator(label: string): Accelerator {
  let index = -1;
  const text = label.replace(/&(&|.?)/gsu, (_, marked: string, at: number) => {
    // Marks before this one have gone by now, so its letter stands that much further to the left.
    if (marked !== "&" && marked !== "" && index < 0)
      index = at - (label.slice(0, at).match(/&(&|.?)/gsu)?.length ?? 0);
    return marked;
  });
  return { text, key: index < 0 ? null : text[index]!.toLowerCase(), index };
}

/** A name as it stands in a label. */
export function labelOfName(name: string): string {
  return name.replaceAll("&", "&&");
}
