import { searchFields, uint16Bytes } from "./sfntWriter";

interface Segment {
  readonly start: number;
  end: number;
  /** Glyph less code, modulo 65536. */
  readonly delta: number;
}

/** A `cmap` table with one Windows Unicode subtable of format 4; codes from U+FFFF on have no place in it. */
export function subsetCmap(codes: ReadonlyMap<number, number>): Uint8Array {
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
