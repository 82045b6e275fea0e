import { readCmap } from "../truetype/cmap";
import { outlinePath } from "../truetype/outlinePath";
import { isInside, listedTables, requiredTable, SfntReader, type TableEntry } from "../truetype/sfnt";

const MAX_TABLES = 64;
const [MACINTOSH, WINDOWS] = [1, 3];

/** A TrueType font as PDF files carry it: often cut down to the glyphs alone, without a map of its characters. */
export interface TrueTypeGlyphs {
  readonly numGlyphs: number;
  /** Whether it has symbols, whose code points are U+F000 and their code. */
  readonly hasSymbols: boolean;
  /** 0 when the font doesn't draw the code point. */
  glyphFor(codePoint: number): number;
  /** By the font's own codes of one byte. */
  glyphByBuiltinCode(code: number): number;
  /** PDF path operators in thousandths of an em. */
  outline(glyph: number): string;
  /** In thousandths of an em. */
  advance(glyph: number): number;
}

/** Throws, saying why, for a font without glyphs. */
export function readTrueTypeGlyphs(bytes: Uint8Array): TrueTypeGlyphs {
  const reader = new SfntReader(bytes);
  const listed = listedTables(reader, MAX_TABLES);
  const tables = new Map([...listed].filter(([, table]) => isInside(reader, table)));
  const unitsPerEm = reader.u16(requiredTable(tables, "head").offset + 18) || 1000;
  const numGlyphs = reader.u16(requiredTable(tables, "maxp").offset + 4);
  const wideCount = Math.max(reader.u16(requiredTable(tables, "hhea").offset + 34), 1);
  const widths = requiredTable(tables, "hmtx").offset;
  for (const tag of ["loca", "glyf"]) requiredTable(tables, tag);
  const cmap = tables.get("cmap");
  const characters = cmap ? readCmap(reader, cmap) : new Map<number, number>();
  const codes = cmap ? macintoshCodes(reader, cmap) : new Map<number, number>();
  const drawn = (glyph = 0) => (glyph < numGlyphs ? glyph : 0);
  return {
    numGlyphs,
    hasSymbols:
      cmap !== undefined &&
      subtables(reader, cmap).some(({ platform, encoding }) => {
        return platform === WINDOWS && encoding === 0;
      }),
    glyphFor: (codePoint) => drawn(characters.get(codePoint)),
    glyphByBuiltinCode: (code) => drawn(codes.get(code)),
    outline: (glyph) => (drawn(glyph) > 0 ? outlinePath(reader, tables, glyph, 1000 / unitsPerEm) : ""),
    advance: (glyph) => (reader.u16(widths + 4 * Math.min(drawn(glyph), wideCount - 1)) * 1000) / unitsPerEm,
  };
}

/** The glyphs of the old codes of one byte, in the two forms in which fonts list them. */
function macintoshCodes(reader: SfntReader, cmap: TableEntry): ReadonlyMap<number, number> {
  const codes = new Map<number, number>();
  for (const { platform, at: subtable } of subtables(reader, cmap)) {
    if (platform !== MACINTOSH) continue;
    const format = reader.u16(subtable);
    if (format === 0) for (let code = 0; code < 256; code++) codes.set(code, reader.u8(subtable + 6 + code));
    if (format === 6) {
      const first = reader.u16(subtable + 6);
      const length = Math.min(reader.u16(subtable + 8), 256);
      for (let i = 0; i < length; i++) codes.set(first + i, reader.u16(subtable + 10 + 2 * i));
    }
  }
  return codes;
}

interface CmapSubtable {
  readonly platform: number;
  readonly encoding: number;
  readonly at: number;
}

function subtables(reader: SfntReader, { offset }: TableEntry): CmapSubtable[] {
  const count = Math.min(reader.u16(offset + 2), MAX_TABLES);
  return Array.from({ length: count }, (_, index) => {
    const record = offset + 4 + 8 * index;
    return { platform: reader.u16(record), encoding: reader.u16(record + 2), at: offset + reader.u32(record + 4) };
  });
}
