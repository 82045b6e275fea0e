/*
 * Builds small GSUB tables for tests. The first two functions make single substitution subtables,
 * which `gsubTable` wraps in lookups and ties to feature tags. Offsets are reckoned in bytes, two
 * for each word.
 */
import { joinBytes, words } from "../programs/truetype/testFonts";

export interface TestLookup {
  readonly type: number;
  readonly subtable: Uint8Array;
}

/** Replaces a glyph range by the glyphs `delta` further on. */
export function shiftGlyphs(first: number, last: number, delta: number): Uint8Array {
  // Format 1 with its coverage at byte 6, which is one range from `first` to `last`.
  return words(1, 6, delta, 2, 1, first, last, 0);
}

/** Replaces each glyph by its partner. */
export function swapGlyphs(...pairs: readonly (readonly [number, number])[]): Uint8Array {
  const [glyphs, substitutes] = [0, 1].map((side) => pairs.map((pair) => pair[side]));
  // Coverage lists glyphs in ascending order, so pairs must come sorted by their first glyph.
  return words(2, 6 + 2 * pairs.length, pairs.length, ...substitutes, 1, pairs.length, ...glyphs);
}

/** A GSUB table with a feature record for each tag, which lists lookups by index. */
export function gsubTable(
  features: readonly (readonly [tag: string, lookups: readonly number[]])[],
  lookups: readonly TestLookup[],
): Uint8Array {
  const featureTables = features.map(([, indices]) => words(0, indices.length, ...indices));
  // The subtable starts at byte 8, right after the four words of the lookup.
  const lookupTables = lookups.map(({ type, subtable }) => joinBytes(words(type, 0, 1, 8), subtable));
  const offsets = (tables: readonly Uint8Array[], start: number) =>
    tables.map((_, i) => start + joinBytes(...tables.slice(0, i)).length);
  // Each record takes 6 bytes, so a tag must have four characters.
  const featureOffsets = offsets(featureTables, 2 + 6 * features.length);
  const records = features.map(([tag], i) =>
    joinBytes(
      Uint8Array.from(tag, (char) => char.charCodeAt(0)),
      words(featureOffsets[i]),
    ),
  );
  const featureList = joinBytes(words(features.length), ...records, ...featureTables);
  const lookupList = joinBytes(
    words(lookups.length, ...offsets(lookupTables, 2 + 2 * lookups.length)),
    ...lookupTables,
  );
  // The script list offset is 0, as the table has none.
  return joinBytes(words(1, 0, 0, 10, 10 + featureList.length), featureList, lookupList);
}
