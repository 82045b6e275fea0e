/**
 * What a dictionary's keys are. In a name map they are free names, given by whoever wrote the file; an appearance
 * dictionary holds such maps, one for each of its entries.
 */
export type KeyRole = "entries" | "names" | "appearances";

const NAME_MAPS: ReadonlySet<string> = new Set([
  "Font",
  "XObject",
  "ExtGState",
  "ColorSpace",
  "Pattern",
  "Shading",
  "Properties",
  "CharProcs",
  "Colorants",
]);
const APPEARANCES: ReadonlySet<string> = new Set(["N", "R", "D"]);

/** Entries that lead to what isn't copied: the structure tree, thumbnails, article threads. */
const DROPPED_ENTRIES: ReadonlySet<string> = new Set(["StructParent", "StructParents", "Thumb", "B", "PZ"]);

/** The role of the keys of a dictionary that stands under `key` in one whose own keys have the role given. */
export function roleUnder(role: KeyRole, key: string): KeyRole {
  if (role === "names") return "entries";
  if (role === "appearances") return APPEARANCES.has(key) ? "names" : "entries";
  if (key === "AP") return "appearances";
  return NAME_MAPS.has(key) ? "names" : "entries";
}

export function isDropped(role: KeyRole, key: string): boolean {
  return role !== "names" && DROPPED_ENTRIES.has(key);
}
