import { type CffReading, MAX_CFF_LENGTH, readCff } from "./cffData";

export { glyphNameToUnicode, type NamedGlyph, STANDARD } from "./glyphNames";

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
    const file = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    const tagAt = (at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));
    const tableCount = file.getUint16(4);
    if (tagAt(0) !== "OTTO" || tableCount > MAX_TABLES) return null;

    const tables = new Map<string, TableRecord>();
    for (let at = 12; at < 12 + 16 * tableCount; at += 16) {
      const table = { off: file.getUint32(at + 8), len: file.getUint32(at + 12) };
      if (table.off + table.len <= bytes.length) tables.set(tagAt(at), table);
    }
    const cff = tables.get("CFF ");
    if (!cff || cff.len > MAX_CFF_LENGTH) return null;
    const glyphs = readCmapTable(file, tables.get("cmap"));
    return {
      cff: bytes.subarray(cff.off, cff.off + cff.len),
      glyphFor: (codePoint) => glyphs.get(codePoint) ?? 0,
    };
  });
}
