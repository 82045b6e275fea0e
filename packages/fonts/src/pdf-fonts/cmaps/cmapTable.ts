/*
 * Picks one subtable of the table and turns it into runs of code points, each with a function from
 * code to glyph. Both formats are generators, so a segment is read only when `readCmapTable`
 * reaches it, and a spent budget of pairs ends the work at once. Offsets count from the start of
 * the table, in a view cut to the bytes that the file has.
 */
import type { TableRecord } from "../../programs/cff/readCff";

const MAX_SUBTABLES = 32;
const MAX_PAIRS = 400_000;
const MAX_GROUPS = 65_536;
const MAX_SEGMENTS = 8192;
const MAX_CODE = 0xffff;

const WINDOWS = 3;

/**
 * The glyphs of the code points up to U+FFFF in the `cmap` table of a font that a document brings; empty for a table
 * that can't be read. `readCmap`, which reads the fonts that pages embed, takes symbol fonts and all of Unicode, and
 * fails on damage.
 */
export function readCmapTable(file: DataView, table: TableRecord | undefined): Map<number, number> {
  const glyphs = new Map<number, number>();
  if (!table || table.len < 4 || table.off + 4 > file.byteLength) return glyphs;
  const length = Math.min(table.len, file.byteLength - table.off);
  const view = new DataView(file.buffer, file.byteOffset + table.off, length);
  const subtable = unicodeSubtable(view);
  if (subtable === null) return glyphs;

  // Counts the codes tried, not the glyphs found: overlapping segments could otherwise repeat the
  // same 65,535 codes thousands of times.
  let left = MAX_PAIRS;
  const isFormat12 = view.getUint16(subtable) === 12;
  for (const { start, end, glyphOf } of isFormat12 ? format12(view, subtable) : format4(view, subtable)) {
    for (let code = start; code <= end; code++) {
      if (left-- === 0) return glyphs;
      const glyph = glyphOf(code);
      if (glyph > 0) glyphs.set(code, glyph);
    }
  }
  return glyphs;
}

/** Where the best subtable starts: the first of format 12, else the first of format 4. */
function unicodeSubtable(view: DataView): number | null {
  const count = view.getUint16(2);
  if (count > MAX_SUBTABLES || 4 + 8 * count > view.byteLength) return null;
  let best: number | null = null;
  for (let record = 4; record < 4 + 8 * count; record += 8) {
    const [platform, encoding, offset] = [
      view.getUint16(record),
      view.getUint16(record + 2),
      view.getUint32(record + 4),
    ];
    // Windows encoding 0, for symbol fonts, is passed over; 1 and 10 are its Unicode encodings.
    const isUnicode = platform === 0 || (platform === WINDOWS && (encoding === 1 || encoding === 10));
    if (!isUnicode || offset + 4 > view.byteLength) continue;
    const format = view.getUint16(offset);
    if (format === 12) return offset;
    if (format === 4) best ??= offset;
  }
  return best;
}

/** A run of code points. */
interface Run {
  readonly start: number;
  readonly end: number;
  /** 0 for none. */
  readonly glyphOf: (code: number) => number;
}

function* format12(view: DataView, subtable: number): Generator<Run> {
  const groups = subtable + 16;
  if (groups > view.byteLength) return;
  const count = view.getUint32(subtable + 12);
  if (count > MAX_GROUPS || groups + 12 * count > view.byteLength) return;
  for (let group = groups; group < groups + 12 * count; group += 12) {
    const [start, end, glyph] = [view.getUint32(group), view.getUint32(group + 4), view.getUint32(group + 8)];
    // A group that starts above U+FFFF ends before its start, so it gives no codes.
    yield { start, end: Math.min(end, MAX_CODE), glyphOf: (code) => glyph + code - start };
  }
}

function* format4(view: DataView, subtable: number): Generator<Run> {
  const ends = subtable + 14;
  if (ends > view.byteLength) return;
  const count = view.getUint16(subtable + 6) >> 1;
  // The 2 steps over the padding word between the last codes and the first codes.
  const starts = ends + 2 * count + 2;
  const deltas = starts + 2 * count;
  const rangeOffsets = deltas + 2 * count;
  if (count > MAX_SEGMENTS || rangeOffsets + 2 * count > view.byteLength) return;
  for (let i = 0; i < 2 * count; i += 2) {
    const start = view.getUint16(starts + i);
    const delta = view.getUint16(deltas + i);
    const rangeOffset = view.getUint16(rangeOffsets + i);
    const glyphOf = (code: number) => {
      // The sum wraps at 65,536, so a delta of 65535 acts as -1 and takes code 65 to glyph 64.
      if (rangeOffset === 0) return (code + delta) & 0xffff;
      // The offset counts from its own place in the array: with start 65 and offset 4, code 67 is
      // read 4 + 2 * 2 = 8 bytes after it.
      const at = rangeOffsets + i + rangeOffset + 2 * (code - start);
      const glyph = at + 2 <= view.byteLength ? view.getUint16(at) : 0;
      return glyph === 0 ? 0 : (glyph + delta) & 0xffff;
    };
    // U+FFFF is left out, as format 4 uses it for the segment that closes the list.
    yield { start, end: Math.min(view.getUint16(ends + i), MAX_CODE - 1), glyphOf };
  }
}
