/** Small TrueType files for tests, every table as short as a reader allows. */
export interface TestFont {
  /** The data of each glyph from glyph 0 on. */
  readonly glyphs: readonly Uint8Array[];
  /** The whole table; empty when absent. */
  readonly cmap?: Uint8Array;
  /** One for each long metric; the glyphs after them share the last one. */
  readonly advances?: readonly number[];
  readonly unitsPerEm?: number;
  /** Further tables, or others in place of those made here. */
  readonly tables?: Readonly<Record<string, Uint8Array>>;
}

export function words(...values: readonly number[]): Uint8Array {
  return Uint8Array.from(values.flatMap((value) => [(value >> 8) & 0xff, value & 0xff]));
}

export function joinBytes(...parts: readonly Uint8Array[]): Uint8Array {
  return Uint8Array.from(parts.flatMap((part) => [...part]));
}

/** One contour with its points as [x, y, on the curve], all coordinates as 16-bit steps. */
export function simpleGlyph(points: readonly (readonly [number, number, boolean])[]): Uint8Array {
  const steps = (axis: 0 | 1) => points.map((point, i) => point[axis] - (i === 0 ? 0 : points[i - 1]![axis]));
  const flags = Uint8Array.from(points, ([, , on]) => (on ? 1 : 0));
  return joinBytes(words(1, 0, 0, 500, 700, points.length - 1, 0), flags, words(...steps(0), ...steps(1)));
}

export interface TestComponent {
  readonly gid: number;
  readonly dx?: number;
  readonly dy?: number;
  /** Transform flags and their 2.14 numbers. */
  readonly flags?: number;
  readonly scales?: readonly number[];
}

export function compositeGlyph(components: readonly TestComponent[]): Uint8Array {
  const records = components.map(({ gid, dx = 0, dy = 0, flags = 0x0002, scales = [] }, i) =>
    words(flags | 0x0001 | (i < components.length - 1 ? 0x0020 : 0), gid, dx, dy, ...scales.map((s) => s * 16384)),
  );
  return joinBytes(words(-1, 0, 0, 500, 700), ...records);
}

/** A format 4 subtable with one segment for each [first code, last code, delta]. */
export function cmapFormat4(...segments: readonly (readonly [number, number, number])[]): Uint8Array {
  const all = [...segments, [0xffff, 0xffff, 1] as const];
  const column = (index: 0 | 1 | 2) => all.map((segment) => segment[index]);
  const zeros = all.map(() => 0);
  const size = 16 + 8 * all.length;
  return words(4, size, 0, 2 * all.length, 0, 0, 0, ...column(1), 0, ...column(0), ...column(2), ...zeros);
}

/** A format 12 subtable with one group for each [first code, last code, first glyph]. */
export function cmapFormat12(...groups: readonly (readonly [number, number, number])[]): Uint8Array {
  const long = (value: number) => [value >>> 16, value & 0xffff];
  return words(12, 0, ...[16 + 12 * groups.length, 0, groups.length, ...groups.flat()].flatMap(long));
}

export function cmapTable(...subtables: readonly (readonly [number, number, Uint8Array])[]): Uint8Array {
  let offset = 4 + 8 * subtables.length;
  const records = subtables.map(([platform, encoding, bytes]) => {
    const record = words(platform, encoding, 0, offset);
    offset += bytes.length;
    return record;
  });
  return joinBytes(words(0, subtables.length), ...records, ...subtables.map(([, , bytes]) => bytes));
}

function headTable(unitsPerEm: number): Uint8Array {
  const head = new Uint8Array(54);
  head.set(words(unitsPerEm), 18);
  head.set(words(-10, -200, 900, 800), 36);
  return head;
}

export function makeTrueType(font: TestFont): Uint8Array {
  const { glyphs, advances = [500], unitsPerEm = 1000 } = font;
  const even = glyphs.map((glyph) => (glyph.length % 2 ? joinBytes(glyph, new Uint8Array(1)) : glyph));
  const loca = [0];
  for (const glyph of even) loca.push(loca[loca.length - 1]! + glyph.length / 2);
  const hhea = new Uint8Array(36);
  hhea.set(words(800, -200), 4);
  hhea.set(words(advances.length), 34);
  return makeSfnt({
    head: headTable(unitsPerEm),
    hhea,
    maxp: words(1, 0, glyphs.length),
    hmtx: words(...advances.flatMap((advance, i) => [advance, i])),
    loca: words(...loca),
    glyf: joinBytes(...even),
    cmap: font.cmap ?? cmapTable(),
    ...font.tables,
  });
}

export function makeSfnt(tables: Readonly<Record<string, Uint8Array>>, version = words(1, 0)): Uint8Array {
  const entries = Object.entries(tables);
  let offset = 12 + 16 * entries.length;
  const directory = entries.map(([tag, bytes]) => {
    const name = Uint8Array.from(tag, (char) => char.charCodeAt(0));
    const entry = joinBytes(name, words(0, 0, offset >>> 16, offset, bytes.length >>> 16, bytes.length));
    offset += bytes.length;
    return entry;
  });
  return joinBytes(version, words(entries.length, 0, 0, 0), ...directory, ...Object.values(tables));
}
