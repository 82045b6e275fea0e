import type { Size } from "@quorvel/core/geometry/geometry";
import { type PageIndex, pageNumberOf } from "@quorvel/core/pageCounting";

/** The pairs of an old and a new issue's sheets, and what a person changes about them. */

/** What is known of one page. */
export interface IssuedSheet {
  readonly number: string | null;
  readonly title: string | null;
  readonly label: string | null;
  /** On paper, upright, in points. */
  readonly size?: Size;
}

export interface SheetPair {
  /** Null for a sheet that was added. */
  readonly old: PageIndex | null;
  /** Null for a sheet that was dropped. */
  readonly new: PageIndex | null;
  /** From 0 to 1. */
  readonly confidence: number;
  readonly by: "number" | "title" | "label" | "index" | null;
}

export function unmatchedSheet(old: PageIndex | null, newPage: PageIndex | null): SheetPair {
  return { old, new: newPage, confidence: 0, by: null };
}

/** The pairs after a person chose the new sheet for an old one, or none. */
export function assignSheet(pairs: readonly SheetPair[], old: PageIndex, chosen: PageIndex | null): SheetPair[] {
  const others = pairs.flatMap((pair) => {
    if (pair.old === old) return pair.new === chosen ? [] : [unmatchedSheet(null, pair.new)];
    return chosen !== null && pair.new === chosen ? [unmatchedSheet(pair.old, null)] : [pair];
  });
  const own: SheetPair =
    chosen === null ? unmatchedSheet(old, null) : { old, new: chosen, confidence: 1, by: "number" };
  return normalisePairs([...others, own]);
}

/** In the order of the new sheets, then the dropped old ones. */
function normalisePairs(pairs: readonly SheetPair[]): SheetPair[] {
  const rank = (page: number | null) => page ?? Number.MAX_SAFE_INTEGER;
  return pairs
    .filter((pair) => pair.old !== null || pair.new !== null)
    .sort((a, b) => rank(a.new) - rank(b.new) || rank(a.old) - rank(b.old));
}

/** The same pairs with the issues taken the other way round. */
export function reverseSheetPairs(pairs: readonly SheetPair[]): SheetPair[] {
  return normalisePairs(pairs.map((pair) => ({ ...pair, old: pair.new, new: pair.old })));
}

/** What is compared: only the sheets that both issues have, or all. */
export function sheetPairsToCompare(pairs: readonly SheetPair[], matchedOnly: boolean): readonly SheetPair[] {
  return matchedOnly ? pairs.filter((pair) => pair.old !== null && pair.new !== null) : pairs;
}

/** Page by page, without a look at what the sheets are. */
export function plainSheetPairs(oldCount: number, newCount: number): SheetPair[] {
  return Array.from({ length: Math.max(oldCount, newCount) }, (_, page) => {
    const [old, newPage] = [page < oldCount ? page : null, page < newCount ? page : null];
    return { old, new: newPage, confidence: 1, by: old !== null && newPage !== null ? "index" : null };
  });
}

export function isPlainSheetPairing(pairs: readonly SheetPair[], oldCount: number, newCount: number): boolean {
  const plain = plainSheetPairs(oldCount, newCount);
  return (
    pairs.length === plain.length && pairs.every((pair, i) => pair.old === plain[i].old && pair.new === plain[i].new)
  );
}

export function issuedSheetText({ number, title, label }: IssuedSheet, page: PageIndex): string {
  return [number, title].filter(Boolean).join(" ") || label || `Page ${pageNumberOf(page)}`;
}
