/*
 * Turns a user's shortcut overrides into JSON text and reads such text back against the known
 * commands. Reading checks the size, parses, judges each entry alone and only then looks for keys
 * that two commands would share, because a clash depends on all accepted entries together. A text
 * that fails as a whole gives a Refusal, while a bad entry is listed as skipped and the others
 * still count.
 */
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { type Refusal, refuse } from "../refusal";
import { overridesToKeep, type ShortcutOverrides, shortcutOwner, shortcutRefusal } from "./overrides";
import type { ShortcutCommand } from "./shortcutCommands";
import { normaliseShortcut, type ParsedShortcut, parseShortcutText, shortcutLabel } from "./shortcutKeys";

export const SHORTCUT_FILE_NAME = "quorvel-shortcuts.json";

const FORMAT = "quorvel-shortcuts";
const VERSION = 1;
/** Characters, and bytes of UTF-8. */
const MAX_FILE_SIZE = 65_536;
const MAX_ENTRIES = 400;
const MAX_SHOWN_ID = 60;

/**
 * Goes by the commands, so an override whose id no command has is left out.
 */
export function writeShortcutFile(overrides: ShortcutOverrides, commands: readonly ShortcutCommand[]): string {
  const shortcuts = commands
    .filter(({ id }) => Object.hasOwn(overrides, id))
    .map(({ id }) => [id, normaliseShortcut(overrides[id])]);
  const file = { format: FORMAT, version: VERSION, shortcuts: Object.fromEntries(shortcuts) };
  return `${JSON.stringify(file, null, 2)}\n`;
}

export interface SkippedShortcut {
  readonly id: string;
  readonly reason: string;
}

export interface ReadShortcuts {
  readonly ok: true;
  readonly overrides: ShortcutOverrides;
  readonly skipped: readonly SkippedShortcut[];
}

export function readShortcutFile(text: unknown, commands: readonly ShortcutCommand[]): ReadShortcuts | Refusal {
  if (typeof text !== "string") return refuse("That is not a shortcut file.");
  // The cheap length check spares encoding a huge text. The second is needed because a character
  // can take several bytes: 30,000 euro signs pass the first, but make 90,000 bytes.
  if (text.length > MAX_FILE_SIZE || new TextEncoder().encode(text).length > MAX_FILE_SIZE) {
    return refuse("That file is over 64 KB, too big for a shortcut file.");
  }
  const shortcuts = shortcutsOf(text);
  if (!shortcuts) return refuse("That is not a shortcut file.");
  const entries = Object.entries(shortcuts);
  if (entries.length > MAX_ENTRIES) return refuse(`That file has more than ${MAX_ENTRIES} entries.`);

  const accepted = new Map<string, string>();
  const skipped: SkippedShortcut[] = [];
  const ids = new Set(commands.map(({ id }) => id));
  for (const [id, value] of entries) {
    const entry = ids.has(id) ? readEntry(id, value) : refuse("unknown command");
    if (entry.ok) accepted.set(id, entry.combo);
    else skipped.push({ id: id.slice(0, MAX_SHOWN_ID), reason: entry.reason });
  }
  skipped.push(...removeClashes(accepted, commands));
  // An entry that only repeats a command's single default key is dropped here without being listed
  // as skipped.
  return { ok: true, overrides: overridesToKeep(commands, Object.fromEntries(accepted)), skipped };
}

function shortcutsOf(text: string): { readonly [id: string]: unknown } | null {
  const file = parseJson(text);
  // A file without a format is accepted, one that names another format is not.
  if (!isPlainObject(file) || (file.format !== undefined && file.format !== FORMAT)) return null;
  return isPlainObject(file.shortcuts) ? file.shortcuts : null;
}

function readEntry(id: string, value: unknown): ParsedShortcut {
  // An empty key is a valid entry that takes the command's keys away, so it must not reach the
  // parser.
  if (value === "") return { ok: true, combo: "" };
  const parsed = parseShortcutText(value);
  if (!parsed.ok) return parsed;
  const refusal = shortcutRefusal(parsed.combo, id);
  return refusal ? refuse(`${shortcutLabel(parsed.combo)}: ${refusal.reason}`) : parsed;
}

/** Takes out the entries whose key belongs to another command. Of two entries of one key the first one has it. */
function removeClashes(accepted: Map<string, string>, commands: readonly ShortcutCommand[]): SkippedShortcut[] {
  const skipped: SkippedShortcut[] = [];
  // Each removal gives a command its default keys back, which may clash with an entry that was fine before.
  for (let clash = firstClash(accepted, commands); clash; clash = firstClash(accepted, commands)) {
    // Say A has X by default and C has Y, and the file gives Y to A and X to B. A's entry goes
    // first, A has X again, and then B's entry goes too. Each round removes one entry, so the loop
    // ends.
    accepted.delete(clash.id);
    skipped.push(clash);
  }
  return skipped;
}

function firstClash(
  accepted: ReadonlyMap<string, string>,
  commands: readonly ShortcutCommand[],
): SkippedShortcut | null {
  // All entries apply at once, so two commands can swap their default keys without a clash.
  const overrides = Object.fromEntries(accepted);
  const later = new Set(accepted.keys());
  for (const [id, combo] of accepted) {
    later.delete(id);
    const owner = combo === "" ? null : shortcutOwner(commands, overrides, combo, id);
    // An owner whose entry comes later is passed over here and loses on its own turn, which leaves
    // the key to the earlier entry.
    if (owner && !later.has(owner.id)) {
      return { id, reason: `${shortcutLabel(combo)} is already ${owner.label}` };
    }
  }
  return null;
}
