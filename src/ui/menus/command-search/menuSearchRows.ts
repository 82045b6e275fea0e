import { type AppMenu, type MenuBarRow, parseAccelerator } from "../menu-bar/menuEntry";
import { NEEDS_DOCUMENT, NOT_NOW } from "../reasons";
import type { CommandSearchRow } from "./searchRows";

const NEED_MARKUPS = ["copy", "duplicate", "delete"];

/** The entries of the menus, and those of their submenus, as rows of the command search. */
export function menuSearchRows(
  menus: readonly AppMenu[],
  isReady: boolean,
  without: readonly string[] = ["commandSearch"],
): CommandSearchRow[] {
  const rowsOf = (rows: readonly MenuBarRow[], path: string): CommandSearchRow[] =>
    rows.flatMap((row) => {
      if (row === "separator" || without.includes(row.id)) return [];
      const { id, hint, disabled, why, run, submenu } = row;
      const { text } = parseAccelerator(row.label);
      if (submenu) return rowsOf(submenu, `${path} > ${text}`);
      if (!run) return [];
      const reason = isReady ? (NEED_MARKUPS.includes(id) ? "Select a markup first" : NOT_NOW) : NEEDS_DOCUMENT;
      return [
        { label: text.replace(/\.\.\.$/, ""), path, hint, disabled, why: disabled ? (why ?? reason) : undefined, run },
      ];
    });
  return menus.flatMap(({ label, items }) => rowsOf(items, parseAccelerator(label).text));
}

/** The ids of all entries: no other row has to say the same again. */
export function menuEntryIds(menus: readonly AppMenu[]): ReadonlySet<string> {
  const idsOf = (rows: readonly MenuBarRow[]): string[] =>
    rows.flatMap((row) => (row === "separator" ? [] : [row.id, ...idsOf(row.submenu ?? [])]));
  return new Set(menus.flatMap(({ items }) => idsOf(items)));
}
