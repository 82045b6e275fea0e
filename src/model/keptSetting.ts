import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/**
 * What a person chose once and finds again at the next start. The browser keeps each choice under a key of its own. For
 * choices, not for work: a full or blocked storage costs the choice at the next start, and nothing now.
 */
export interface KeptSetting<Value> {
  /** As it was set last, in any window. */
  readonly get: () => Value;
  /** False when the browser doesn't keep it. */
  readonly set: (value: Value) => boolean;
  /**
   * Tells of the value when another window sets it. Whoever holds a list in memory and stores it whole takes this over,
   * or each window would delete what the others add.
   */
  readonly onSetElsewhere: (listener: (value: Value) => void) => void;
}

/**
 * A setting that is stored as JSON. `read` makes a sound value of whatever stands there, which may be by another version;
 * it is given null where nothing does, or nothing that can be read.
 */
export function keptSetting<Value>(key: string, read: (stored: unknown) => Value): KeptSetting<Value> {
  return keptText(key, (text) => read(parseJson(text)), JSON.stringify);
}

/** A setting that has a text of its own. */
export function keptText<Value>(
  key: string,
  read: (text: string | null) => Value,
  write: (value: Value) => string = String,
): KeptSetting<Value> {
  const get = () => read(storedText(key));
  return {
    get,
    set: (value) => storeText(key, write(value)),
    onSetElsewhere: (listener) =>
      globalThis.addEventListener?.("storage", (event) => {
        if (event.key === key) listener(get());
      }),
  };
}

/** A yes or no; `usual` holds until the person has chosen. */
export function keptFlag(key: string, usual = false): KeptSetting<boolean> {
  return keptText(
    key,
    (text) => (text === null ? usual : text === "1"),
    (isOn) => (isOn ? "1" : "0"),
  );
}

/** For `keptSetting`: stored members over the defaults. Those of another type, or that nobody knows, are left out. */
export function overDefaults<Record extends object>(defaults: Record): (stored: unknown) => Record {
  return (stored) => {
    if (!isPlainObject(stored)) return defaults;
    const members = Object.entries(defaults).map(([name, value]) => {
      const found = Object.hasOwn(stored, name) ? stored[name] : undefined;
      return [name, typeof found === typeof value ? found : value];
    });
    return Object.fromEntries(members);
  };
}

/** The page's local storage; null where there is none, or where the browser refuses it. */
export function browserStorage(): Storage | null {
  try {
    return globalThis.localStorage ?? null;
  } catch {
    return null;
  }
}

/** What stands under these keys couldn't be read the last time. Nothing takes its place until somebody has read it. */
const unread = new Set<string>();

function storedText(key: string): string | null {
  try {
    const text = globalThis.localStorage?.getItem(key) ?? null;
    unread.delete(key);
    return text;
  } catch {
    unread.add(key);
    return null;
  }
}

/** Browsers write to disk what a page stores only some time later. The shell knows it from now on. */
export function keepThroughCrash(key: string, text: string): void {
  globalThis.window?.quorvelDesktop?.keepChoice?.(key, text);
}

function storeText(key: string, text: string): boolean {
  if (unread.has(key)) return false;
  try {
    const storage = browserStorage();
    storage?.setItem(key, text);
    keepThroughCrash(key, text);
    return storage !== null;
  } catch {
    return false;
  }
}
