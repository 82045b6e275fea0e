import { componentRefs, glyphBytes } from "../../programs/truetype/glyphContours";
import type { FontProgram } from "../../programs/truetype/readTrueType";
import { parseTrueType, requiredTable, SfntReader, type TableDirectory } from "../../programs/truetype/sfnt";
import { paddedLength, searchFields, uint16Bytes, writeSfnt } from "./sfntWriter";

export interface TrueTypeSubset {
  readonly bytes: Uint8Array;
  /** The kept glyph ids of the program in rising order: entry i is glyph i of the subset. */
  readonly order: readonly number[];
}

interface Source {
  readonly reader: SfntReader;
  readonly tables: TableDirectory;
}

/** The `loca` format, in `head`. */
const LONG_OFFSETS = 1;

const COPIED_TABLES = ["OS/2", "name", "cvt ", "fpgm", "prep"];

/**
 * A font file of the given glyphs alone, with glyph 0 and all components, renumbered without gaps.
 * `codes` maps code points to glyphs of the program.
 */
export function subsetTrueType(
  program: Pick<FontProgram, "bytes" | "numGlyphs">,
  glyphs: Iterable<number>,
  codes: ReadonlyMap<number, number>,
): TrueTypeSubset {
  const reader = new SfntReader(program.bytes);
  const source = { reader, tables: parseTrueType(reader) };
  const order = withComponents(source, program.numGlyphs, glyphs);
  const newIds = new Map(order.map((gid, i) => [gid, i]));
  const newCodes = [...codes].flatMap(([code, gid]): [number, number][] => {
    const newId = newIds.get(gid);
    return newId === undefined ? [] : [[code, newId]];
  });
  const { glyf, loca } = glyphTables(source, order, newIds);

  const tables = new Map([
    ["cmap", subsetCmap(new Map(newCodes))],
    ["glyf", glyf],
    ["loca", loca],
    ["hmtx", metricsOf(source, order)],
    ["head", copyOf(source, "head", { 8: 0, 10: 0, 50: LONG_OFFSETS })],
    ["hhea", copyOf(source, "hhea", { 34: order.length })],
    ["maxp", copyOf(source, "maxp", { 4: order.length })],
    ["post", postTable(source)],
  ]);
  for (const tag of COPIED_TABLES) if (source.tables.has(tag)) tables.set(tag, copyOf(source, tag));
  return { bytes: writeSfnt(tables), order };
}

function withComponents({ reader, tables }: Source, numGlyphs: number, glyphs: Iterable<number>): number[] {
  const kept = new Set([0, ...[...glyphs].filter((gid) => gid >= 0 && gid < numGlyphs)]);
  // The loop also reaches the glyphs that it adds.
  for (const gid of kept) {
    for (const component of componentRefs(glyphBytes(reader, tables, gid))) {
      if (component.gid < numGlyphs) kept.add(component.gid);
    }
  }
  return [...kept].sort((a, b) => a - b);
}

function glyphTables({ reader, tables }: Source, order: readonly number[], newIds: ReadonlyMap<number, number>) {
  const glyphs = order.map((gid) => glyphBytes(reader, tables, gid));
  const length = glyphs.reduce((sum, glyph) => sum + paddedLength(glyph.length), 0);
  const glyf = new Uint8Array(length);
  const glyfView = new DataView(glyf.buffer);
  const loca = new Uint8Array(4 * (order.length + 1));
  const locaView = new DataView(loca.buffer);
  let offset = 0;
  glyphs.forEach((glyph, i) => {
    glyf.set(glyph, offset);
    for (const { gid, at } of componentRefs(glyph)) glyfView.setUint16(offset + at, newIds.get(gid) ?? gid);
    offset += paddedLength(glyph.length);
    locaView.setUint32(4 * (i + 1), offset);
  });
  return { glyf, loca };
}

function metricsOf({ reader, tables }: Source, order: readonly number[]): Uint8Array {
  const hmtx = requiredTable(tables, "hmtx");
  const longMetrics = Math.max(reader.u16(requiredTable(tables, "hhea").offset + 34), 1);
  const bearing = (gid: number) => {
    const at = gid < longMetrics ? 4 * gid + 2 : 4 * longMetrics + 2 * (gid - longMetrics);
    return at + 2 > hmtx.length ? 0 : reader.u16(hmtx.offset + at);
  };
  const advance = (gid: number) => reader.u16(hmtx.offset + 4 * Math.min(gid, longMetrics - 1));
  return uint16Bytes(order.flatMap((gid) => [advance(gid), bearing(gid)]));
}

/** A copy of a table with some of its 16-bit words replaced, by their offsets. */
function copyOf({ reader, tables }: Source, tag: string, words: Readonly<Record<number, number>> = {}): Uint8Array {
  const { offset, length } = requiredTable(tables, tag);
  const copy = new Uint8Array(reader.bytes.subarray(offset, offset + length));
  const view = new DataView(copy.buffer);
  for (const [at, word] of Object.entries(words)) view.setUint16(Number(at), word);
  return copy;
}

/** Version 3, which has no glyph names: italic angle, underline and fixed pitch stay, memory figures go. */
function postTable(source: Source): Uint8Array {
  const post = new Uint8Array(32);
  post.set(uint16Bytes([3, 0]));
  const old = source.tables.has("post") ? copyOf(source, "post") : post;
  if (old.length >= 16) post.set(old.subarray(4, 16), 4);
  return post;
}

interface Segment {
  readonly start: number;
  end: number;
  /** Glyph less code, modulo 65536. */
  readonly delta: number;
}

/** A `cmap` table with one Windows Unicode subtable of format 4; codes from U+FFFF on have no place in it. */
function subsetCmap(codes: ReadonlyMap<number, number>): Uint8Array {
  const segments: Segment[] = [];
  for (const [code, glyph] of [...codes].filter(([code]) => code < 0xffff).sort(([a], [b]) => a - b)) {
    const delta = (glyph - code) & 0xffff;
    const last = segments.at(-1);
    if (last && last.end === code - 1 && last.delta === delta) last.end = code;
    else segments.push({ start: code, end: code, delta });
  }
  segments.push({ start: 0xffff, end: 0xffff, delta: 1 });

  const count = segments.length;
  return uint16Bytes([
    ...[0, 1, 3, 1, 0, 12],
    ...[4, 16 + 8 * count, 0, 2 * count, ...searchFields(count, 2)],
    ...segments.map(({ end }) => end),
    0,
    ...segments.map(({ start }) => start),
    ...segments.map(({ delta }) => delta),
    ...segments.map(() => 0),
  ]);
}
