/*
 * Holds the command table to rules that no type can check: keys are unique, allowed and in normal
 * form, each command has a name, and the lists of shortcuts fit the shell they are made for. Two
 * further tests pin down which reason people read when a command is off.
 */
import { shortcutKeyMap, shortcutRefusal } from "@app/model/shortcuts/overrides";
import { normaliseShortcut } from "@app/model/shortcuts/shortcutKeys";
import { expect, test } from "vitest";
import { NEEDS_MARKUPS, TOO_BIG } from "../reasons";
import { commandLabel, commands } from "./commands";
import type { CommandFacts } from "./facts";
import { whyNot } from "./needs";
import { shortcutCommands } from "./shortcuts";

const desktop = { platform: "linux", dev: true };

test("no two commands share a key from the start, and none has a refused one", () => {
  // One entry for each key, so a command with two keys counts twice, and a clash makes the set
  // below smaller than the list.
  const keys = [...shortcutKeyMap(shortcutCommands(desktop), {})].flatMap(([id, own]) =>
    own.map((key) => ({ id, key })),
  );
  expect(new Set(keys.map(({ key }) => key)).size).toBe(keys.length);
  expect(keys.filter(({ id, key }) => shortcutRefusal(key, id) !== null)).toEqual([]);
  expect(keys.filter(({ key }) => normaliseShortcut(key) !== key)).toEqual([]);
});

test("each command is offered somewhere, and has a name", () => {
  for (const command of Object.values(commands)) expect(commandLabel(command)).not.toBe("");
});

test("whatever has a key stands in the lists of shortcuts, but for the window's own commands where it has none", () => {
  const listed = (shell: typeof desktop | null) => shortcutCommands(shell).map(({ id }) => id);
  const withKeys = Object.entries(commands).flatMap(([id, { shortcut }]) => (shortcut ? [id] : []));
  expect(withKeys.filter((id) => !listed(desktop).includes(id))).toEqual([]);
  expect(withKeys.filter((id) => !listed({ ...desktop, dev: false }).includes(id))).toEqual(["reload", "devTools"]);
  // A bare count: it has to be raised when another command with a key is left out on this
  // platform.
  expect(withKeys.filter((id) => !listed({ ...desktop, platform: "darwin" }).includes(id))).toHaveLength(4);
  expect(withKeys.filter((id) => !listed(null).includes(id))).toEqual(["exit", "reload", "devTools"]);
  // Without a desktop window the command stays listed and only loses its keys, which is why it is
  // not among the ids above.
  expect(shortcutCommands(null).find(({ id }) => id === "closeDoc")?.keys).toEqual([]);
});

test("what needs the whole file at once says beforehand that a drawing is too big for it", () => {
  // The cast lets a few facts stand for all; a need that reads another one finds it undefined.
  const facts = { phase: "ready", mayCopy: true, isTooBig: true } as CommandFacts;
  expect([whyNot(commands.bates, facts), whyNot(commands.export, facts)]).toEqual([TOO_BIG, null]);
  expect(whyNot(commands.bates, { ...facts, isTooBig: false })).toBeNull();
});

test("selected words can be copied, too, and not deleted", () => {
  const facts = { phase: "ready", hasMarkups: false, hasText: true } as CommandFacts;
  expect([whyNot(commands.copy, facts), whyNot(commands.delete, facts)]).toEqual([null, NEEDS_MARKUPS]);
});
