import { readCmap } from "./cmap";
import { GLYPH_HEADER_LENGTH, glyphBytes } from "./glyphContours";
import { outlinePath } from "./outlinePath";
import { parseTrueType, requiredTable, SfntReader, type TableDirectory, type TableEntry } from "./sfnt";

const POSTSCRIPT_NAME_ID = 6;
const UNNAMED = "Font";

/** xMin, yMin, xMax, yMax */
export type FontBox = readonly [number, number, number, number];

/** A read TrueType font. Everything is in font units but `outline`; glyph ids are those of the file. */
export interface FontProgram {
  readonly bytes: Uint8Array;
  readonly postScriptName: string;
  readonly unitsPerEm: number;
  readonly numGlyphs: number;
  readonly ascent: number;
  /** Negative below the baseline. */
  readonly descent: number;
  readonly capHeight: number;
  /** Degrees; negative when the letters lean forward. */
  readonly italicAngle: number;
  readonly bbox: FontBox;
  /** 400 is regular, 700 bold. */
  readonly weight: number;
  readonly fixedPitch: boolean;
  /** The glyph of a code point, 0 when the font doesn't draw it. */
  glyphFor(codePoint: number): number;
  advance(gid: number): number;
  /** PDF path operators in a 1000-unit em, one a line; the empty text for glyph 0 and blank glyphs. */
  outline(gid: number): string;
  /** Null for glyph 0 and blank glyphs. */
  glyphBox(gid: number): FontBox | null;
}

type Metrics = Pick<FontProgram, "ascent" | "descent" | "capHeight" | "weight">;

function readMetrics(reader: SfntReader, tables: TableDirectory): Metrics {
  const hhea = requiredTable(tables, "hhea").offset;
  const os2 = tables.get("OS/2") ?? { offset: 0, length: 0 };
  const typographic = (at: number) => (os2.length >= 72 ? reader.i16(os2.offset + at) : 0);
  const ascent = typographic(68) || reader.i16(hhea + 4);
  const hasCapHeight = os2.length >= 90 && reader.u16(os2.offset) >= 2;
  return {
    ascent,
    descent: typographic(70) || reader.i16(hhea + 6),
    capHeight: hasCapHeight ? reader.i16(os2.offset + 88) : Math.round(ascent * 0.7),
    weight: tables.has("OS/2") ? reader.u16(os2.offset + 4) : 400,
  };
}

function readBox(reader: SfntReader, at: number): FontBox {
  return [reader.i16(at), reader.i16(at + 2), reader.i16(at + 4), reader.i16(at + 6)];
}

/** Reads a font with `glyf` outlines; throws, saying why, for a file that it can't use. */
export function readTrueType(bytes: Uint8Array): FontProgram {
  const reader = new SfntReader(bytes);
  const tables = parseTrueType(reader);
  const head = requiredTable(tables, "head").offset;
  const hmtx = requiredTable(tables, "hmtx").offset;
  const post = tables.get("post");
  const unitsPerEm = reader.u16(head + 18) || 1000;
  const numGlyphs = reader.u16(requiredTable(tables, "maxp").offset + 4);
  const longMetrics = Math.max(reader.u16(requiredTable(tables, "hhea").offset + 34), 1);
  const characters = readCmap(reader, requiredTable(tables, "cmap"));
  const isDrawn = (gid: number) => gid > 0 && gid < numGlyphs;

  return {
    bytes,
    postScriptName: readPostScriptName(reader, tables.get("name")),
    unitsPerEm,
    numGlyphs,
    ...readMetrics(reader, tables),
    italicAngle: post ? reader.fixed(post.offset + 4) : 0,
    bbox: readBox(reader, head + 36),
    fixedPitch: post ? reader.u32(post.offset + 12) !== 0 : false,
    glyphFor(codePoint) {
      const gid = characters.get(codePoint) ?? 0;
      return gid < numGlyphs ? gid : 0;
    },
    advance(gid) {
      if (gid < 0 || gid >= numGlyphs) return 0;
      return reader.u16(hmtx + 4 * Math.min(gid, longMetrics - 1));
    },
    outline: (gid) => (isDrawn(gid) ? outlinePath(reader, tables, gid, 1000 / unitsPerEm) : ""),
    glyphBox(gid) {
      if (!isDrawn(gid)) return null;
      const data = glyphBytes(reader, tables, gid);
      return data.length < GLYPH_HEADER_LENGTH ? null : readBox(new SfntReader(data), 2);
    },
  };
}

/** The font's PostScript name, safe to write as a PDF name; "Font" when there is none. */
function readPostScriptName(reader: SfntReader, table: TableEntry | undefined): string {
  const record = table && nameRecord(reader, table);
  if (!record) return UNNAMED;

  const platform = reader.u16(record);
  const start = table.offset + reader.u16(table.offset + 4) + reader.u16(record + 10);
  const length = reader.u16(record + 8);
  const wide = platform === 0 || platform === 3;
  let name = "";
  for (let at = start; at + (wide ? 2 : 1) <= start + length; at += wide ? 2 : 1) {
    name += String.fromCharCode(wide ? reader.u16(at) : reader.u8(at));
  }
  return name.replace(/[^!-~]|[()<>[\]{}/%#]/g, "") || UNNAMED;
}

/** The offset of the first Windows record of the name, else of the last record of any platform. */
function nameRecord(reader: SfntReader, table: TableEntry): number | undefined {
  let found: number | undefined;
  const count = reader.u16(table.offset + 2);
  for (let i = 0; i < count; i++) {
    const record = table.offset + 6 + 12 * i;
    if (reader.u16(record + 6) !== POSTSCRIPT_NAME_ID) continue;
    found = record;
    if (reader.u16(record) === 3) break;
  }
  return found;
}
