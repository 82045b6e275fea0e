/*
 * Keeps the keys of the rows picked last as one JSON list in browser storage; what is read back is
 * checked and cut to length before use.
 */
import { readStoredJson, storeJson } from "@app/model/storedJson";
import { browserStorage } from "@app/state/browserStorage";
import { MAX_RECENT_COMMANDS } from "./searchRows";

const STORAGE_KEY = "quorvel-markup.command-recent.v1";
const MAX_KEY_CHARS = 200;

/** The keys of the rows that were picked last, newest first. */
export function recentCommands(storage: Pick<Storage, "getItem"> | null = browserStorage()): readonly string[] {
  const stored = readStoredJson(storage, STORAGE_KEY);
  const isKey = (key: unknown) => typeof key === "string" && key.length <= MAX_KEY_CHARS;
  return Array.isArray(stored) ? stored.filter(isKey).slice(0, MAX_RECENT_COMMANDS) : [];
}

export function rememberCommand(key: string, storage: Storage | null = browserStorage()): void {
  // Picking C when [A, B, C] is stored gives [C, A, B]: a repeat moves to the front, and a sixth
  // key pushes out the oldest.
  const keys = [key, ...recentCommands(storage).filter((other) => other !== key)].slice(0, MAX_RECENT_COMMANDS);
  storeJson(storage, STORAGE_KEY, keys);
}
