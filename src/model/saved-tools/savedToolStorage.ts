import { keepThroughCrash } from "../keptSetting";
import { type Refusal, refuse } from "../refusal";
import type { SavedTool } from "./savedTool";
import { MAX_SAVED_TOOLS, type ReadToolSet, readToolSetFile, writeToolSetFile } from "./toolSetFile";

export const SAVED_TOOLS_KEY = "quorvel-markup.toolsets.v1";
/** Holds a tool chest that could not be read, so that nothing is written over it. */
const KEPT_KEY = "quorvel-markup.toolsets.kept.v1";
/** Characters; browsers keep about five million for all of a page's storage. */
const MAX_STORED_TEXT = 3_000_000;

export const savedToolsHooks: {
  /** Told when a tool chest that could not be read was put aside, with the storage key that it now stands under. */
  keptAside: ((key: string) => void) | null;
} = { keptAside: null };

/** The last stored text that was read or written without fault; it needs no second look before the next write. */
let readableText: string | null = null;

export function loadSavedTools(storage: Pick<Storage, "getItem"> | null): ReadToolSet {
  if (!storage) return { ok: true, tools: [] };
  let text: string | null;
  try {
    text = storage.getItem(SAVED_TOOLS_KEY);
  } catch {
    return refuse("Saved tools could not be read from this browser.");
  }
  return text ? readStoredTools(text) : { ok: true, tools: [] };
}

function readStoredTools(text: string): ReadToolSet {
  const read = readToolSetFile(text);
  if (!read.ok) return refuse(`Saved tools were not loaded: ${read.reason}`);
  readableText = text;
  return read;
}

/** Null when the tools were written. */
export function saveSavedTools(
  storage: Pick<Storage, "getItem" | "setItem"> | null,
  tools: readonly SavedTool[],
): Refusal | null {
  if (!storage) return refuse("This browser does not allow saving tools.");
  if (tools.length > MAX_SAVED_TOOLS) return refuse(`At most ${MAX_SAVED_TOOLS} tools can be kept. Delete some first.`);
  const text = writeToolSetFile(tools);
  if (text.length > MAX_STORED_TEXT) {
    return refuse("The tool chest is too large to keep in this browser. Delete some tools first.");
  }
  try {
    keepUnreadableTools(storage);
    storage.setItem(SAVED_TOOLS_KEY, text);
    keepThroughCrash(SAVED_TOOLS_KEY, text);
  } catch {
    return refuse("Saved tools could not be written. Browser storage may be full or blocked.");
  }
  readableText = text;
  return null;
}

/** Throws when there is no room for the copy: the old tools then stay where they are, and nothing is written. */
function keepUnreadableTools(storage: Pick<Storage, "getItem" | "setItem">): void {
  const text = storage.getItem(SAVED_TOOLS_KEY);
  if (!text || text === readableText || readStoredTools(text).ok) return;
  for (let number = 1; ; number++) {
    const key = number === 1 ? KEPT_KEY : `${KEPT_KEY}.${number}`;
    const kept = storage.getItem(key);
    if (kept === text) return;
    if (kept !== null) continue;
    storage.setItem(key, text);
    savedToolsHooks.keptAside?.(key);
    return;
  }
}
