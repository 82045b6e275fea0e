import { isPlainObject } from "@quorvel/core/plainObject";
import { keptSetting } from "../keptSetting";
import { type Refusal, refuse } from "../refusal";
import type { ShortcutCommand } from "./shortcutCommands";
import { normaliseShortcut } from "./shortcutKeys";

/** The user's own keys by command id; "" takes a command's keys away. */
export interface ShortcutOverrides {
  readonly [commandId: string]: string;
}

const MAX_STORED_ID = 80;
const MAX_STORED_KEY = 40;

/** What browsers and the desktop window keep to themselves. */
const reservedKeys = new Set([
  ...["Ctrl+W", "Ctrl+T", "Ctrl+N", "Ctrl+Q", "Ctrl+L", "Ctrl+R"],
  ...["Ctrl+Tab", "Ctrl+Shift+Tab", "Ctrl+PageUp", "Ctrl+PageDown", "Alt+F4", "Ctrl+F4"],
  ...["Ctrl+Shift+T", "Ctrl+Shift+N", "Ctrl+Shift+W", "Ctrl+Shift+R", "Ctrl+Shift+I", "Ctrl+Shift+J"],
  ...["Ctrl+Shift+Delete", "F5", "Ctrl+F5", "F11", "F12", "Tab", "Shift+Tab"],
  ...["1", "2", "3", "4", "5", "6", "7", "8", "9"].map((digit) => `Ctrl+${digit}`),
]);

/** Commands that do what their reserved key is kept for. */
const allowedReservedKeys = new Map([
  ["fullScreen", "F11"],
  ["closeDoc", "Ctrl+W"],
  ["exit", "Ctrl+Q"],
  ["reload", "Ctrl+R"],
  ["devTools", "Ctrl+Shift+I"],
]);

/** Why a command can't have a key; null when it can. */
export function shortcutRefusal(combo: string, id: string): Refusal | null {
  const key = normaliseShortcut(combo);
  if (allowedReservedKeys.get(id) === key) return null;
  if (reservedKeys.has(key)) return refuse("the browser or the desktop app keeps that one");
  return key === "Enter" || key === "Space" ? refuse("that key is for buttons and typing") : null;
}

function overrideOf(overrides: ShortcutOverrides, id: string): string | undefined {
  return Object.hasOwn(overrides, id) ? normaliseShortcut(overrides[id]) : undefined;
}

function keysOf({ id, keys }: ShortcutCommand, overrides: ShortcutOverrides): string[] {
  const own = overrideOf(overrides, id);
  return own === undefined ? keys.map(normaliseShortcut) : [own].filter(Boolean);
}

/** The keys of each command by its id. */
export function shortcutKeyMap(
  commands: readonly ShortcutCommand[],
  overrides: ShortcutOverrides,
): Map<string, string[]> {
  return new Map(commands.map((command) => [command.id, keysOf(command, overrides)]));
}

/** The command that has a key, other than the one that asks. */
export function shortcutOwner(
  commands: readonly ShortcutCommand[],
  overrides: ShortcutOverrides,
  combo: string,
  exceptId: string,
): ShortcutCommand | null {
  const key = normaliseShortcut(combo);
  return commands.find((command) => command.id !== exceptId && keysOf(command, overrides).includes(key)) ?? null;
}

/** The overrides of known commands that say more than the command's own single key does. */
export function overridesToKeep(commands: readonly ShortcutCommand[], overrides: ShortcutOverrides): ShortcutOverrides {
  const kept = commands.flatMap(({ id, keys }): [string, string][] => {
    const own = overrideOf(overrides, id);
    const isDefault = keys.length === 1 && normaliseShortcut(keys[0]) === own;
    return own === undefined || isDefault ? [] : [[id, own]];
  });
  return Object.fromEntries(kept);
}

/** Gives a command a key. The command that had it falls back on another key of its own, or on none. */
export function assignShortcut(
  commands: readonly ShortcutCommand[],
  overrides: ShortcutOverrides,
  combo: string,
  id: string,
): ShortcutOverrides {
  const key = normaliseShortcut(combo);
  const owner = shortcutOwner(commands, overrides, key, id);
  const yielded = owner ? { [owner.id]: keysOf(owner, overrides).find((other) => other !== key) ?? "" } : {};
  return overridesToKeep(commands, { ...overrides, ...yielded, [id]: key });
}

export type ShortcutMatch =
  | { readonly kind: "command"; readonly id: string }
  /** Not ours, or left to the page's own key handling. */
  | { readonly kind: "pass" }
  /** The default key of a command that the user moved elsewhere: it does nothing any more. */
  | { readonly kind: "swallow" };

export function matchShortcut(
  commands: readonly ShortcutCommand[],
  overrides: ShortcutOverrides,
  combo: string,
): ShortcutMatch {
  const key = normaliseShortcut(combo);
  if (key === "") return { kind: "pass" };
  const isMoved = ({ id }: ShortcutCommand) => overrideOf(overrides, id) !== undefined;
  const command = commands.find((candidate) => keysOf(candidate, overrides).includes(key));
  if (command) return command.builtIn && !isMoved(command) ? { kind: "pass" } : { kind: "command", id: command.id };
  const wasBuiltIn = commands.some(
    (candidate) => candidate.builtIn && isMoved(candidate) && keysOf(candidate, {}).includes(key),
  );
  return { kind: wasBuiltIn ? "swallow" : "pass" };
}

export const {
  get: readShortcutOverrides,
  set: saveShortcutOverrides,
  onSetElsewhere: onShortcutsSetElsewhere,
} = keptSetting("quorvel-markup.shortcuts", readOverrides);

function readOverrides(stored: unknown): ShortcutOverrides {
  if (!isPlainObject(stored)) return {};
  const entries = Object.entries(stored).flatMap(([id, key]): [string, string][] => {
    const isUsable = typeof key === "string" && id.length < MAX_STORED_ID && key.length < MAX_STORED_KEY;
    return isUsable ? [[id, normaliseShortcut(key)]] : [];
  });
  return Object.fromEntries(entries);
}
