/*
 * Checks how labels are parsed and where keys lead in the menu bar, without rendering anything.
 * The state functions are pure, so walk feeds each key's resulting state into the next press and
 * sums up the end as a short string. The tables then pair key sequences with such strings.
 */
import { expect, test } from "vitest";
import { CLOSED, type MenuBarState, openByKey, openByPointer, pressKey } from "./menuBarState";
import { type AppMenu, type MenuBarRow, parseAccelerator } from "./menuEntry";

// Columns are label, shown text, key and index. The index counts in the shown text: in "A && &B"
// the doubled sign shrinks to one, so B is at 4.
test.each([
  ["&Open...", "Open...", "o", 0],
  ["Save &as...", "Save as...", "a", 5],
  ["A && &B", "A & B", "b", 4],
  ["Plain", "Plain", null, -1],
  ["&1 Roof && &walls.pdf", "1 Roof & walls.pdf", "1", 0],
])("the letter of %s", (label, text, key, index) => {
  expect(parseAccelerator(label)).toEqual({ text, key, index });
});

/**
 * The id is the label without its first "&", which is why picking "&Dark" reads "runs Dark".
 */
const row = (label: string, more: object = {}): MenuBarRow => ({
  id: label.replace("&", ""),
  label,
  // Never called: pressKey only returns the entry to run.
  run() {},
  ...more,
});

/**
 * The separator and the disabled Save make ArrowDown go from row 0 to 3 in File; Undo and
 * Duplicate share the letter u.
 */
const menus: readonly AppMenu[] = [
  { label: "&File", items: [row("&Open"), "separator", row("&Save", { disabled: true }), row("&Print")] },
  { label: "&Edit", items: [row("&Undo"), row("&Find"), row("D&uplicate")] },
  { label: "&View", items: [row("Zoom &in"), row("&Theme", { submenu: [row("&Light"), row("&Dark")] })] },
];

/** Presses keys from the bar, and tells where they lead. */
function walk(keys: string, from: MenuBarState = { ...CLOSED, bar: 0, keys: true }): string {
  let state = from;
  for (const key of keys.split(" ")) {
    const step = pressKey(state, menus, key === "Space" ? " " : key);
    if (step?.kind === "run") return `runs ${step.entry.id}`;
    if (step?.kind === "leave") return "leaves";
    // A null step leaves the state as it was, so unused keys such as F5 change nothing.
    if (step) state = step.state;
  }
  const { open, item, sub, subItem, bar } = state;
  if (open === null) return `bar ${bar}`;
  return sub === null ? `menu ${open} row ${item}` : `menu ${open} row ${item} submenu row ${subItem}`;
}

test.each([
  ["ArrowRight ArrowRight ArrowRight", "bar 0"],
  ["ArrowLeft", "bar 2"],
  ["ArrowDown", "menu 0 row 0"],
  ["ArrowDown ArrowDown", "menu 0 row 3"],
  ["ArrowDown ArrowDown ArrowDown", "menu 0 row 0"],
  ["Enter End Home ArrowUp", "menu 0 row 3"],
  ["Space Space", "runs Open"],
  ["ArrowDown ArrowRight", "menu 1 row 0"],
  ["ArrowDown ArrowLeft End ArrowRight", "menu 2 row 1 submenu row 0"],
  ["v t ArrowDown Enter", "runs Dark"],
  ["v t ArrowLeft", "menu 2 row 1"],
  ["v t Escape", "menu 2 row 1"],
  ["v t ArrowRight", "menu 0 row 0"],
  ["v t d", "runs Dark"],
  ["v Escape", "bar 2"],
  ["v Escape Escape", "leaves"],
  ["Tab", "leaves"],
  ["v t Tab", "leaves"],
  ["e f", "runs Find"],
  ["e u", "menu 1 row 2"],
  ["e u u", "menu 1 row 0"],
  ["f s", "menu 0 row 0"],
  ["x F5", "bar 0"],
])("%s: %s", (keys, end) => {
  expect(walk(keys)).toBe(end);
});

test("a menu that the pointer opened has no active row until a key is pressed", () => {
  // Moving up from -1 starts past the end, at 4, and so lands on row 3.
  expect(walk("ArrowUp", openByPointer(0))).toBe("menu 0 row 3");
  expect(openByPointer(1)).toMatchObject({ open: 1, item: -1, keys: false });
  expect(openByKey(menus, 1)).toMatchObject({ open: 1, item: 0, keys: true });
});
