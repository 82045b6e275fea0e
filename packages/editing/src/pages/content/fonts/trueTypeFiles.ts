import { paddedLength, writeSfnt } from "@quorvel/fonts/embedding/faces/sfntWriter";
import { windowsCharacter } from "@quorvel/fonts/programs/glyph-programs/encodings";
import { readCmap } from "@quorvel/fonts/programs/truetype/cmap";
import { componentRefs, glyphBytes } from "@quorvel/fonts/programs/truetype/glyphContours";
import type { FontBox } from "@quorvel/fonts/programs/truetype/readTrueType";
import {
  isInside,
  listedTables,
  SfntReader,
  type TableDirectory,
  type TableEntry,
} from "@quorvel/fonts/programs/truetype/sfnt";

export const MAX_TRUE_TYPE_BYTES = 32 * 1024 * 1024;
const MAX_TABLES = 64;
const VERSIONS = [0x00010000, 0x74727565]; // "true"

/** The most steps from a glyph to the parts that it is made of. */
const MAX_STEPS = 200_000;

/** The offsets of `head`. */
const HEAD = { length: 54, adjustment: 8, unitsPerEm: 18, box: 36, locaFormat: 50 };

/**
 * A font file that holds only some glyphs, under the ids that they have. (The files that are made for embedding number their
 * glyphs anew; here the pages that show them stay as they are.) Null for a file that isn't sound.
 */
export function subsetFontFile(bytes: Uint8Array, glyphs: Iterable<number>): Uint8Array | null {
  const reader = new SfntReader(bytes);
  const tables = directoryOf(reader);
  const offsets = tables && glyphOffsets(reader, tables);
  if (!tables || !offsets) return null;
  const kept = withParts(reader, tables, glyphs, offsets.length - 1);
  if (!kept) return null;

  const written = new Map(
    Array.from(tables, ([tag, { offset, length }]) => [tag, bytes.slice(offset, offset + length)] as const),
  );
  const shown = offsets.slice(1).map((_, glyph) => (kept.has(glyph) ? glyphBytes(reader, tables, glyph) : NO_GLYPH));
  return fileWithGlyphs(written, shown);
}

const NO_GLYPH = new Uint8Array();

/** A font file of these tables, which are copies, with these glyphs in place of its own. */
export function fileWithGlyphs(tables: ReadonlyMap<string, Uint8Array>, glyphs: readonly Uint8Array[]): Uint8Array {
  const glyf = new Uint8Array(glyphs.reduce((sum, { length }) => sum + paddedLength(length), 0));
  const loca = new DataView(new ArrayBuffer(4 * (glyphs.length + 1)));
  let end = 0;
  for (const [glyph, part] of glyphs.entries()) {
    glyf.set(part, end);
    end += paddedLength(part.length);
    loca.setUint32(4 * (glyph + 1), end);
  }
  const head = new DataView(tables.get("head")!.buffer);
  head.setUint32(HEAD.adjustment, 0);
  head.setInt16(HEAD.locaFormat, 1);
  return writeSfnt(new Map([...tables, ["glyf", glyf], ["loca", new Uint8Array(loca.buffer)]]));
}

/** The tables of a font file, whatever it has; null for what isn't one. */
function directoryOf(reader: SfntReader): TableDirectory | null {
  const { length } = reader.bytes;
  if (length < 12 || length > MAX_TRUE_TYPE_BYTES || !VERSIONS.includes(reader.u32(0))) return null;
  const count = reader.u16(4);
  if (count > MAX_TABLES || 12 + 16 * count > length) return null;
  const tables = listedTables(reader);
  return [...tables.values()].every((table) => isInside(reader, table)) ? tables : null;
}

/** Where each glyph starts, and where the last one ends. Null when that can't be right. */
function glyphOffsets(reader: SfntReader, tables: TableDirectory): number[] | null {
  const [head, maxp, loca, glyf] = ["head", "maxp", "loca", "glyf"].map((tag) => tables.get(tag));
  if (!head || !maxp || !loca || !glyf || head.length < HEAD.length || maxp.length < 6) return null;
  const isLong = reader.i16(head.offset + HEAD.locaFormat) === 1;
  const count = reader.u16(maxp.offset + 4) + 1;
  if (loca.length < count * (isLong ? 4 : 2)) return null;
  const offsets = Array.from({ length: count }, (_, index) => {
    return isLong ? reader.u32(loca.offset + 4 * index) : 2 * reader.u16(loca.offset + 2 * index);
  });
  const isSound = offsets.every((offset, index) => offset >= (offsets[index - 1] ?? 0) && offset <= glyf.length);
  return isSound ? offsets : null;
}

/** Null when there are more parts than are followed: some would be missing. */
function withParts(
  reader: SfntReader,
  tables: TableDirectory,
  glyphs: Iterable<number>,
  count: number,
): Set<number> | null {
  const kept = new Set([0, ...glyphs].filter((glyph) => glyph < count));
  let steps = 0;
  // The loop also reaches the glyphs that it adds.
  for (const glyph of kept) {
    for (const { gid } of componentRefs(glyphBytes(reader, tables, glyph))) {
      if (++steps > MAX_STEPS) return null;
      if (gid < count) kept.add(gid);
    }
  }
  return kept;
}

/** What a PDF tells of a font. All but `unitsPerEm` in thousandths of the em. */
export interface TrueTypeMetrics {
  readonly unitsPerEm: number;
  readonly bbox: FontBox;
  readonly ascent: number;
  readonly descent: number;
  readonly capHeight: number;
  /** Of the codes 32 to 255 as Windows reads them. */
  readonly widths: readonly number[];
}

export const FIRST_CODE = 32;
export const LAST_CODE = 255;

export class MetricsReader {
  readonly #reader: SfntReader;
  readonly #tables: TableDirectory;
  readonly #characters: ReadonlyMap<number, number>;

  constructor(bytes: Uint8Array) {
    this.#reader = new SfntReader(bytes);
    if (this.#reader.u16(4) > MAX_TABLES) throw new Error("too many tables");
    this.#tables = directoryOf(this.#reader) ?? new Map();
    this.#characters = readCmap(this.#reader, this.#table("cmap"));
    if (!this.#characters.has(0x41)) throw new Error("no Unicode cmap");
  }

  metrics(): TrueTypeMetrics {
    const reader = this.#reader;
    const head = this.#table("head").offset;
    const hhea = this.#table("hhea").offset;
    const os2 = this.#tables.get("OS/2");
    const ascent = reader.i16(hhea + 4);
    const hasCapHeight = os2 && os2.length >= 90 && reader.u16(os2.offset) >= 2;
    const box = [0, 2, 4, 6].map((at) => this.#scaled(reader.i16(head + HEAD.box + at)));
    return {
      unitsPerEm: this.#unitsPerEm,
      bbox: box as unknown as FontBox,
      ascent: this.#scaled(ascent),
      descent: this.#scaled(reader.i16(hhea + 6)),
      capHeight: this.#scaled(hasCapHeight ? reader.i16(os2.offset + 88) : ascent),
      widths: Array.from({ length: LAST_CODE - FIRST_CODE + 1 }, (_, index) => {
        return this.widthOf(characterOfCode(FIRST_CODE + index));
      }),
    };
  }

  /** The width of the missing glyph for a character that the font doesn't have. */
  widthOf(codePoint: number): number {
    const longMetrics = Math.max(1, this.#reader.u16(this.#table("hhea").offset + 34));
    const glyph = Math.min(this.#characters.get(codePoint) ?? 0, longMetrics - 1);
    return this.#scaled(this.#reader.u16(this.#table("hmtx").offset + 4 * glyph));
  }

  get #unitsPerEm(): number {
    return this.#reader.u16(this.#table("head").offset + HEAD.unitsPerEm) || 1000;
  }

  #scaled(value: number): number {
    return Math.round((value * 1000) / this.#unitsPerEm);
  }

  #table(tag: string): TableEntry {
    const table = this.#tables.get(tag);
    if (!table) throw new Error(`no ${tag} table`);
    return table;
  }
}

/** The character of a code in `WinAnsiEncoding`; 0 for a code without one. */
export function characterOfCode(code: number): number {
  const character = windowsCharacter(code);
  return character >= 128 && character < 160 ? 0 : character;
}
