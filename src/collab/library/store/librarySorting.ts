/*
 * Orders library items and finds them by name, leaving the given list as it was. Sorting compares
 * by the chosen key and search by closeness of match; both settle ties through the same name
 * collator.
 */
import type { LibraryItem } from "./libraryItems";

export type SortKey = "name" | "modified" | "size" | "kind";

/** Whatever the case and the accents; "2" comes before "10". */
const names = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });

export function byName(a: Pick<LibraryItem, "name">, b: Pick<LibraryItem, "name">): number {
  return names.compare(a.name, b.name);
}

/** Folders come first, in either direction. */
export function sortItems(items: readonly LibraryItem[], key: SortKey, descending: boolean): readonly LibraryItem[] {
  const direction = descending ? -1 : 1;
  return items.toSorted((a, b) => {
    if (a.kind !== b.kind) return a.kind === "folder" ? -1 : 1;
    // Equal items, and the key "name" with its difference of 0, fall to the name, which the
    // direction turns too.
    return direction * (difference(a, b, key) || byName(a, b));
  });
}

function difference(a: LibraryItem, b: LibraryItem, key: SortKey): number {
  if (key === "modified") return timeOf(a) - timeOf(b);
  if (key === "size") return a.size - b.size;
  return key === "kind" ? names.compare(extensionOf(a), extensionOf(b)) : 0;
}

function timeOf({ modified }: LibraryItem): number {
  // An unreadable time counts as 0, the start of 1970; NaN would make the order inconsistent.
  return Date.parse(modified) || 0;
}

function extensionOf({ name }: LibraryItem): string {
  const dot = name.lastIndexOf(".");
  // A leading dot starts no extension: ".env" gives "", "a.tar.gz" gives "gz".
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
}

/** The items whose names hold every word of the query, whatever the case and the accents; the closest first. */
export function searchItems(items: readonly LibraryItem[], query: string, limit: number): readonly LibraryItem[] {
  const wanted = folded(query).trim();
  const words = wanted.split(/\s+/).filter(Boolean);
  // Without words, `every` below would hold for all items.
  if (words.length === 0) return [];
  const found = items.flatMap((item) => {
    const name = folded(item.name);
    return words.every((word) => name.includes(word)) ? [{ item, rank: rankOf(name, wanted) }] : [];
  });
  return found
    .sort((a, b) => a.rank - b.rank || byName(a.item, b.item))
    .slice(0, limit)
    .map(({ item }) => item);
}

function folded(text: string): string {
  // NFD splits "é" into "e" and a combining mark, which is then dropped.
  return text
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase();
}

function rankOf(name: string, wanted: string): number {
  // For "plan", "Plan.pdf" ranks 0, "plan b.pdf" 1 and "site plan.pdf" 2.
  if (name === wanted || name.replace(/\.[^.]*$/, "") === wanted) return 0;
  return name.startsWith(wanted) ? 1 : 2;
}
