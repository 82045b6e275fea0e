import { isInside, listedTables, SfntReader } from "../truetype/sfnt";
import { type CffReading, MAX_CFF_LENGTH, readCff } from "./cffData";

function tryReading<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    // Damaged font data counts as telling nothing.
    return null;
  }
}

const tryReadCff = (bytes: Uint8Array, wantsCids: boolean): CffReading | null =>
  tryReading(() => readCff(bytes, wantsCids));

/** Glyph to code point, of a name-keyed CFF program. */
export function tryParseCff(bytes: Uint8Array): ReadonlyMap<number, number> | null {
  return tryReadCff(bytes, false)?.characters ?? null;
}

/** The character collection of a CID-keyed CFF program, such as "Japan1". */
export function cffOrdering(bytes: Uint8Array): string | null {
  return tryReadCff(bytes, false)?.ordering ?? null;
}

/** The CID of each glyph of a CID-keyed CFF program. */
export function cffCids(bytes: Uint8Array): readonly number[] | null {
  return tryReadCff(bytes, true)?.cids ?? null;
}

export interface TableRecord {
  /** From the start of the file. */
  readonly off: number;
  readonly len: number;
}

/** Reads the code points of a `cmap` table: `readCmapTable` of the CMaps, handed in since those read fonts too. */
export type CmapTableReader = (file: DataView, table: TableRecord | undefined) => ReadonlyMap<number, number>;

export interface OpenTypeCff {
  readonly cff: Uint8Array;
  /** 0 when the font doesn't map the code point. */
  readonly glyphFor: (codePoint: number) => number;
}

const MAX_OPENTYPE_LENGTH = 16_777_216;
const MAX_TABLES = 64;

/** The CFF program and the character map of an OpenType font file with CFF outlines. */
export function readOpenTypeCff(bytes: Uint8Array, readCmapTable: CmapTableReader): OpenTypeCff | null {
  return tryReading(() => {
    if (bytes.length < 12 || bytes.length > MAX_OPENTYPE_LENGTH) return null;
    const reader = new SfntReader(bytes);
    if (String.fromCharCode(...bytes.subarray(0, 4)) !== "OTTO" || reader.u16(4) > MAX_TABLES) return null;
    const tables = listedTables(reader);
    const [cff, cmap] = ["CFF ", "cmap"].map((tag) => {
      const table = tables.get(tag);
      return table && isInside(reader, table) ? table : undefined;
    });
    if (!cff || cff.length > MAX_CFF_LENGTH) return null;
    const glyphs = readCmapTable(reader.view, cmap && { off: cmap.offset, len: cmap.length });
    return {
      cff: bytes.subarray(cff.offset, cff.offset + cff.length),
      glyphFor: (codePoint) => glyphs.get(codePoint) ?? 0,
    };
  });
}
