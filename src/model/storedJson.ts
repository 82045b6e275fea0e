import { isPlainObject } from "@quorvel/core/plainObject";

/** What a storage holds under a key; null where that is nothing, and where it can't be read. */
export function readStoredJson(storage: Pick<Storage, "getItem"> | null, key: string): unknown {
  try {
    return JSON.parse(storage?.getItem(key) ?? "null");
  } catch {
    return null;
  }
}

/** The defaults under what is stored; stored members of another type, or that nobody knows, are left out. */
export function readStoredRecord<Record extends object>(
  storage: Pick<Storage, "getItem"> | null,
  key: string,
  defaults: Record,
): Record {
  const stored = readStoredJson(storage, key);
  if (!isPlainObject(stored)) return defaults;
  const members = Object.entries(defaults).map(([name, value]) => {
    const found = Object.hasOwn(stored, name) ? stored[name] : undefined;
    return [name, typeof found === typeof value ? found : value];
  });
  return Object.fromEntries(members);
}

/** For choices, not for work: a full or blocked storage costs the choice at the next start, and nothing now. */
export function storeJson(storage: Pick<Storage, "setItem"> | null, key: string, value: unknown): void {
  try {
    storage?.setItem(key, JSON.stringify(value));
  } catch {
    // The choice holds until the page is left.
  }
}
