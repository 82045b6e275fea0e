import type { SfntReader, TableEntry } from "./sfnt";

/** Code point to glyph id. */
export type CharacterMap = ReadonlyMap<number, number>;

const MAX_CMAP_FORMAT4_CODES = 65_536;
/** Twice the glyphs that a font can have, since some stand for several characters. */
const MAX_CMAP_FORMAT12_CODES = 131_072;
const MAX_GROUP_CODES = 65_536;

const WINDOWS = 3;

/** How good a subtable is: 0 is no use. Symbol subtables serve only fonts that have nothing else. */
function rankOf(platform: number, encoding: number, format: number): number {
  const unicode = platform === 0 || (platform === WINDOWS && (encoding === 1 || encoding === 10));
  if (unicode && format === 12) return 3;
  if (unicode && format === 4) return 2;
  return platform === WINDOWS && encoding === 0 && format === 4 ? 1 : 0;
}

/**
 * The font's map of Unicode code points. A font with only a Windows symbol subtable gives that one, whose
 * codes are U+F000 plus the character's byte.
 */
export function readCmap(reader: SfntReader, table: TableEntry): CharacterMap {
  let best = 0;
  let subtable = 0;
  const count = reader.u16(table.offset + 2);
  for (let i = 0; i < count; i++) {
    const record = table.offset + 4 + 8 * i;
    const offset = table.offset + reader.u32(record + 4);
    const rank = rankOf(reader.u16(record), reader.u16(record + 2), reader.u16(offset));
    if (rank <= best) continue;
    best = rank;
    subtable = offset;
  }
  if (best === 0) return new Map();
  return best === 3 ? readFormat12(reader, subtable) : readFormat4(reader, subtable);
}

function readFormat12(reader: SfntReader, subtable: number): CharacterMap {
  const map = new Map<number, number>();
  const groups = reader.u32(subtable + 12);
  let left = MAX_CMAP_FORMAT12_CODES;
  for (let i = 0; i < groups && left > 0; i++) {
    const group = subtable + 16 + 12 * i;
    const start = reader.u32(group);
    const glyph = reader.u32(group + 8);
    const codes = Math.min(reader.u32(group + 4) - start + 1, MAX_GROUP_CODES, left);
    for (let k = 0; k < codes; k++) map.set(start + k, glyph + k);
    left -= Math.max(codes, 0);
  }
  return map;
}

function readFormat4(reader: SfntReader, subtable: number): CharacterMap {
  const map = new Map<number, number>();
  const size = reader.u16(subtable + 6);
  const ends = subtable + 14;
  const starts = ends + size + 2;
  const deltas = starts + size;
  const rangeOffsets = deltas + size;
  let left = MAX_CMAP_FORMAT4_CODES;
  for (let i = 0; i < size; i += 2) {
    const start = reader.u16(starts + i);
    const end = Math.min(reader.u16(ends + i), 0xfffe);
    const delta = reader.i16(deltas + i);
    const rangeOffset = reader.u16(rangeOffsets + i);
    for (let code = start; code <= end; code++) {
      if (left-- === 0) return map;
      const stored = rangeOffset === 0 ? code : reader.u16(rangeOffsets + i + rangeOffset + 2 * (code - start));
      const glyph = rangeOffset !== 0 && stored === 0 ? 0 : (stored + delta) & 0xffff;
      if (glyph !== 0) map.set(code, glyph);
    }
  }
  return map;
}
