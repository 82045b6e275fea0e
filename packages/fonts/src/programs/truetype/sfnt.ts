import { viewBytes } from "@quorvel/core/bytes";
/** Big-endian reads at byte offsets from the start of `bytes`; a read outside them throws. */
export class SfntReader {
  readonly bytes: Uint8Array;
  readonly view: DataView;

  constructor(bytes: Uint8Array) {
    this.bytes = bytes;
    this.view = viewBytes(bytes);
  }

  u8(at: number): number {
    return this.view.getUint8(at);
  }

  u16(at: number): number {
    return this.view.getUint16(at);
  }

  i16(at: number): number {
    return this.view.getInt16(at);
  }

  u32(at: number): number {
    return this.view.getUint32(at);
  }

  /** A signed 16.16 number. */
  fixed(at: number): number {
    return this.view.getInt32(at) / 65536;
  }
}

export interface TableEntry {
  readonly offset: number;
  readonly length: number;
}

export type TableDirectory = ReadonlyMap<string, TableEntry>;

const REQUIRED_TABLES = ["head", "hhea", "maxp", "hmtx", "loca", "glyf", "cmap"];

const VERSION_1 = 0x00010000;
const VERSION_TRUE = 0x74727565; // "true"
const VERSION_CFF = 0x4f54544f; // "OTTO"

export function requiredTable(tables: TableDirectory, tag: string): TableEntry {
  const entry = tables.get(tag);
  if (!entry) throw new Error(`parseTrueType: no ${tag} table`);
  return entry;
}

/** The tables that a font file lists, of any kind and wherever they are said to stand. */
export function listedTables(reader: SfntReader, most = Number.POSITIVE_INFINITY): Map<string, TableEntry> {
  const tables = new Map<string, TableEntry>();
  const count = Math.min(reader.u16(4), most);
  for (let at = 12; at < 12 + 16 * count; at += 16) {
    const tag = String.fromCharCode(reader.u8(at), reader.u8(at + 1), reader.u8(at + 2), reader.u8(at + 3));
    tables.set(tag, { offset: reader.u32(at + 8), length: reader.u32(at + 12) });
  }
  return tables;
}

export function isInside({ bytes }: SfntReader, { offset, length }: TableEntry): boolean {
  return offset + length <= bytes.length;
}

/** The table directory of a font with `glyf` outlines; throws for every other file. */
export function parseTrueType(reader: SfntReader): TableDirectory {
  const version = reader.bytes.length < 4 ? 0 : reader.u32(0);
  if (version === VERSION_CFF) throw new Error("parseTrueType: a CFF (OTTO) font is not supported");
  if (version !== VERSION_1 && version !== VERSION_TRUE) throw new Error("parseTrueType: not a TrueType font");

  const tables = listedTables(reader);
  for (const [tag, entry] of tables) {
    if (!isInside(reader, entry)) throw new Error(`parseTrueType: table ${tag} runs past the file`);
  }
  for (const tag of REQUIRED_TABLES) requiredTable(tables, tag);
  return tables;
}

/** The sum, modulo 2^32, of the data read as 32-bit words, the last one padded with zeros. */
export function tableChecksum(bytes: Uint8Array): number {
  const view = viewBytes(bytes);
  const whole = bytes.length - (bytes.length % 4);
  let sum = 0;
  for (let at = 0; at < whole; at += 4) sum = (sum + view.getUint32(at)) >>> 0;
  for (let at = whole; at < bytes.length; at++) sum = (sum + view.getUint8(at) * 2 ** (24 - 8 * (at - whole))) >>> 0;
  return sum;
}
