import { BoundedReader } from "./boundedReader";

export const VERTICAL_FORM_LIMITS = Object.freeze({
  /** Table records of the font file. */
  tables: 64,
  /** Feature records read. */
  features: 4096,
  /** Lookup indices for each feature record, and lookups used. */
  lookups: 256,
  /** Subtables read for each lookup. */
  subtables: 64,
  /** Glyphs of a coverage table. */
  glyphs: 65_536,
  /** Coverage steps for one font. */
  steps: 400_000,
});

const SINGLE = 1;
const EXTENSION = 7;

/** Counts the work that the coverage tables of one font take; past the limit it throws the range error "work". */
export class StepCounter {
  private steps = 0;

  count(): void {
    if (++this.steps > VERTICAL_FORM_LIMITS.steps) throw new RangeError("work");
  }
}

/** Where a font file's table of glyph substitutions stands: its offset and, exclusive, its end. */
export function findGsubTable(bytes: Uint8Array): { readonly off: number; readonly end: number } | null {
  if (bytes.length < 12) return null;
  const reader = new BoundedReader(bytes);
  const count = reader.u16(4);
  if (count > VERTICAL_FORM_LIMITS.tables) return null;
  for (let record = 12; record < 12 + 16 * count; record += 16) {
    if (reader.tag(record) !== "GSUB") continue;
    const off = reader.u32(record + 8);
    return off < bytes.length ? { off, end: Math.min(bytes.length, off + reader.u32(record + 12)) } : null;
  }
  return null;
}

/** What a lookup puts in place of each glyph; empty unless it replaces single glyphs by single glyphs. */
export function readSingleSubstitutions(
  reader: BoundedReader,
  lookup: number,
  steps: StepCounter,
): Map<number, number> {
  const substitutes = new Map<number, number>();
  const type = reader.u16(lookup);
  if (type !== SINGLE && type !== EXTENSION) return substitutes;
  const count = Math.min(reader.u16(lookup + 4), VERTICAL_FORM_LIMITS.subtables);
  for (let i = 0; i < count; i++) {
    const stored = lookup + reader.u16(lookup + 6 + 2 * i);
    const subtable = type === EXTENSION ? extended(reader, stored) : stored;
    if (subtable !== null) addSubstitutes(substitutes, reader, subtable, steps);
  }
  return substitutes;
}

function extended(reader: BoundedReader, subtable: number): number | null {
  const isSingle = reader.u16(subtable) === 1 && reader.u16(subtable + 2) === SINGLE;
  return isSingle ? subtable + reader.u32(subtable + 4) : null;
}

/** The first subtable that covers a glyph decides. */
function addSubstitutes(
  substitutes: Map<number, number>,
  reader: BoundedReader,
  subtable: number,
  steps: StepCounter,
): void {
  const format = reader.u16(subtable);
  if (format !== 1 && format !== 2) return;
  const covered = readCoverage(reader, subtable + reader.u16(subtable + 2), steps);
  const delta = reader.i16(subtable + 4);
  const count = format === 1 ? covered.length : Math.min(covered.length, reader.u16(subtable + 4));
  for (let i = 0; i < count; i++) {
    const glyph = covered[i];
    if (substitutes.has(glyph)) continue;
    substitutes.set(glyph, format === 1 ? (glyph + delta) & 0xffff : reader.u16(subtable + 6 + 2 * i));
  }
}

/** The glyphs of a coverage table in the order in which it numbers them. */
function readCoverage(reader: BoundedReader, table: number, steps: StepCounter): number[] {
  const glyphs: number[] = [];
  const format = reader.u16(table);
  if (format !== 1 && format !== 2) return glyphs;
  const count = reader.u16(table + 2);
  for (let i = 0; i < count; i++) {
    steps.count();
    const first = reader.u16(table + 4 + (format === 1 ? 2 : 6) * i);
    if (format === 1) {
      glyphs.push(first);
      continue;
    }
    const last = reader.u16(table + 6 + 6 * i);
    for (let glyph = first; glyph <= last; glyph++) {
      if (glyphs.length >= VERTICAL_FORM_LIMITS.glyphs) return glyphs;
      steps.count();
      glyphs.push(glyph);
    }
  }
  return glyphs;
}
