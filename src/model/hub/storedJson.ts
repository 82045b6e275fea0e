import { isPlainObject } from "@quorvel/core/plainObject";

/** The defaults under what is stored; stored members of another type, or that nobody knows, are left out. */
export function readStoredJson<Record extends object>(
  storage: Pick<Storage, "getItem"> | null,
  key: string,
  defaults: Record,
): Record {
  let stored: unknown;
  try {
    stored = JSON.parse(storage?.getItem(key) ?? "null");
  } catch {
    return defaults;
  }
  if (!isPlainObject(stored)) return defaults;
  const members = Object.entries(defaults).map(([name, value]) => {
    const found = Object.hasOwn(stored, name) ? stored[name] : undefined;
    return [name, typeof found === typeof value ? found : value];
  });
  return Object.fromEntries(members);
}
