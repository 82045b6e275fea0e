import { type AppMenu, type MenuBarRow, type MenuEntry, parseAccelerator } from "./menuEntry";

/** Where a person is in the menu bar. Places count separators, too. */
export interface MenuBarState {
  /** The open menu. */
  readonly open: number | null;
  /** Its active row; -1 for none. */
  readonly item: number;
  /** The row whose submenu is open. */
  readonly sub: number | null;
  readonly subItem: number;
  /** The menu's button that has the focus while no menu is open. */
  readonly bar: number | null;
  /** Driven by the keyboard: the letters that pick rows are underlined. */
  readonly keys: boolean;
}

export const CLOSED: MenuBarState = { open: null, item: -1, sub: null, subItem: -1, bar: null, keys: false };

/** What a key or a pick leads to. */
export type MenuStep =
  | { readonly kind: "show"; readonly state: MenuBarState }
  | { readonly kind: "run"; readonly entry: MenuEntry }
  /** Everything closes, and the focus goes back to where it was. */
  | { readonly kind: "leave" };

const LEAVE: MenuStep = { kind: "leave" };
const show = (state: MenuBarState): MenuStep => ({ kind: "show", state });

function isEnabled(row: MenuBarRow | undefined): row is MenuEntry {
  return row !== undefined && row !== "separator" && !row.disabled;
}

/** The next enabled row in a direction, round the ends; -1 when there is none. */
function nextEnabled(rows: readonly MenuBarRow[], from: number, step: 1 | -1): number {
  const start = from < 0 && step < 0 ? rows.length : from;
  for (let moved = 1; moved <= rows.length; moved++) {
    const at = (start + step * moved + rows.length * 2) % rows.length;
    if (isEnabled(rows[at])) return at;
  }
  return -1;
}

/** Opens a menu by the keyboard, at its first row that works. */
export function openByKey(menus: readonly AppMenu[], menu: number): MenuBarState {
  const open = (menu + menus.length) % menus.length;
  return { ...CLOSED, open, item: nextEnabled(menus[open]!.items, -1, 1), keys: true };
}

export function openByPointer(menu: number, keys = false): MenuBarState {
  return { ...CLOSED, open: menu, keys };
}

/** The menu that Alt and this letter open; -1 for none. */
export function menuOfLetter(menus: readonly AppMenu[], letter: string): number {
  return menus.findIndex(({ label }) => parseAccelerator(label).key === letter.toLowerCase());
}

/** The rows that the arrow keys move in, and the active one. */
function activeRows({ open, item, sub, subItem }: MenuBarState, menus: readonly AppMenu[]) {
  const rows = menus[open!]!.items;
  const parent = sub === null ? undefined : rows[sub];
  return parent !== undefined && parent !== "separator"
    ? { rows: parent.submenu ?? [], at: subItem, place: "subItem" as const }
    : { rows, at: item, place: "item" as const };
}

/** Picks a row of the open menu or, where `isSub` says so, of its open submenu. */
export function pickRow(state: MenuBarState, row: MenuBarRow | undefined, at: number, isSub: boolean): MenuStep | null {
  if (!isEnabled(row)) return null;
  if (!row.submenu || isSub) return { kind: "run", entry: row };
  return show({ ...state, item: at, sub: at, subItem: nextEnabled(row.submenu, -1, 1) });
}

/** The pointer is over a row: it becomes active, and its submenu opens. */
export function hoverRow(state: MenuBarState, row: MenuEntry, at: number, isSub: boolean): MenuBarState {
  if (isSub) return { ...state, subItem: at };
  return { ...state, item: at, sub: row.submenu && !row.disabled ? at : null, subItem: -1 };
}

/** Null for a key that the menus have no use for. */
export function pressKey(state: MenuBarState, menus: readonly AppMenu[], key: string): MenuStep | null {
  return state.open === null ? pressInBar(state.bar ?? 0, menus, key) : pressInMenu(state, state.open, menus, key);
}

function pressInBar(bar: number, menus: readonly AppMenu[], key: string): MenuStep | null {
  const moveTo = (menu: number) => show({ ...CLOSED, bar: (menu + menus.length) % menus.length, keys: true });
  switch (key) {
    case "ArrowRight":
      return moveTo(bar + 1);
    case "ArrowLeft":
      return moveTo(bar - 1);
    case "ArrowDown":
    case "Enter":
    case " ":
      return show(openByKey(menus, bar));
    case "Escape":
    case "Tab":
      return LEAVE;
  }
  const menu = key.length === 1 ? menuOfLetter(menus, key) : -1;
  return menu < 0 ? null : show(openByKey(menus, menu));
}

function pressInMenu(state: MenuBarState, open: number, menus: readonly AppMenu[], key: string): MenuStep | null {
  const { rows, at, place } = activeRows(state, menus);
  const isSub = place === "subItem";
  const activate = (next: number) => show({ ...state, [place]: next, keys: true });
  const closeSub = () => show({ ...state, sub: null, subItem: -1 });
  const row = rows[at];
  switch (key) {
    case "ArrowDown":
      return activate(nextEnabled(rows, at, 1));
    case "ArrowUp":
      return activate(nextEnabled(rows, at, -1));
    case "Home":
      return activate(nextEnabled(rows, -1, 1));
    case "End":
      return activate(nextEnabled(rows, -1, -1));
    case "ArrowRight":
      return !isSub && isEnabled(row) && row.submenu
        ? pickRow(state, row, at, false)
        : show(openByKey(menus, open + 1));
    case "ArrowLeft":
      return isSub ? closeSub() : show(openByKey(menus, open - 1));
    case "Enter":
    case " ":
      return pickRow(state, row, at, isSub);
    case "Escape":
      return isSub ? closeSub() : show({ ...CLOSED, bar: open, keys: state.keys });
    case "Tab":
      return LEAVE;
  }
  return key.length === 1 ? pickByLetter(state, menus, key.toLowerCase()) : null;
}

/** A letter of one row picks it; of several, the next one becomes active. */
function pickByLetter(state: MenuBarState, menus: readonly AppMenu[], letter: string): MenuStep | null {
  const { rows, at, place } = activeRows(state, menus);
  const isMatch = (row: MenuBarRow) => isEnabled(row) && parseAccelerator(row.label).key === letter;
  const matches = [...rows.keys()].filter((index) => isMatch(rows[index]!));
  const next = matches.find((index) => index > at) ?? matches[0];
  if (next === undefined) return null;
  if (matches.length === 1) return pickRow(state, rows[next], next, place === "subItem");
  return show({ ...state, [place]: next, keys: true });
}
